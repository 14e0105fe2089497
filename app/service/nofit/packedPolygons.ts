import type { Polygon, PolygonRecord, PolygonWithChildren } from '../../shared/geometry/polygon.ts';

/**
 * Outlines as two flat lists, which cross threads a hundred times as fast as lists of points: all coordinates, and for
 * each outline its number of points, its number of children and each child's number of points.
 */
export interface PackedPolygons {
  coordinates: Float64Array;
  counts: Int32Array;
}

export function packPolygons(polygons: readonly (PolygonWithChildren | PolygonRecord)[]): PackedPolygons {
  const counts: number[] = [];
  const lists: Polygon[] = [];
  let points = 0;
  const add = (list: Polygon) => {
    counts.push(list.length);
    lists.push(list);
    points += list.length;
  };
  for (const polygon of polygons) {
    const children = polygon.children ?? [];
    add(Array.isArray(polygon) ? polygon : polygon.points);
    counts.push(children.length);
    children.forEach(add);
  }
  const coordinates = new Float64Array(points * 2);
  let at = 0;
  for (const list of lists) {
    for (const point of list) {
      coordinates[at++] = point?.x ?? Number.NaN;
      coordinates[at++] = point?.y ?? Number.NaN;
    }
  }
  return { coordinates, counts: Int32Array.from(counts) };
}

/** An outline with children becomes a record, every other one a plain list. */
export function unpackPolygons({ coordinates, counts }: PackedPolygons): (Polygon | PolygonRecord)[] {
  const polygons: (Polygon | PolygonRecord)[] = [];
  let at = 0;
  let count = 0;
  const next = (): Polygon => {
    const list: Polygon = [];
    for (const end = at + counts[count++]! * 2; at < end; at += 2) {
      list.push({ x: coordinates[at]!, y: coordinates[at + 1]! });
    }
    return list;
  };
  while (count < counts.length) {
    const points = next();
    const children = Array.from({ length: counts[count++]! }, next);
    polygons.push(children.length > 0 ? { points, children } : points);
  }
  return polygons;
}
