import {
  type Bounds,
  getPolygonBounds,
  type Point,
  type Polygon,
  rotatePolygon,
  translatePolygon,
} from '../../shared/geometry/polygon.ts';
import type { OutlinedPlacement, PlacementPath } from '../placement/records.ts';

/** A copy where it stands. It is never changed: whoever moves a copy puts a new one in its place. */
export interface PlacedCopy extends OutlinedPlacement {
  readonly path: PlacementPath;
  readonly outline: Polygon;
  readonly bounds: Bounds;
}

/** The copy turned, with the upper left corner of its bounding box at a position. */
export function standing(path: PlacementPath, rotation: number, { x, y }: Point): PlacedCopy {
  const polygon = rotatePolygon(path.polygon, rotation);
  const { minX, minY } = getPolygonBounds(polygon);
  return placed({ id: path.id, source: path.source, rotation, polygon, x: x - minX, y: y - minY }, path);
}

export function moved(copy: PlacedCopy, dx: number, dy: number): PlacedCopy {
  return placed({ ...recordOf(copy), x: copy.x + dx, y: copy.y + dy }, copy.path);
}

export function movedTo(copy: PlacedCopy, { x, y }: Point): PlacedCopy {
  return moved(copy, x - copy.bounds.minX, y - copy.bounds.minY);
}

export function recordOf({ x, y, id, rotation, polygon, source }: OutlinedPlacement): OutlinedPlacement {
  return { x, y, id, rotation, polygon, source };
}

function placed(record: OutlinedPlacement, path: PlacementPath): PlacedCopy {
  const outline = translatePolygon(record.polygon, record.x, record.y);
  return { ...record, path, outline, bounds: getPolygonBounds(outline) };
}
