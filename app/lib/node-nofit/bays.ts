import { ringOf } from './polygons.ts';
import { positive, type Ring } from './ring.ts';
import type { Point } from './types.ts';

/** Outlines more ragged than this are smoothed. */
const RAGGED = 600;
/** The narrowest and the widest mouth, about one and seventy millimetres. */
const NARROW = 0.3;
const WIDE = 20;
/** Points that a bay can have at most. */
const LONGEST_BAY = 64;

/** A toothed outline with its narrowest bays closed: it covers the part, and no-fit polygons of it take far less time. */
export function coverTeeth(outline: Point[]): Point[] {
  const ring = positive(ringOf(outline));
  const smooth = withoutTeeth(ring);
  if (smooth === ring) return outline;
  return Array.from({ length: smooth.length / 2 }, (_, i) => ({ x: smooth[i * 2]!, y: smooth[i * 2 + 1]! }));
}

/** Closes ever wider bays until the ring is no longer ragged. It needs positive area. */
export function withoutTeeth(ring: Ring): Ring {
  let smooth = ring;
  for (let mouth = NARROW; mouth < WIDE && raggedness(smooth) > RAGGED; mouth *= 1.5) {
    smooth = withoutBays(ring, mouth);
  }
  return smooth;
}

/**
 * How much work the no-fit polygons of an outline are. Their edges grow with its points times its turns, and the edges'
 * crossings with the square of that: a smooth outline of 100 points has some 100, a gear with 40 deep teeth 2,500.
 */
function raggedness(ring: Ring): number {
  const n = ring.length;
  let turning = 0;
  let dx = ring[0]! - ring[n - 2]!;
  let dy = ring[1]! - ring[n - 1]!;
  for (let i = 0; i < n; i += 2) {
    const next = i + 2 < n ? i + 2 : 0;
    const nextX = ring[next]! - ring[i]!;
    const nextY = ring[next + 1]! - ring[i + 1]!;
    turning += Math.abs(Math.atan2(dx * nextY - dy * nextX, dx * nextX + dy * nextY));
    dx = nextX;
    dy = nextY;
  }
  return (n / 2) * (turning / (2 * Math.PI));
}

/** Closes all bays whose mouths are no wider than `mouth`. The ring needs positive area; it still covers all it did. */
export function withoutBays(ring: Ring, mouth: number): Ring {
  const n = ring.length / 2;
  const start = leftmost(ring);
  const at = (index: number) => ((start + index) % n) * 2;
  const points: number[] = [];
  for (let from = 0; from < n; ) {
    points.push(ring[at(from)]!, ring[at(from) + 1]!);
    let to = Math.min(from + LONGEST_BAY, n);
    while (to > from + 1 && !isBay(ring, at, from, to, mouth)) to--;
    from = to;
  }
  return points.length < ring.length && points.length >= 6 ? Float64Array.from(points) : ring;
}

/** Whether the outline runs back from the line between two of its points, and nowhere across it. */
function isBay(ring: Ring, at: (index: number) => number, from: number, to: number, mouth: number): boolean {
  const x = ring[at(from)]!;
  const y = ring[at(from) + 1]!;
  const dx = ring[at(to)]! - x;
  const dy = ring[at(to) + 1]! - y;
  if (dx * dx + dy * dy > mouth * mouth) return false;
  for (let i = from + 1; i < to; i++) {
    if (dx * (ring[at(i) + 1]! - y) < dy * (ring[at(i)]! - x)) return false;
  }
  return true;
}

/** A point that no bay can hold. */
function leftmost(ring: Ring): number {
  let found = 0;
  for (let i = 2; i < ring.length; i += 2) if (ring[i]! < ring[found]!) found = i;
  return found / 2;
}
