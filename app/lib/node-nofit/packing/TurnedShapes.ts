import { withoutBays, withoutTeeth } from '../bays.ts';
import { briefly } from '../memory.ts';
import { grownOutline, noFitRings, type Outline, outlineOf } from '../nofit.ts';
import { boxOf, doubleArea, moved, positive, type Ring, tidied } from '../ring.ts';
import { simplified } from '../simpler.ts';
import { discDepth, discsIn } from './discs.ts';
import { depthIn, EASE, edgeEndsOf, findRegion, newRegion, publishRegion, wayOutOf } from './regions.ts';
import { TableMemory } from './TableMemory.ts';
import { directionOf, turnedRing } from './turning.ts';

/** An outline that is packed in one or more turns. */
export interface Kind {
  ring: Ring;
  /** Degrees about the origin. */
  turns: readonly number[];
  /** Of these, the first so many are open to every copy. */
  allowed: number;
  /** To other kinds that keep one. */
  gap: number;
}

/**
 * Outlines with more points than this are simplified, by up to 0.01 mm; the gap grows by as much. All others are exact:
 * many a sheet has just the room for its rectangles, also with rounded corners.
 */
const MANY_POINTS = 40;
const ROUGHNESS = 0.003;
/** In bytes: what a thread takes for itself when it shares no memory, or when that is full. */
const OWN_MEMORY = 2 ** 27;

/**
 * All kinds in all their turns, numbered one after another, and how deep any two of them overlap. A shape stands where
 * the upper left corner of its box is.
 */
export class TurnedShapes {
  readonly count: number;
  readonly kindOf: Int32Array;
  readonly turnOf: Float64Array;
  readonly width: Float64Array;
  readonly height: Float64Array;
  /** The upper left corner of the box when the outline has only been turned about the origin. */
  readonly left: Float64Array;
  readonly top: Float64Array;
  /** Of each kind: its first shape, the end of those that are open to every copy, and its area. */
  readonly first: Int32Array;
  readonly end: Int32Array;
  readonly area: Float64Array;
  /** The rings that pairs are computed from, and by how much they may be off. */
  private readonly simpler: { ring: Ring; excess: number }[];
  private readonly outlines = new Map<string, Outline>();
  /** Of each shape, from the upper left corner of its box. */
  private readonly discs: Float64Array[];
  /** Of each shape: the direction of the turn that takes it back. */
  private readonly cos: Float64Array;
  private readonly sin: Float64Array;
  /** Of each pair of shapes, the lower number first: its region in the memory, or 0 as long as nobody needed it. */
  private readonly regions: Int32Array;
  private readonly borders = new Map<number, Float64Array>();
  private memory: TableMemory;
  private own?: Uint8Array<SharedArrayBuffer>;
  /** The answer of `wayOut`. */
  readonly way = new Float64Array(2);

  /** Threads that search with the same kinds find each other's regions in the memory that they share. */
  constructor(
    private readonly kinds: readonly Kind[],
    shared = new SharedArrayBuffer(OWN_MEMORY),
  ) {
    this.memory = new TableMemory(shared, kinds.length ** 2);
    this.first = new Int32Array(kinds.length + 1);
    kinds.forEach(({ turns }, kind) => {
      this.first[kind + 1] = this.first[kind]! + turns.length;
    });
    this.end = Int32Array.from(kinds, ({ allowed }, kind) => this.first[kind]! + allowed);
    this.count = this.first[kinds.length]!;
    this.area = Float64Array.from(kinds, ({ ring }) => Math.abs(doubleArea(ring)) / 2);
    this.kindOf = new Int32Array(this.count);
    this.turnOf = new Float64Array(this.count);
    this.width = new Float64Array(this.count);
    this.height = new Float64Array(this.count);
    this.left = new Float64Array(this.count);
    this.top = new Float64Array(this.count);
    this.cos = new Float64Array(this.count);
    this.sin = new Float64Array(this.count);
    this.regions = new Int32Array(this.count ** 2);
    this.discs = [];
    this.simpler = kinds.map(({ ring: own, gap }) => {
      // No other part can reach through a mouth narrower than twice the gap.
      const ring = withoutTeeth(withoutBays(positive(own), 2 * gap));
      const simpler = ring.length > MANY_POINTS * 2 ? simplified(ring, ROUGHNESS) : ring;
      return simpler.length < ring.length * 0.7 ? { ring: simpler, excess: ROUGHNESS } : { ring, excess: 0 };
    });
    let shape = 0;
    for (const [kind, { ring, turns }] of kinds.entries()) {
      for (const turn of turns) {
        const turned = turnedRing(ring, turn);
        const { minX, minY, maxX, maxY } = boxOf(turned);
        this.discs.push(discsIn(moved(turned, -minX, -minY)));
        this.kindOf[shape] = kind;
        this.turnOf[shape] = turn;
        this.left[shape] = minX;
        this.top[shape] = minY;
        this.width[shape] = maxX - minX;
        this.height[shape] = maxY - minY;
        const { cos, sin } = directionOf(-turn);
        this.cos[shape] = cos;
        this.sin[shape] = sin;
        shape++;
      }
    }
  }

  /** How deep `shape` at (x, y) overlaps `other` at (otherX, otherY), each grown by half the gap. */
  depth(shape: number, x: number, y: number, other: number, otherX: number, otherY: number): number {
    return shape <= other
      ? this.pairDepth(shape, other, x - otherX, y - otherY)
      : this.pairDepth(other, shape, otherX - x, otherY - y);
  }

  /** A lower bound of the same, as long as the pair isn't known: to make it known takes a thousand times longer. */
  roughDepth(shape: number, x: number, y: number, other: number, otherX: number, otherY: number): number {
    const pair = shape <= other ? shape * this.count + other : other * this.count + shape;
    if (this.regions[pair] !== 0) return this.depth(shape, x, y, other, otherX, otherY);
    const gap = this.gapBetween(this.kindOf[shape]!, this.kindOf[other]!);
    return discDepth(this.discs[shape]!, this.discs[other]!, x - otherX, y - otherY, gap);
  }

  /** How deep `shape` at (dx, dy) from `other` overlaps it, and in `way` its shortest way out. The lower number is first. */
  wayOut(shape: number, other: number, dx: number, dy: number): number {
    const { left, top, way } = this;
    const region = this.regionOf(shape, other);
    const cos = this.cos[other]!;
    const sin = this.sin[other]!;
    const x = dx + (left[other]! - left[shape]!);
    const y = dy + (top[other]! - top[shape]!);
    const depth = wayOutOf(this.memory, region, cos * x - sin * y, sin * x + cos * y, way);
    const outX = way[0]!;
    const outY = way[1]!;
    way[0] = cos * outX + sin * outY;
    way[1] = cos * outY - sin * outX;
    return depth;
  }

  /** Where `shape` touches `other`: the ends of all edges, x0, y0, x1, y1, as positions of the one from the other. */
  border(shape: number, other: number): Float64Array {
    const pair = shape * this.count + other;
    let border = this.borders.get(pair);
    if (!border) {
      border = shape <= other ? this.newBorder(shape, other) : this.newBorder(other, shape).map((value) => -value);
      this.borders.set(pair, border);
    }
    return border;
  }

  private newBorder(shape: number, other: number): Float64Array {
    const region = this.regionOf(shape, other);
    const border = edgeEndsOf(this.memory, region);
    const cos = this.cos[other]!;
    const sin = this.sin[other]!;
    for (let i = 0; i < border.length; i += 2) {
      const x = border[i]!;
      const y = border[i + 1]!;
      border[i] = cos * x + sin * y - (this.left[other]! - this.left[shape]!);
      border[i + 1] = cos * y - sin * x - (this.top[other]! - this.top[shape]!);
    }
    return border;
  }

  /** Regions are seen from where the second shape is turned to. */
  private pairDepth(shape: number, other: number, dx: number, dy: number): number {
    const { left, top } = this;
    const region = this.regionOf(shape, other);
    const cos = this.cos[other]!;
    const sin = this.sin[other]!;
    const x = dx + (left[other]! - left[shape]!);
    const y = dy + (top[other]! - top[shape]!);
    return depthIn(this.memory, region, cos * x - sin * y, sin * x + cos * y);
  }

  private gapBetween(kind: number, other: number): number {
    return Math.min(this.kinds[kind]!.gap, this.kinds[other]!.gap);
  }

  /** Where the origin of `shape` must not come when that of `other` is at 0, 0 and both are turned back by its turn. */
  private regionOf(shape: number, other: number): number {
    return this.regions[shape * this.count + other] || this.lookUpRegion(shape, other);
  }

  private lookUpRegion(shape: number, other: number): number {
    const kind = this.kindOf[shape]!;
    const fixed = this.kindOf[other]!;
    const turn = (((this.turnOf[shape]! - this.turnOf[other]!) % 360) + 360) % 360;
    const kinds = kind * this.kinds.length + fixed;
    const region = findRegion(this.memory, kinds, turn) || this.computeRegion(kind, fixed, turn);
    this.regions[shape * this.count + other] = region;
    return region;
  }

  private computeRegion(kind: number, fixed: number, turn: number): number {
    const [one, other] = [this.simpler[kind]!, this.simpler[fixed]!];
    const roughness = Math.max(one.ring.length, other.ring.length) > MANY_POINTS * 2 ? ROUGHNESS : 0;
    // The region's own edges may be off by as much as they are simplified, and its table holds seven digits.
    const distance = this.gapBetween(kind, fixed) + one.excess + other.excess + roughness + EASE;
    const standing = this.outline(fixed, 0, 0);
    const moving = this.outline(kind, turn, distance);
    return briefly(() => {
      // Narrow slits close to lines without width; beside the end of such a line nobody can tell inside from outside.
      const rings = noFitRings(standing, moving)
        .map((ring) => tidied(simplified(ring, roughness), EASE))
        .filter(({ length }) => length > 0);
      const region = newRegion(this.memory, rings) || newRegion(this.emptyMemory(), rings);
      publishRegion(this.memory, region, kind * this.kinds.length + fixed, turn);
      return region;
    });
  }

  /** When the memory is full, all regions are forgotten, and from then on this thread has one for itself. */
  private emptyMemory(): TableMemory {
    this.own = this.own?.fill(0) ?? new Uint8Array(new SharedArrayBuffer(OWN_MEMORY));
    this.regions.fill(0);
    this.memory = new TableMemory(this.own.buffer, this.kinds.length ** 2);
    return this.memory;
  }

  private outline(kind: number, turn: number, growth: number): Outline {
    const key = `${kind} ${turn} ${growth}`;
    let outline = this.outlines.get(key);
    if (!outline) {
      const plain = outlineOf(turnedRing(this.simpler[kind]!.ring, turn));
      outline = growth > 0 ? grownOutline(plain, growth) : plain;
      this.outlines.set(key, outline);
    }
    return outline;
  }
}
