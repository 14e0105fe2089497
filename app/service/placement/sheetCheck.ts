import { intersect, subtract } from '../../shared/geometry/clipper.ts';
import { type Path, pointInPath, signedArea, toPath } from '../../shared/geometry/path.ts';
import {
  type BinPolygon,
  type Bounds,
  getPolygonBounds,
  type Point,
  type Polygon,
  pointToSegmentDistance,
  polygonArea,
} from '../../shared/geometry/polygon.ts';

/** What a finished sheet truly looks like, measured from the outlines alone and by no placer's own tests. */
export interface SheetReport {
  /** The true distance between the two closest outlines; 0 when some overlap. */
  smallestGap: number;
  closest: readonly [number, number] | null;
  /** Area that parts share with one another. */
  overlap: number;
  /** Area of parts that lies beyond the bin's outline or on its exclusions. */
  outside: number;
  /** The true distance between a register mark and the part closest to one; 0 when a mark is touched or covered. */
  markGap: number;
  /** Share of the bin's area that the parts cover. */
  yield: number;
}

/** A round register mark. */
export interface Mark extends Point {
  radius: number;
}

/** For tests and figures: every pair is measured, point by point. */
export function checkSheet(outlines: readonly Polygon[], bin: BinPolygon, marks: readonly Mark[] = []): SheetReport {
  const parts = outlines.map((outline) => ({ outline, bounds: getPolygonBounds(outline), path: toPath(outline) }));
  const exclusions = (bin.children ?? []).map((child) => toPath(child));
  let smallestGap = Number.POSITIVE_INFINITY;
  let closest: SheetReport['closest'] = null;
  let overlap = 0;
  let outside = 0;
  for (const [index, one] of parts.entries()) {
    outside += area(subtract([one.path], [toPath(bin)])) + area(intersect([one.path], exclusions));
    for (let at = index + 1; at < parts.length; at++) {
      const other = parts[at]!;
      if (boxDistance(one.bounds, other.bounds) > smallestGap) continue;
      const shared = area(intersect([one.path], [other.path]));
      const distance = shared > 0 ? 0 : distanceBetween(one.outline, other.outline);
      overlap += shared;
      if (distance < smallestGap) closest = [index, at];
      smallestGap = Math.min(smallestGap, distance);
    }
  }
  const covered = outlines.reduce((sum, outline) => sum + Math.abs(polygonArea(outline)), 0);
  const markGap = Math.min(...marks.flatMap((mark) => outlines.map((outline) => markDistance(mark, outline))));
  return { smallestGap, closest, overlap, outside, markGap, yield: covered / Math.abs(polygonArea(bin)) };
}

function markDistance(mark: Mark, outline: Polygon): number {
  const [x, y] = toPath([mark]);
  if (pointInPath(x!, y!, toPath(outline)) !== 0) return 0;
  return Math.max(0, fromCorners([mark], outline) - mark.radius);
}

/** In square nesting units, without the slivers that rounding to whole numbers leaves along shared edges. */
function area(paths: readonly Path[]): number {
  const sum = paths.reduce((total, path) => total + signedArea(path), 0) / 1e14;
  return Math.abs(sum) < 1e-5 ? 0 : Math.abs(sum);
}

function boxDistance(a: Bounds, b: Bounds): number {
  const dx = Math.max(0, b.minX - a.maxX, a.minX - b.maxX);
  const dy = Math.max(0, b.minY - a.maxY, a.minY - b.maxY);
  return Math.hypot(dx, dy);
}

/** Of two outlines that do not overlap: their closest points always include a corner of one of them. */
function distanceBetween(one: Polygon, other: Polygon): number {
  return Math.min(fromCorners(one, other), fromCorners(other, one));
}

function fromCorners(corners: readonly Point[], outline: Polygon): number {
  let smallest = Number.POSITIVE_INFINITY;
  for (const [index, end] of outline.entries()) {
    const start = outline.at(index - 1)!;
    for (const corner of corners) smallest = Math.min(smallest, pointToSegmentDistance(corner, start, end));
  }
  return smallest;
}
