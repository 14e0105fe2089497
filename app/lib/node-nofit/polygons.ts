import { boxOf, doubleArea, type Ring, ringContains } from './ring.ts';
import type { Point, Polygon } from './types.ts';

export function ringOf(polygon: readonly Point[]): Ring {
  const ring = new Float64Array(polygon.length * 2);
  for (let i = 0; i < polygon.length; i++) {
    const point = polygon[i]!;
    ring[i * 2] = point.x;
    ring[i * 2 + 1] = point.y;
  }
  return ring;
}

/** Outer rings as polygons that carry their holes, moved by (dx, dy) and rounded to a millionth. */
export function polygonsOf(rings: Ring[], dx: number, dy: number): Polygon[] {
  const outer = rings.filter((ring) => doubleArea(ring) >= 0);
  const polygons = outer.map((ring) => polygonOf(ring, dx, dy));
  for (const hole of rings) {
    if (doubleArea(hole) >= 0) continue;
    // Of several rings around a hole the smallest is its own.
    let owner = -1;
    outer.forEach((ring, i) => {
      const around = ringContains(ring, hole[0]!, hole[1]!);
      if (around && (owner < 0 || doubleArea(ring) < doubleArea(outer[owner]!))) owner = i;
    });
    const polygon = polygons[owner];
    if (polygon) (polygon.children ??= []).push(polygonOf(hole, dx, dy));
  }
  return polygons;
}

function polygonOf(ring: Ring, dx: number, dy: number): Polygon {
  const points: Polygon = [];
  for (let i = 0; i < ring.length; i += 2) points.push({ x: rounded(ring[i]! + dx), y: rounded(ring[i + 1]! + dy) });
  return points;
}

function rounded(value: number): number {
  return Math.round(value * 1e6) / 1e6 + 0;
}

/** An outline turned about the origin and moved so that its bounding box begins at (x, y). */
export function standing(points: readonly Point[], { x, y, rotation }: Point & { rotation: number }): Point[] {
  const cos = Math.cos((rotation * Math.PI) / 180);
  const sin = Math.sin((rotation * Math.PI) / 180);
  const turned = points.map((p) => ({ x: p.x * cos - p.y * sin, y: p.x * sin + p.y * cos }));
  const { minX, minY } = boxOf(ringOf(turned));
  return turned.map((p) => ({ x: p.x + x - minX, y: p.y + y - minY }));
}
