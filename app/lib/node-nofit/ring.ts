import { floats } from './memory.ts';

/** A closed outline on one flat array: x0, y0, x1, y1, …; the last point joins the first. */
export type Ring = Float64Array;

export interface Box {
  minX: number;
  minY: number;
  maxX: number;
  maxY: number;
}

/** Twice the signed area; positive when the points run from +x towards +y. */
export function doubleArea(ring: ArrayLike<number>): number {
  const last = ring.length - 2;
  if (last < 4) return 0;
  const originX = ring[0]!;
  const originY = ring[1]!;
  let sum = 0;
  let px = ring[last]! - originX;
  let py = ring[last + 1]! - originY;
  for (let i = 0; i <= last; i += 2) {
    const x = ring[i]! - originX;
    const y = ring[i + 1]! - originY;
    sum += px * y - x * py;
    px = x;
    py = y;
  }
  return sum;
}

export function boxOf(ring: ArrayLike<number>): Box {
  let minX = Infinity;
  let minY = Infinity;
  let maxX = -Infinity;
  let maxY = -Infinity;
  for (let i = 0; i < ring.length; i += 2) {
    const x = ring[i]!;
    const y = ring[i + 1]!;
    if (x < minX) minX = x;
    if (x > maxX) maxX = x;
    if (y < minY) minY = y;
    if (y > maxY) maxY = y;
  }
  return { minX, minY, maxX, maxY };
}

/** The centre of gravity. */
export function centreOf(ring: Ring): { x: number; y: number } {
  let x = 0;
  let y = 0;
  for (let i = 0, j = ring.length - 2; i < ring.length; j = i, i += 2) {
    const cross = ring[j]! * ring[i + 1]! - ring[i]! * ring[j + 1]!;
    x += (ring[j]! + ring[i]!) * cross;
    y += (ring[j + 1]! + ring[i + 1]!) * cross;
  }
  const scale = 3 * doubleArea(ring);
  return { x: x / scale, y: y / scale };
}

/** The ring, or the same the other way round, whichever has positive area. */
export function positive(ring: Ring): Ring {
  return doubleArea(ring) < 0 ? reversed(ring) : ring;
}

export function reversed(ring: Ring): Ring {
  const result = floats(ring.length);
  for (let i = 0; i < ring.length; i += 2) {
    result[ring.length - 2 - i] = ring[i]!;
    result[ring.length - 1 - i] = ring[i + 1]!;
  }
  return result;
}

export function moved(ring: Ring, dx: number, dy: number): Ring {
  const result = floats(ring.length);
  for (let i = 0; i < ring.length; i += 2) {
    result[i] = ring[i]! + dx;
    result[i + 1] = ring[i + 1]! + dy;
  }
  return result;
}

/** Even-odd test; points on the boundary may answer either way. */
export function ringContains(ring: Ring, x: number, y: number): boolean {
  let inside = false;
  let px = ring[ring.length - 2]!;
  let py = ring[ring.length - 1]!;
  for (let i = 0; i < ring.length; i += 2) {
    const qx = ring[i]!;
    const qy = ring[i + 1]!;
    if (qy > y !== py > y && x < ((px - qx) * (y - qy)) / (py - qy) + qx) inside = !inside;
    px = qx;
    py = qy;
  }
  return inside;
}

/**
 * Drops points that say nothing: repeated ones, ones on the line between their neighbours, and the tips of
 * spikes without width. Answers an empty ring when nothing with an area is left. Whoever needs the spikes finds them in
 * `spikes`, each as the points of its foot and its tip.
 */
export function tidied(ring: Ring, tolerance: number, spikes: number[] = []): Ring {
  if (isTidy(ring, tolerance)) return ring;
  const kept = new Float64Array(ring.length);
  let n = 0;
  const isIdle = (a: number, m: number, b: number) => {
    if (!middleIsIdle(kept, a, m, b, tolerance)) return false;
    const before = Math.hypot(kept[a]! - kept[m]!, kept[a + 1]! - kept[m + 1]!);
    const after = Math.hypot(kept[b]! - kept[m]!, kept[b + 1]! - kept[m + 1]!);
    const across = Math.hypot(kept[b]! - kept[a]!, kept[b + 1]! - kept[a + 1]!);
    const foot = before < after ? a : b;
    if (across < Math.max(before, after)) spikes.push(kept[foot]!, kept[foot + 1]!, kept[m]!, kept[m + 1]!);
    return true;
  };
  for (let i = 0; i < ring.length; i += 2) {
    kept[n] = ring[i]!;
    kept[n + 1] = ring[i + 1]!;
    n += 2;
    while (n >= 4 && samePoint(kept, n - 4, n - 2, tolerance)) n -= 2;
    while (n >= 6 && isIdle(n - 6, n - 4, n - 2)) {
      kept[n - 4] = kept[n - 2]!;
      kept[n - 3] = kept[n - 1]!;
      n -= 2;
      if (n >= 4 && samePoint(kept, n - 4, n - 2, tolerance)) n -= 2;
    }
  }
  // The seam between the last and the first point gets the same treatment.
  let start = 0;
  for (let changed = true; changed && n - start >= 6; ) {
    changed = false;
    if (samePoint(kept, start, n - 2, tolerance) || isIdle(n - 4, n - 2, start)) {
      n -= 2;
      changed = true;
    } else if (isIdle(n - 2, start, start + 2)) {
      start += 2;
      changed = true;
    }
  }
  return n - start < 6 ? new Float64Array(0) : kept.slice(start, n);
}

function isTidy(ring: Ring, tolerance: number): boolean {
  const last = ring.length - 2;
  if (last < 4) return false;
  const limit = tolerance * tolerance;
  let x = ring[last]!;
  let y = ring[last + 1]!;
  let ux = x - ring[last - 2]!;
  let uy = y - ring[last - 1]!;
  let before = ux * ux + uy * uy;
  for (let i = 0; i <= last; i += 2) {
    const vx = ring[i]! - x;
    const vy = ring[i + 1]! - y;
    const after = vx * vx + vy * vy;
    const cross = ux * vy - uy * vx;
    if (after <= 2 * limit || cross * cross <= limit * Math.max(before, after)) return false;
    x = ring[i]!;
    y = ring[i + 1]!;
    ux = vx;
    uy = vy;
    before = after;
  }
  return true;
}

function samePoint(p: Float64Array, a: number, b: number, tolerance: number): boolean {
  return Math.abs(p[a]! - p[b]!) <= tolerance && Math.abs(p[a + 1]! - p[b + 1]!) <= tolerance;
}

function middleIsIdle(p: Float64Array, a: number, m: number, b: number, tolerance: number): boolean {
  const ux = p[m]! - p[a]!;
  const uy = p[m + 1]! - p[a + 1]!;
  const vx = p[b]! - p[m]!;
  const vy = p[b + 1]! - p[m + 1]!;
  const cross = ux * vy - uy * vx;
  // A spike that doubles back is as idle as a point on a straight line: measure against the longer leg.
  const longer = Math.max(ux * ux + uy * uy, vx * vx + vy * vy);
  return cross * cross <= tolerance * tolerance * longer;
}
