import type { Cycles } from './cycles.ts';
import { floats, grown, ints } from './memory.ts';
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

/** Where an outline's corner point meets the other outline's edges and back, as chains of node numbers. */
let headOfNode = new Int32Array(4096).fill(-1);
let nextOfNode = new Int32Array(4096);
let fromNode = new Int32Array(4096);
let toNode = new Int32Array(4096);
let edges = 0;
let reversing = false;

/**
 * The convolution of two outlines: edges of the one, moved along by the corners of the other wherever a tangent fits.
 * For plain outlines its cycles wind around a point p as often as A and the mirrored B, put at p, have common pieces.
 * With `backwards` every edge is turned round.
 */
export function convolve(a: Tracing, b: Tracing, cycles: Cycles, backwards = false): void {
  reversing = backwards;
  const na = a.direction.length;
  const nb = b.direction.length;
  if (headOfNode.length < na * nb) headOfNode = new Int32Array(na * nb * 2).fill(-1);
  edges = 0;
  // Where an edge of A and one of B run alike, B's counts as the one that comes first.
  for (let i = 0; i < na; i++) {
    const before = a.direction[i ? i - 1 : na - 1]!;
    pairCorner(before, a.direction[i]!, b, false, i * nb, 1);
  }
  for (let j = 0; j < nb; j++) {
    const before = b.direction[j ? j - 1 : nb - 1]!;
    pairCorner(before, b.direction[j]!, a, true, j, nb);
  }
  linkEdges(a.ring, b.ring, nb, cycles);
}

/**
 * Pairs one corner, which turns from direction `from` to `to`, with every edge of the other outline whose direction
 * lies between. Edge k runs from node base + k * stride to node base + (k + 1) * stride; a corner that turns right
 * takes it backwards.
 */
function pairCorner(
  from: number,
  to: number,
  other: Tracing,
  includesFrom: boolean,
  base: number,
  stride: number,
): void {
  const { sortedEdges, sortedDirections } = other;
  const n = sortedEdges.length;
  const left = turnsLeft(from, to);
  const low = left ? from : to;
  const high = left ? to : from;
  const first = lowerBound(sortedDirections, low, includesFrom);
  const last = lowerBound(sortedDirections, high, includesFrom);
  const count = low <= high ? last - first : last - first + n;
  if (fromNode.length < edges + count) growEdges(edges + count);
  const forward = left !== reversing;
  for (let c = 0, s = first; c < count; c++, s++) {
    const k = sortedEdges[s < n ? s : s - n]!;
    const start = base + k * stride;
    const end = base + (k + 1 < n ? k + 1 : 0) * stride;
    fromNode[edges] = forward ? start : end;
    toNode[edges] = forward ? end : start;
    edges++;
  }
}

/** The first place whose value is at least `value`, or above it when `inclusive` is false. */
function lowerBound(values: Float64Array, value: number, inclusive: boolean): number {
  let low = 0;
  let high = values.length;
  while (low < high) {
    const middle = (low + high) >> 1;
    if (inclusive ? values[middle]! < value : values[middle]! <= value) low = middle + 1;
    else high = middle;
  }
  return low;
}

function growEdges(least: number): void {
  const size = Math.max(least, fromNode.length * 2);
  fromNode = grown(fromNode, size);
  toNode = grown(toNode, size);
  nextOfNode = new Int32Array(size);
}

/** As many edges leave a node as enter it, so any way of joining them gives closed cycles. */
function linkEdges(a: Ring, b: Ring, nb: number, cycles: Cycles): void {
  const base = cycles.count;
  cycles.reserve(base + edges);
  for (let e = 0; e < edges; e++) {
    const node = fromNode[e]!;
    nextOfNode[e] = headOfNode[node]!;
    headOfNode[node] = e;
    const i = (node / nb) | 0;
    const j = node - i * nb;
    cycles.x[base + e] = a[i * 2]! + b[j * 2]!;
    cycles.y[base + e] = a[i * 2 + 1]! + b[j * 2 + 1]!;
  }
  for (let e = 0; e < edges; e++) {
    const node = toNode[e]!;
    const follower = headOfNode[node]!;
    headOfNode[node] = nextOfNode[follower]!;
    cycles.next[base + e] = base + follower;
  }
  cycles.count = base + edges;
  cycles.straighten();
}
