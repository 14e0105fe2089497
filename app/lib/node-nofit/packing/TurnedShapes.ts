import { withoutBays, withoutTeeth } from '../bays.ts';
import { briefly } from '../memory.ts';
import { grownOutline, noFitRings, type Outline, outlineOf } from '../nofit.ts';
import { boxOf, doubleArea, moved, positive, type Ring } from '../ring.ts';
import { simplified } from '../simpler.ts';
import { discDepth, discsIn } from './discs.ts';
import { RegionDepth } from './RegionDepth.ts';
import { ShapePair } from './ShapePair.ts';
import { turnedRing } from './turning.ts';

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

/** Outlines with more points than this are simplified, by up to 0.01 mm; the gap grows by as much. */
const MANY_POINTS = 40;
const ROUGHNESS = 0.003;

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
  private readonly pairs: (ShapePair | undefined)[];
  /** Of each shape, from the upper left corner of its box. */
  private readonly discs: Float64Array[];
  private readonly regions = new Map<string, RegionDepth>();

  constructor(private readonly kinds: readonly Kind[]) {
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
    this.pairs = new Array(this.count ** 2);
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
        shape++;
      }
    }
  }

  /** The lower number comes first. */
  pair(shape: number, other: number): ShapePair {
    return (this.pairs[shape * this.count + other] ??= this.newPair(shape, other));
  }

  /** How deep `shape` at (x, y) overlaps `other` at (otherX, otherY), each grown by half the gap. */
  depth(shape: number, x: number, y: number, other: number, otherX: number, otherY: number): number {
    return shape <= other
      ? this.pair(shape, other).depth(x - otherX, y - otherY)
      : this.pair(other, shape).depth(otherX - x, otherY - y);
  }

  /** A lower bound of the same, as long as the pair isn't known: to make it known takes a thousand times longer. */
  roughDepth(shape: number, x: number, y: number, other: number, otherX: number, otherY: number): number {
    const known = shape <= other ? this.pairs[shape * this.count + other] : this.pairs[other * this.count + shape];
    if (!known) {
      const gap = this.gapBetween(this.kindOf[shape]!, this.kindOf[other]!);
      return discDepth(this.discs[shape]!, this.discs[other]!, x - otherX, y - otherY, gap);
    }
    return shape <= other ? known.depth(x - otherX, y - otherY) : known.depth(otherX - x, otherY - y);
  }

  /** Where `shape` touches `other`: the ends of all edges, x0, y0, x1, y1, as positions of the one from the other. */
  border(shape: number, other: number): Float64Array {
    return shape <= other ? this.pair(shape, other).border(1) : this.pair(other, shape).border(-1);
  }

  private gapBetween(kind: number, other: number): number {
    return Math.min(this.kinds[kind]!.gap, this.kinds[other]!.gap);
  }

  private newPair(shape: number, other: number): ShapePair {
    const turn = this.turnOf[other]!;
    const relative = (((this.turnOf[shape]! - turn) % 360) + 360) % 360;
    const dx = this.left[other]! - this.left[shape]!;
    const dy = this.top[other]! - this.top[shape]!;
    return new ShapePair(this.region(this.kindOf[shape]!, this.kindOf[other]!, relative), -turn, dx, dy);
  }

  /** Where the origin of a kind, turned, must not come when the other one's origin is at 0, 0. */
  private region(kind: number, fixed: number, turn: number): RegionDepth {
    const key = `${kind} ${fixed} ${turn}`;
    let region = this.regions.get(key);
    if (!region) {
      const distance =
        this.gapBetween(kind, fixed) + ROUGHNESS + this.simpler[kind]!.excess + this.simpler[fixed]!.excess;
      const standing = this.outline(fixed, 0, 0);
      const moving = this.outline(kind, turn, distance);
      region = briefly(() => new RegionDepth(noFitRings(standing, moving).map((ring) => simplified(ring, ROUGHNESS))));
      this.regions.set(key, region);
    }
    return region;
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
