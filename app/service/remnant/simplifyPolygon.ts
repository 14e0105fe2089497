import type { Point, Polygon } from '../../shared/geometry/polygon.ts';

/**
 * Drops points that lie within `tolerance` of the line through those that stay. The first and the last point always
 * stay, and of the points that are equally far off the earliest one counts. Lists of up to `fewest` points stay whole.
 */
export function simplifyPolygon(points: Polygon, tolerance: number, fewest = 3): Polygon {
  if (points.length <= fewest) return points;
  const first = points[0]!;
  const last = points.at(-1)!;
  let furthest = 0;
  let greatest = -1;
  for (let index = 1; index < points.length - 1; index++) {
    const distance = distanceToLine(points[index]!, first, last);
    if (distance <= greatest) continue;
    greatest = distance;
    furthest = index;
  }
  if (greatest <= tolerance) return [first, last];
  const before = simplifyPolygon(points.slice(0, furthest + 1), tolerance, fewest);
  const after = simplifyPolygon(points.slice(furthest), tolerance, fewest);
  return [...before.slice(0, -1), ...after];
}

function distanceToLine({ x, y }: Point, start: Point, end: Point): number {
  const dx = end.x - start.x;
  const dy = end.y - start.y;
  const length = Math.hypot(dx, dy);
  if (length === 0) return Math.hypot(x - start.x, y - start.y);
  return Math.abs((x - start.x) * dy - (y - start.y) * dx) / length;
}
