import { floatsFrom } from './memory.ts';
import type { Ring } from './ring.ts';

/**
 * Leaves out points as long as no other comes to lie further than `tolerance` from the outline, which saves a lot on
 * outlines that were drawn from curves.
 */
export function simplified(ring: Ring, tolerance: number): Ring {
  const n = ring.length;
  const keep = new Uint8Array(n / 2);
  let far = 0;
  let most = -1;
  for (let i = 0; i < n; i += 2) {
    const distance = (ring[i]! - ring[0]!) ** 2 + (ring[i + 1]! - ring[1]!) ** 2;
    if (distance > most) {
      most = distance;
      far = i;
    }
  }
  keep[0] = 1;
  keep[far / 2] = 1;
  const stretches = [0, far, far, n];
  while (stretches.length > 0) {
    const to = stretches.pop()!;
    const from = stretches.pop()!;
    const middle = furthestFromChord(ring, from, to, tolerance);
    if (middle < 0) continue;
    keep[middle / 2] = 1;
    stretches.push(from, middle, middle, to);
  }
  const points: number[] = [];
  for (let i = 0; i < n; i += 2) if (keep[i / 2]) points.push(ring[i]!, ring[i + 1]!);
  return floatsFrom(points);
}

/** Between two points of a ring, the one that stands out most; -1 when none stands out by more than `tolerance`. */
function furthestFromChord(ring: Ring, from: number, to: number, tolerance: number): number {
  const end = to % ring.length;
  const ax = ring[from]!;
  const ay = ring[from + 1]!;
  const dx = ring[end]! - ax;
  const dy = ring[end + 1]! - ay;
  const length2 = dx * dx + dy * dy || 1;
  let furthest = -1;
  let most = tolerance * tolerance;
  for (let i = from + 2; i < to; i += 2) {
    const px = ring[i]! - ax;
    const py = ring[i + 1]! - ay;
    const along = Math.min(1, Math.max(0, (px * dx + py * dy) / length2));
    const distance = (px - along * dx) ** 2 + (py - along * dy) ** 2;
    if (distance > most) {
      most = distance;
      furthest = i;
    }
  }
  return furthest;
}
