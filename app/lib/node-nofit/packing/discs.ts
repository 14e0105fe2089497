import { boxOf, type Ring, ringContains } from '../ring.ts';

/** Numbers kept for a disc: its centre and its radius. */
export const DISC = 3;
const MOST_DISCS = 8;
const GRID = 14;

/** A few discs that lie inside an outline, the largest first: what they overlap, the outline overlaps at least as deep. */
export function discsIn(ring: Ring): Float64Array {
  const { minX, minY, maxX, maxY } = boxOf(ring);
  const points: { x: number; y: number; room: number }[] = [];
  for (let row = 1; row < GRID; row++) {
    for (let column = 1; column < GRID; column++) {
      const x = minX + ((maxX - minX) * column) / GRID;
      const y = minY + ((maxY - minY) * row) / GRID;
      if (ringContains(ring, x, y)) points.push({ x, y, room: distanceToRing(ring, x, y) });
    }
  }
  points.sort((a, b) => b.room - a.room);
  const discs: number[] = [];
  for (const { x, y, room } of points) {
    if (discs.length === MOST_DISCS * DISC) break;
    let isCovered = false;
    for (let d = 0; d < discs.length && !isCovered; d += DISC) {
      isCovered = Math.hypot(x - discs[d]!, y - discs[d + 1]!) < discs[d + 2]!;
    }
    if (!isCovered) discs.push(x, y, room);
  }
  return Float64Array.from(discs);
}

/** How deep two sets of discs overlap when the first one is moved by (dx, dy) and all keep a gap. */
export function discDepth(one: Float64Array, other: Float64Array, dx: number, dy: number, gap: number): number {
  let deepest = 0;
  for (let i = 0; i < one.length; i += DISC) {
    const x = one[i]! + dx;
    const y = one[i + 1]! + dy;
    const reach = one[i + 2]! + gap - deepest;
    for (let j = 0; j < other.length; j += DISC) {
      const awayX = x - other[j]!;
      const awayY = y - other[j + 1]!;
      const least = reach + other[j + 2]!;
      if (least <= 0 || awayX * awayX + awayY * awayY >= least * least) continue;
      deepest = Math.max(deepest, one[i + 2]! + gap + other[j + 2]! - Math.sqrt(awayX * awayX + awayY * awayY));
    }
  }
  return deepest;
}

function distanceToRing(ring: Ring, x: number, y: number): number {
  let least = Infinity;
  for (let i = 0, j = ring.length - 2; i < ring.length; j = i, i += 2) {
    const ux = ring[i]! - ring[j]!;
    const uy = ring[i + 1]! - ring[j + 1]!;
    const px = x - ring[j]!;
    const py = y - ring[j + 1]!;
    const t = Math.max(0, Math.min(1, (px * ux + py * uy) / (ux * ux + uy * uy || 1)));
    least = Math.min(least, Math.hypot(px - t * ux, py - t * uy));
  }
  return least;
}
