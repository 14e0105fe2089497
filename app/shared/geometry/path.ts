import type { Point, Polygon } from './polygon.ts';

/** A closed outline x₀, y₀, x₁, y₁, … of whole numbers: what is clipped, and what hot loops walk over. */
export type Path = Float64Array;

/** Coordinates are multiplied by this before they are clipped, unless a caller has a scale of its own. */
export const CLIPPER_SCALE = 10_000_000;

/** Halves are rounded upward. */
export function toPath(polygon: readonly Point[], scale = CLIPPER_SCALE): Path {
  const path = new Float64Array(polygon.length * 2);
  let at = 0;
  for (const { x, y } of polygon) {
    path[at++] = Math.round(x * scale);
    path[at++] = Math.round(y * scale);
  }
  return path;
}

export function toPolygon(path: Path, scale = CLIPPER_SCALE): Polygon {
  const polygon: Polygon = [];
  for (let at = 0; at < path.length; at += 2) polygon.push({ x: path[at]! / scale, y: path[at + 1]! / scale });
  return polygon;
}

/** Positive when the points run clockwise as drawn on the sheet; a hole has the opposite sign of its outline. */
export function signedArea(path: Path): number {
  if (path.length < 6) return 0;
  // Measured from the first point: far from the origin the products would lose their last digits.
  const originX = path[0]!;
  const originY = path[1]!;
  let doubled = 0;
  for (let at = 2; at + 3 < path.length; at += 2) {
    doubled +=
      (path[at]! - originX) * (path[at + 3]! - originY) - (path[at + 2]! - originX) * (path[at + 1]! - originY);
  }
  return doubled / 2;
}

export function reversed(path: Path): Path {
  const result = new Float64Array(path.length);
  for (let at = 0, from = path.length - 2; at < path.length; at += 2, from -= 2) {
    result[at] = path[from]!;
    result[at + 1] = path[from + 1]!;
  }
  return result;
}

export function translated(path: Path, dx: number, dy: number): Path {
  const result = new Float64Array(path.length);
  for (let at = 0; at < path.length; at += 2) {
    result[at] = path[at]! + dx;
    result[at + 1] = path[at + 1]! + dy;
  }
  return result;
}

/** 1 inside, 0 outside, −1 exactly on the outline. */
export function pointInPath(x: number, y: number, path: Path): 1 | 0 | -1 {
  if (path.length < 6) return 0;
  let inside = false;
  let fromX = path[path.length - 2]!;
  let fromY = path[path.length - 1]!;
  for (let at = 0; at < path.length; at += 2) {
    const toX = path[at]!;
    const toY = path[at + 1]!;
    if (toY === y && (toX === x || (fromY === y && toX > x === fromX < x))) return -1;
    if (fromY > y !== toY > y) {
      const side = sideOf(fromX, fromY, toX, toY, x, y);
      if (side === 0) return -1;
      if (side > 0 === toY > fromY) inside = !inside;
    }
    fromX = toX;
    fromY = toY;
  }
  return inside ? 1 : 0;
}

/** The sign of a point's distance from the line through two others, right even where the products exceed 2⁵³. */
function sideOf(fromX: number, fromY: number, toX: number, toY: number, x: number, y: number): number {
  const one = (toX - fromX) * (y - fromY);
  const other = (x - fromX) * (toY - fromY);
  const difference = one - other;
  if (Math.abs(difference) > (Math.abs(one) + Math.abs(other)) * 2 ** -50) return difference;
  const exact = BigInt(toX - fromX) * BigInt(y - fromY) - BigInt(x - fromX) * BigInt(toY - fromY);
  return exact > 0n ? 1 : exact < 0n ? -1 : 0;
}
