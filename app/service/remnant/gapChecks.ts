import {
  type Bounds,
  getPolygonBounds,
  type Point,
  type Polygon,
  pointToSegmentDistance,
} from '../../shared/geometry/polygon.ts';

/** Whoever must accept a part at exactly the gap tests with this much less. */
export const GAP_EPS = 1e-6;

/**
 * Even-odd, without any tolerance: a point on a left or upper edge counts as inside, one on a right or lower edge as
 * outside.
 */
export function pointInPolygon({ x, y }: Point, polygon: readonly Point[]): boolean {
  let inside = false;
  let from = polygon[polygon.length - 1];
  for (const to of polygon) {
    if (to.y > y !== from!.y > y && x < ((from!.x - to.x) * (y - to.y)) / (from!.y - to.y) + to.x) inside = !inside;
    from = to;
  }
  return inside;
}

/** Whether two outlines overlap or come closer than `padding`; at exactly that distance they don't. */
export function polygonsOverlap(one: Polygon, other: Polygon, padding = 0): boolean {
  const oneBox = getPolygonBounds(one);
  const otherBox = getPolygonBounds(other);
  if (boxGap(oneBox, otherBox) > padding) return false;
  return (
    one.some((point) => isWithin(point, otherBox, padding) && pointNearPolygon(point, other, padding)) ||
    other.some((point) => isWithin(point, oneBox, padding) && pointNearPolygon(point, one, padding)) ||
    edgesCross(one, other, otherBox)
  );
}

export function pointNearPolygon(point: Point, polygon: Polygon, padding: number): boolean {
  if (pointInPolygon(point, polygon)) return true;
  if (!(padding > 0)) return false;
  let from = polygon[polygon.length - 1]!;
  for (const to of polygon) {
    if (pointToSegmentDistance(point, from, to) < padding) return true;
    from = to;
  }
  return false;
}

/** True only for a proper crossing: not where segments merely meet, or run along one line. */
export function segmentsIntersect(p1: Point, p2: Point, p3: Point, p4: Point): boolean {
  return sideOf(p3, p4, p1) * sideOf(p3, p4, p2) < 0 && sideOf(p1, p2, p3) * sideOf(p1, p2, p4) < 0;
}

/** How far two boxes are apart, across or down, whichever is more; below 0 they overlap. */
export function boxGap(a: Bounds, b: Bounds): number {
  return Math.max(b.minX - a.maxX, a.minX - b.maxX, b.minY - a.maxY, a.minY - b.maxY);
}

function edgesCross(one: Polygon, other: Polygon, otherBox: Bounds): boolean {
  let from = one[one.length - 1]!;
  for (const to of one) {
    if (boxGap(getPolygonBounds([from, to]), otherBox) <= 0) {
      let start = other[other.length - 1]!;
      for (const end of other) {
        if (segmentsIntersect(from, to, start, end)) return true;
        start = end;
      }
    }
    from = to;
  }
  return false;
}

function isWithin({ x, y }: Point, box: Bounds, distance: number): boolean {
  return x >= box.minX - distance && x <= box.maxX + distance && y >= box.minY - distance && y <= box.maxY + distance;
}

function sideOf(from: Point, to: Point, point: Point): number {
  return Math.sign((to.x - from.x) * (point.y - from.y) - (to.y - from.y) * (point.x - from.x));
}
