import type { Curve, Piece } from '../pdf/curves.ts';

type Vector = readonly [x: number, y: number];

/** Points on an outline, in order, with the share of the curve at which each is reached. */
interface Stretch {
  points: readonly Vector[];
  shares: number[];
}

/** Between the points that a curve is measured at, in its own unit. */
const STEP = 0.3;
/** At most so many points to each side tell the direction at a point. */
const REACH = 14;

/** So long a line between two points was drawn as one, where curves are made of many short ones. */
const STRAIGHT = 28;

/**
 * A closed smooth curve of few pieces that lies within `tolerance` of a ring x₀, y₀, x₁, y₁, … (Schneider's method:
 * one Bézier curve for a stretch where that is near enough, else the stretch is divided where the curve is farthest).
 */
export function fitCurve(ring: Float64Array, tolerance: number): Curve {
  const { points, straights } = spacedEvenly(ring);
  const count = points.length;
  const at = (index: number) => points[(index + count) % count]!;
  const directions = new Map<number, Vector>();
  /** The longer the stretch, the gentler its curve, and the farther its small waves can be looked past. */
  const look = (index: number, stretch: number) => {
    const reach = Math.max(2, Math.min(REACH, Math.round(stretch / 10)));
    directions.set(index % count, unit(minus(at(index + reach), at(index - reach))));
  };
  // Lines stay lines. A ring without any has no end to start from: any two places do.
  const ends = straights.length ? straights.flat() : [0, count >> 1];
  const first = ends[0]!;
  for (const end of ends) look(end, count);
  for (const [from, to] of straights) {
    for (const end of [from, to]) directions.set(end % count, unit(minus(at(to), at(from))));
  }
  const waiting = ends.map((from, index) => [from, ends[index + 1] ?? first + count] as const).reverse();
  const pieces: Piece[] = [];
  for (let next = waiting.pop(); next; next = waiting.pop()) {
    const [from, to] = next;
    if (from === to) continue;
    if (straights.some((line) => line[0] === from && line[1] === to)) {
      pieces.push([...at(to)]);
      continue;
    }
    const stretch = Array.from({ length: to - from + 1 }, (_, index) => at(from + index));
    const { handles, farthest, distance } = fitStretch(
      stretch,
      directions.get(from % count)!,
      directions.get(to % count)!,
    );
    if (distance <= tolerance || to - from < 3) pieces.push([...handles[0], ...handles[1], ...at(to)]);
    else {
      look(from + farthest, to - from);
      waiting.push([from + farthest, to], [from, from + farthest]);
    }
  }
  return { start: [...at(first)], pieces, closed: true };
}

function spacedEvenly(ring: Float64Array) {
  const points: Vector[] = [];
  const straights: [from: number, to: number][] = [];
  for (let at = 0; at < ring.length; at += 2) {
    const next = (at + 2) % ring.length;
    const [x, y, dx, dy] = [ring[at]!, ring[at + 1]!, ring[next]! - ring[at]!, ring[next + 1]! - ring[at + 1]!];
    const length = Math.hypot(dx, dy);
    const steps = Math.ceil(length / STEP);
    if (length >= STRAIGHT) straights.push([points.length, points.length + steps]);
    for (let step = 0; step < steps; step++) points.push([x + (dx * step) / steps, y + (dy * step) / steps]);
  }
  return { points, straights };
}

function fitStretch(points: readonly Vector[], begins: Vector, ends: Vector) {
  let stretch: Stretch = { points, shares: byLength(points) };
  let best = { handles: handlesFor(stretch, begins, ends), farthest: points.length >> 1, distance: Infinity };
  for (let round = 0; round < 5; round++) {
    const handles = handlesFor(stretch, begins, ends);
    const found = farthestFrom(stretch, handles);
    if (found.distance < best.distance) best = { handles, ...found };
    stretch = { points, shares: nearer(stretch, handles) };
  }
  return best;
}

type Handles = readonly [Vector, Vector];

/** The lengths of both handles for which the squares of the distances are least; their directions are given. */
function handlesFor({ points, shares }: Stretch, begins: Vector, ends: Vector): Handles {
  const [first, last] = [points[0]!, points.at(-1)!];
  let [a, b, c, x, y] = [0, 0, 0, 0, 0];
  shares.forEach((t, index) => {
    const [w0, w1, w2, w3] = weights(t);
    const rest = minus(points[index]!, plus(times(first, w0 + w1), times(last, w2 + w3)));
    const [one, other] = [times(begins, w1), times(ends, -w2)];
    a += dot(one, one);
    b += dot(one, other);
    c += dot(other, other);
    x += dot(one, rest);
    y += dot(other, rest);
  });
  const chord = length(minus(last, first));
  const determinant = a * c - b * b;
  let out = (x * c - y * b) / determinant;
  let back = (a * y - b * x) / determinant;
  const isUsable = (handle: number) => handle > chord / 100 && handle < chord * 3;
  if (!isUsable(out) || !isUsable(back)) out = back = chord / 3;
  return [plus(first, times(begins, out)), minus(last, times(ends, back))];
}

function farthestFrom({ points, shares }: Stretch, handles: Handles) {
  let farthest = 1;
  let distance = 0;
  for (let index = 1; index < points.length - 1; index++) {
    const away = length(minus(pointAt(points, handles, shares[index]!), points[index]!));
    if (away > distance) {
      distance = away;
      farthest = index;
    }
  }
  return { farthest, distance };
}

/** One step of Newton's method towards the nearest place on the curve for each point. */
function nearer({ points, shares }: Stretch, handles: Handles): number[] {
  const corners = [points[0]!, ...handles, points.at(-1)!] as const;
  const edges = [0, 1, 2].map((at) => times(minus(corners[at + 1]!, corners[at]!), 3));
  const bends = [0, 1].map((at) => times(minus(edges[at + 1]!, edges[at]!), 2));
  return shares.map((t, index) => {
    const s = 1 - t;
    const away = minus(pointAt(points, handles, t), points[index]!);
    const speed = plus(plus(times(edges[0]!, s * s), times(edges[1]!, 2 * s * t)), times(edges[2]!, t * t));
    const bend = plus(times(bends[0]!, s), times(bends[1]!, t));
    const slope = dot(speed, speed) + dot(away, bend);
    return slope > 0 ? Math.max(0, Math.min(1, t - dot(away, speed) / slope)) : t;
  });
}

function byLength(points: readonly Vector[]): number[] {
  let along = 0;
  const lengths = points.map((point, index) => (along += index ? length(minus(point, points[index - 1]!)) : 0));
  return lengths.map((each) => each / along);
}

function pointAt(points: readonly Vector[], [one, other]: Handles, t: number): Vector {
  const [w0, w1, w2, w3] = weights(t);
  return plus(plus(times(points[0]!, w0), times(one, w1)), plus(times(other, w2), times(points.at(-1)!, w3)));
}

function weights(t: number) {
  const s = 1 - t;
  return [s * s * s, 3 * s * s * t, 3 * s * t * t, t * t * t] as const;
}

const plus = ([x, y]: Vector, [a, b]: Vector): Vector => [x + a, y + b];
const minus = ([x, y]: Vector, [a, b]: Vector): Vector => [x - a, y - b];
const times = ([x, y]: Vector, factor: number): Vector => [x * factor, y * factor];
const dot = ([x, y]: Vector, [a, b]: Vector) => x * a + y * b;
const length = ([x, y]: Vector) => Math.hypot(x, y);
const unit = (vector: Vector) => times(vector, 1 / (length(vector) || 1));
