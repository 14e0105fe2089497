import type { Point, Polygon } from '../../../shared/geometry/polygon.ts';
import type { PlacementJob } from '../../nesting/records.ts';
import type { PlacementBase } from '../../placement/PlacementBase.ts';
import { simplifyPolygon } from '../../remnant/simplifyPolygon.ts';
import { movedFromCentre } from '../simplerOutline.ts';

/** Moves every point away from the middle of all. */
export function expandPolygon(polygon: Polygon, margin: number): Polygon {
  return margin > 0 ? movedFromCentre(polygon, margin, 0) : polygon;
}

/** Moves every edge outwards. */
export function expandPolygonClipper(
  polygon: Polygon,
  margin: number,
  geometry: PlacementBase,
  logger: Pick<PlacementJob['logger'], 'warn'>,
): Polygon {
  if (!(margin > 0)) return polygon;
  const expanded = geometry.offsetPolygon(polygon, margin);
  if (expanded.length > 0) return expanded;
  logger.warn('The outline could not be expanded');
  return polygon;
}

/** Starts at the topmost point, which also becomes the first one of the list given. */
export function convexHull(points: Point[]): Point[] {
  if (points.length < 3) return points;
  const top = points.reduce((best, point) => ((point.y - best.y || point.x - best.x) < 0 ? point : best));
  const at = points.indexOf(top);
  [points[0], points[at]] = [top, points[0]!];
  const around = points
    .slice(1)
    .map((point) => ({ point, x: point.x - top.x, y: point.y - top.y }))
    .sort((a, b) => Math.atan2(a.y, a.x) - Math.atan2(b.y, b.x) || Math.hypot(a.x, a.y) - Math.hypot(b.x, b.y));
  const hull = [top];
  for (const { point } of around) {
    while (hull.length > 1 && turn(hull.at(-2)!, hull.at(-1)!, point) <= 0) hull.pop();
    hull.push(point);
  }
  return hull;
}

function turn(from: Point, over: Point, to: Point): number {
  return (over.x - from.x) * (to.y - from.y) - (over.y - from.y) * (to.x - from.x);
}

/** As `simplifyPolygon`, but of three points the middle one may go too. */
export function douglasPeucker(points: Polygon, tolerance: number): Polygon {
  return simplifyPolygon(points, tolerance, 2);
}
