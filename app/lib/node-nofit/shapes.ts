import { Barrier } from './barrier.ts';
import { type Core, coreOf, widened } from './core.ts';
import { grownRings } from './grow.ts';
import { briefly } from './memory.ts';
import { grownOutline, innerFitRings, noFitRings, type Outline, outlineOf } from './nofit.ts';
import { boxOf, type Ring } from './ring.ts';
import { simplified } from './simpler.ts';
import type { Point } from './types.ts';

/**
 * An outline wherever it stands. Sheets are full of copies of a few parts, so whatever is computed for a shape is kept
 * with it and found again for every copy.
 */
export interface Shape {
  /** Relative to the upper left corner of its bounding box. */
  ring: Ring;
  width: number;
  height: number;
  outline?: Outline;
  /** The same with fewer points, and how far it may be off. */
  simpler?: { shape: Shape; excess: number };
  core?: Core | null;
  cores: Map<number, Core | null>;
  grown: Map<number, Outline>;
  /** No-fit polygons of this part around other shapes, by the distance to keep. */
  noFits: Map<number, Map<Shape, Barrier | null>>;
  innerFits: Map<number, Map<Shape, Barrier | null>>;
}

/** A shape at its place: x and y are the upper left corner of its bounding box. */
export interface Placed {
  shape: Shape;
  x: number;
  y: number;
}

/**
 * Copies differ by some 1e-14 after a move. Coordinates are cut to this grid, off its lines, so that they come out
 * alike; and since a shape keeps only the cut numbers, no answer depends on which copy came first.
 */
const GRID = 2 ** 26;
const OFF_GRID = Math.SQRT2 - 1;
/** Outlines with more points than this are simplified where that does no harm, by up to 0.01 mm. */
const MANY_POINTS = 80;
const ROUGHNESS = 0.003;
/** With its directions, its mirror image and its grown forms, an outline takes many times its own length. */
const NUMBERS_A_COORDINATE = 12;
/** The most that kept outlines and no-fit polygons may take: about a quarter of a gigabyte. */
const MOST_KEPT_NUMBERS = 32_000_000;

let known = new Map<number, Shape[]>();
let recognised = new WeakMap<readonly Point[], Recognised[]>();
let keptNumbers = 0;
let cut = new Float64Array(1024);

/** An outline seen before, with what tells whether it has been changed since. */
interface Recognised extends Placed {
  turn: number;
  length: number;
  first: Point;
  middle: Point;
  last: Point;
}

/**
 * The shape of an outline, turned by `turn` degrees about the origin, and its place. A list of points that was seen
 * before is taken as unchanged when its length and three of its points are.
 */
export function placedShape(points: readonly Point[], turn = 0): Placed {
  const before = recognised.get(points);
  const found = before?.find((outline) => outline.turn === turn && isUnchanged(outline, points));
  if (found) return found;
  const placed = {
    ...measured(points, turn),
    turn,
    length: points.length,
    first: { ...points[0]! },
    middle: { ...points[points.length >> 1]! },
    last: { ...points[points.length - 1]! },
  };
  const kept = before?.filter((outline) => isUnchanged(outline, points)) ?? [];
  recognised.set(points, [...kept, placed]);
  return placed;
}

function isUnchanged({ length, first, middle, last }: Recognised, points: readonly Point[]): boolean {
  if (length !== points.length) return false;
  const start = points[0]!;
  const half = points[length >> 1]!;
  const end = points[length - 1]!;
  return (
    first.x === start.x &&
    first.y === start.y &&
    middle.x === half.x &&
    middle.y === half.y &&
    last.x === end.x &&
    last.y === end.y
  );
}

function measured(points: readonly Point[], turn: number): Placed {
  const n = points.length;
  if (n < 3) throw new Error(`An outline needs at least 3 points, got ${n}`);
  if (cut.length < n * 2) cut = new Float64Array(n * 4);
  const cos = turn === 0 ? 1 : Math.cos((turn * Math.PI) / 180);
  const sin = turn === 0 ? 0 : Math.sin((turn * Math.PI) / 180);
  let minX = Infinity;
  let minY = Infinity;
  let maxX = -Infinity;
  let maxY = -Infinity;
  let sum = 0;
  for (let i = 0; i < n; i++) {
    const point = points[i]!;
    const x = turn === 0 ? point.x : point.x * cos - point.y * sin;
    const y = turn === 0 ? point.y : point.x * sin + point.y * cos;
    cut[i * 2] = x;
    cut[i * 2 + 1] = y;
    sum += x + y;
    if (x < minX) minX = x;
    if (x > maxX) maxX = x;
    if (y < minY) minY = y;
    if (y > maxY) maxY = y;
  }
  if (!Number.isFinite(sum)) throw new Error('An outline has a point without a place');
  let hash = n;
  for (let i = 0; i < n * 2; i += 2) {
    const x = Math.floor((cut[i]! - minX) * GRID + OFF_GRID);
    const y = Math.floor((cut[i + 1]! - minY) * GRID + OFF_GRID);
    cut[i] = x;
    cut[i + 1] = y;
    hash = Math.imul(hash ^ x, 0x01000193);
    hash = Math.imul(hash ^ y, 0x01000193) ^ (hash >>> 15);
  }
  return { shape: shapeOf(n * 2, hash), x: minX, y: minY };
}

function shapeOf(length: number, hash: number): Shape {
  const alike = known.get(hash);
  const found = alike?.find(({ ring }) => ring.length === length && isCut(ring));
  if (found) return found;
  const shape = shapeFrom(cut.slice(0, length).map((value) => value / GRID));
  keptNumbers += length * NUMBERS_A_COORDINATE;
  if (alike) alike.push(shape);
  else known.set(hash, [shape]);
  return shape;
}

function shapeFrom(ring: Ring): Shape {
  const { maxX: width, maxY: height } = boxOf(ring);
  const stores = { cores: new Map(), grown: new Map(), noFits: new Map(), innerFits: new Map() };
  return { ring, width, height, ...stores };
}

function isCut(ring: Ring): boolean {
  for (let i = 0; i < ring.length; i++) if (ring[i]! * GRID !== cut[i]) return false;
  return true;
}

/** Where the upper left corner of `part`, relative to that of `obstacle`, comes closer than `distance` to it. */
export function noFitOf(obstacle: Shape, part: Shape, distance: number): Barrier | null {
  return kept(part.noFits, distance, obstacle, () => {
    const [fixed, moving] = [outlineOfShape(obstacle), grown(part, distance)];
    return barrierFrom(() => noFitRings(fixed, moving));
  });
}

/**
 * The same from simpler outlines if these have many points. It may bar a little more, never less, and takes a tenth of
 * the time.
 */
export function roughNoFitOf(obstacle: Shape, part: Shape, distance: number): Barrier | null {
  const fixed = simpler(obstacle);
  const moving = simpler(part);
  return noFitOf(fixed.shape, moving.shape, distance + fixed.excess + moving.excess);
}

function simpler(shape: Shape): { shape: Shape; excess: number } {
  if (!shape.simpler) {
    const ring = shape.ring.length > MANY_POINTS * 2 ? simplified(shape.ring, ROUGHNESS) : shape.ring;
    const worthwhile = ring.length < shape.ring.length * 0.7;
    shape.simpler = worthwhile ? { shape: shapeFrom(ring), excess: ROUGHNESS } : { shape, excess: 0 };
  }
  return shape.simpler;
}

/**
 * Where the upper left corner of `part`, relative to that of `bin`, keeps the part `margin` inside the bin. A negative
 * margin lets it stand out by as much.
 */
export function innerFitOf(bin: Shape, part: Shape, margin: number): Barrier | null {
  return kept(part.innerFits, margin, bin, () => {
    const room = grown(bin, Math.max(0, -margin));
    const moving = grown(part, Math.max(0, margin));
    return barrierFrom(() => innerFitRings(room, moving));
  });
}

/** The barrier has its own copy of the rings. */
function barrierFrom(rings: () => Ring[]): Barrier | null {
  return briefly(() => {
    const found = rings();
    return found.length ? new Barrier(found) : null;
  });
}

function kept(
  store: Map<number, Map<Shape, Barrier | null>>,
  distance: number,
  other: Shape,
  compute: () => Barrier | null,
): Barrier | null {
  let barriers = store.get(distance);
  if (!barriers) {
    barriers = new Map();
    store.set(distance, barriers);
  }
  let barrier = barriers.get(other);
  if (barrier === undefined) {
    barrier = compute();
    keptNumbers += barrier?.size ?? 0;
    barriers.set(other, barrier);
  }
  return barrier;
}

/** Whether the shape is a rectangle with level sides. */
export function isRectangle({ ring, width, height }: Shape): boolean {
  if (ring.length !== 8) return false;
  const near = (a: number, b: number) => Math.abs(a - b) <= 2 / GRID;
  for (let i = 0; i < 8; i += 2) {
    const x = ring[i]!;
    const y = ring[i + 1]!;
    const levelAhead = near(y, ring[(i + 3) % 8]!);
    if (!(near(x, 0) || near(x, width)) || !(near(y, 0) || near(y, height))) return false;
    if (levelAhead === near(x, ring[(i + 2) % 8]!)) return false;
  }
  return true;
}

export function coreOfShape(shape: Shape): Core | null {
  if (shape.core === undefined) {
    const { shape: plain, excess } = simpler(shape);
    const [piece, ...others] = outlineOfShape(plain).pieces;
    const rings = piece && grownRings([piece.outer.ring], -excess, 'miter');
    shape.core = rings?.length === 1 && !piece!.holes.length && !others.length ? coreOf(rings[0]!) : null;
  }
  return shape.core;
}

export function widenedCore(shape: Shape, distance: number): Core | null {
  let core = shape.cores.get(distance);
  if (core === undefined) {
    const plain = coreOfShape(shape);
    core = plain && widened(plain, distance);
    shape.cores.set(distance, core);
  }
  return core;
}

export function outlineOfShape(shape: Shape): Outline {
  shape.outline ??= outlineOf(shape.ring);
  return shape.outline;
}

function grown(shape: Shape, distance: number): Outline {
  if (distance === 0) return outlineOfShape(shape);
  const result = shape.grown.get(distance) ?? grownOutline(outlineOfShape(shape), distance);
  shape.grown.set(distance, result);
  return result;
}

/** Called before an operation starts: what it then uses stays valid until it ends. */
export function forgetWhenFull(): void {
  if (keptNumbers < MOST_KEPT_NUMBERS) return;
  known = new Map();
  recognised = new WeakMap();
  keptNumbers = 0;
}
