import { Cycles } from './cycles.ts';
import { floatsFrom } from './memory.ts';
import { crossesItself, woundRegion } from './region.ts';
import type { Ring } from './ring.ts';

/**
 * How corners grow: 'round' keeps the true distance (a little more beside sharp corners, never less); 'miter' draws
 * them out to at most twice the distance, as clipping libraries do.
 */
export type Join = 'round' | 'miter';

/** A round corner is drawn with straight pieces that turn by no more than this. */
const ARC_STEP = Math.PI / 16;

const cycles = new Cycles();

/**
 * A region grown by `distance` on all sides, or shrunk (with 'miter') if that is negative. Outer rings have positive
 * area, holes negative; holes can close.
 */
export function grownRings(rings: Ring[], distance: number, join: Join): Ring[] {
  if (distance === 0) return rings;
  const raised = rings.map((ring) => raisedRing(withoutRepeats(ring), distance, join));
  cycles.clear();
  for (const ring of raised) cycles.add(ring);
  return crossesItself(cycles) ? woundRegion(cycles) : raised;
}

/** Every edge moved out by `distance`. In narrow bays the result crosses itself and winds around nothing. */
function raisedRing(ring: Ring, distance: number, join: Join): Ring {
  const n = ring.length >> 1;
  const points: number[] = [];
  let x = ring[0]!;
  let y = ring[1]!;
  let { length, dx, dy } = unit(x - ring[n * 2 - 2]!, y - ring[n * 2 - 1]!);
  for (let i = 0; i < n; i++) {
    const next = i + 1 < n ? (i + 1) * 2 : 0;
    const after = unit(ring[next]! - x, ring[next + 1]! - y);
    const sine = dx * after.dy - dy * after.dx;
    const cosine = dx * after.dx + dy * after.dy;
    const angle = Math.atan2(sine, cosine);
    if (angle >= 0) {
      const steps =
        join === 'miter' ? (cosine >= -0.5 || distance < 0 ? 1 : 2) : Math.max(1, Math.ceil(angle / ARC_STEP));
      const reach = distance / Math.cos(angle / steps / 2);
      for (let step = 0; step < steps; step++) {
        const turn = (angle * (step + 0.5)) / steps;
        const cos = Math.cos(turn) * reach;
        const sin = Math.sin(turn) * reach;
        points.push(x + dy * cos + dx * sin, y - dx * cos + dy * sin);
      }
    } else if (distance * Math.tan(-angle / 2) * 2 < Math.min(length, after.length)) {
      const share = distance / (1 + cosine);
      points.push(x + (dy + after.dy) * share, y - (dx + after.dx) * share);
    } else {
      // The way back over the corner itself makes sure that nothing beyond it counts as covered.
      points.push(x + dy * distance, y - dx * distance, x, y, x + after.dy * distance, y - after.dx * distance);
    }
    ({ length, dx, dy } = after);
    x = ring[next]!;
    y = ring[next + 1]!;
  }
  return floatsFrom(points);
}

/** Between two equal points, an edge has no direction. */
function withoutRepeats(ring: Ring): Ring {
  const isRepeat = (at: number) => {
    const before = at === 0 ? ring.length - 2 : at - 2;
    return ring[at] === ring[before] && ring[at + 1] === ring[before + 1];
  };
  for (let at = 0; at < ring.length; at += 2) {
    if (isRepeat(at)) return ring.filter((_, index) => !isRepeat(index & ~1));
  }
  return ring;
}

function unit(x: number, y: number): { length: number; dx: number; dy: number } {
  const length = Math.hypot(x, y);
  return { length, dx: x / length, dy: y / length };
}
