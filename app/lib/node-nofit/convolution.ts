import type { Cycles } from './cycles.ts';
import { floats, ints } from './memory.ts';
import type { Ring } from './ring.ts';

/**
 * An outline prepared for convolution: the direction of each edge as a number from 0 up to 4 (a quarter turn each),
 * and the edges sorted by it.
 */
export interface Tracing {
  ring: Ring;
  direction: Float64Array;
  sortedEdges: Int32Array;
  sortedDirections: Float64Array;
  convex: boolean;
}

/** Needs a simple ring of positive area without repeated points. */
export function tracingOf(ring: Ring): Tracing {
  const n = ring.length >> 1;
  const direction = floats(n);
  for (let i = 0; i < n; i++) {
    const j = i + 1 < n ? (i + 1) * 2 : 0;
    direction[i] = directionOf(ring[j]! - ring[i * 2]!, ring[j + 1]! - ring[i * 2 + 1]!);
  }
  let convex = true;
  for (let i = 0; i < n && convex; i++) convex = turnsLeft(direction[i ? i - 1 : n - 1]!, direction[i]!);
  return { ring, direction, ...sorted(direction), convex };
}

/** Along an outline directions grow most of the time, so that putting them in one by one is quick. */
function sorted(direction: Float64Array): Pick<Tracing, 'sortedEdges' | 'sortedDirections'> {
  const n = direction.length;
  const sortedEdges = ints(n);
  const sortedDirections = floats(n);
  let least = 0;
  for (let i = 1; i < n; i++) if (direction[i]! < direction[least]!) least = i;
  for (let i = 0; i < n; i++) {
    const edge = least + i < n ? least + i : least + i - n;
    const value = direction[edge]!;
    let at = i;
    for (; at > 0 && sortedDirections[at - 1]! > value; at--) {
      sortedDirections[at] = sortedDirections[at - 1]!;
      sortedEdges[at] = sortedEdges[at - 1]!;
    }
    sortedDirections[at] = value;
    sortedEdges[at] = edge;
  }
  return { sortedEdges, sortedDirections };
}

/** The angle of a vector without trigonometry: it grows with the true one, and the opposite vector is 2 further. */
function directionOf(dx: number, dy: number): number {
  const slope = dy / (Math.abs(dx) + Math.abs(dy));
  if (dx < 0) return 2 - slope;
  return slope < 0 ? 4 + slope : slope;
}

function turnsLeft(from: number, to: number): boolean {
  const turn = to - from;
  return turn >= 0 ? turn < 2 : turn < -2;
}

/** A node is a corner of A together with a corner of B; the edge that leaves it, if any. */
let edgeFromNode = new Int32Array(4096);

/**
 * The convolution of two outlines: edges of the one, moved along by the corners of the other wherever a tangent fits.
 * For plain outlines its cycles wind around a point p as often as A and the mirrored B, put at p, have common pieces.
 * With `backwards` every edge is turned round.
 */
export function convolve(a: Tracing, b: Tracing, cycles: Cycles, backwards = false): void {
  const na = a.direction.length;
  const nb = b.direction.length;
  if (edgeFromNode.length < na * nb) edgeFromNode = new Int32Array(na * nb * 2);
  const first = cycles.count;
  // Where an edge of A and one of B run alike, B's counts as the one that comes first.
  pairCorners(a, b, false, nb, 1, backwards, cycles);
  pairCorners(b, a, true, 1, nb, backwards, cycles);
  // The turns of two corners overlap in one stretch at most; an edge comes in at its one end and leaves at the other.
  // So every node has one edge each way or none.
  for (let e = first; e < cycles.count; e++) cycles.next[e] = edgeFromNode[cycles.next[e]!]!;
  cycles.straighten();
}

/**
 * Pairs each corner, where the outline turns from one direction to the next, with all edges of the other outline whose
 * direction lies between. A corner that turns right takes them backwards. Of two equal directions the other outline's
 * is the later one if it `followsEqual`.
 */
function pairCorners(
  own: Tracing,
  other: Tracing,
  followsEqual: boolean,
  cornerStride: number,
  edgeStride: number,
  backwards: boolean,
  cycles: Cycles,
): void {
  const { direction, ring } = own;
  const { sortedEdges, sortedDirections, ring: otherRing } = other;
  const n = sortedEdges.length;
  let e = cycles.count;
  let from = direction[direction.length - 1]!;
  let placeOfFrom = placeOf(sortedDirections, from, followsEqual, 0);
  for (let corner = 0; corner < direction.length; corner++) {
    const to = direction[corner]!;
    const placeOfTo = placeOf(sortedDirections, to, followsEqual, placeOfFrom);
    const left = turnsLeft(from, to);
    const forward = left !== backwards;
    const first = left ? placeOfFrom : placeOfTo;
    const count = (left ? placeOfTo : placeOfFrom) - first;
    const last = first + count + ((left ? from <= to : to <= from) ? 0 : n);
    cycles.reserve(e + n);
    const { x, y, next } = cycles;
    for (let s = first; s < last; s++, e++) {
      const edge = sortedEdges[s < n ? s : s - n]!;
      const edgeEnd = edge + 1 < n ? edge + 1 : 0;
      const start = forward ? edge : edgeEnd;
      x[e] = ring[corner * 2]! + otherRing[start * 2]!;
      y[e] = ring[corner * 2 + 1]! + otherRing[start * 2 + 1]!;
      edgeFromNode[corner * cornerStride + start * edgeStride] = e;
      // The node at its end; which edge goes on from there is known when all are there.
      next[e] = corner * cornerStride + (forward ? edgeEnd : edge) * edgeStride;
    }
    from = to;
    placeOfFrom = placeOfTo;
  }
  cycles.count = e;
}

/**
 * How many of the sorted values come before `value`. It looks from place `near` on: an outline turns little at a time,
 * and what lies between two of its directions is visited anyway.
 */
function placeOf(values: Float64Array, value: number, equalFollows: boolean, near: number): number {
  let place = near;
  if (equalFollows) {
    while (place < values.length && values[place]! < value) place++;
    while (place > 0 && values[place - 1]! >= value) place--;
  } else {
    while (place < values.length && values[place]! <= value) place++;
    while (place > 0 && values[place - 1]! > value) place--;
  }
  return place;
}
