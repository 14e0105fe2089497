import { Bands } from './Bands.ts';
import { FREE } from './regions.ts';
import type { TurnedShapes } from './TurnedShapes.ts';

/** The room that copies may lie in: a box whose upper left corner is 0, 0. */
export interface Room {
  width: number;
  height: number;
}

export interface Snapshot {
  count: number;
  shape: Int32Array;
  x: Float64Array;
  y: Float64Array;
}

/**
 * Copies on a sheet, which may overlap while a place is sought for all of them. The first `fixed` ones are obstacles
 * and never move.
 */
export class Layout {
  count = 0;
  readonly shape: Int32Array;
  readonly x: Float64Array;
  readonly y: Float64Array;
  /** For each pair of copies: how much their overlap counts, and how deep it was when last measured. */
  readonly weight: Float32Array;
  readonly depth: Float32Array;
  private readonly bands: Bands;

  constructor(
    readonly shapes: TurnedShapes,
    readonly room: Room,
    readonly gap: number,
    readonly capacity: number,
    readonly fixed: number,
  ) {
    this.shape = new Int32Array(capacity);
    this.x = new Float64Array(capacity);
    this.y = new Float64Array(capacity);
    this.weight = new Float32Array(capacity ** 2);
    this.depth = new Float32Array(capacity ** 2);
    this.bands = new Bands(room.width, room.height, capacity);
  }

  add(shape: number, x: number, y: number): void {
    this.place(this.count++, shape, x, y);
  }

  /** The last copy takes its number. */
  remove(copy: number): void {
    const last = --this.count;
    this.place(copy, this.shape[last]!, this.x[last]!, this.y[last]!);
  }

  save(): Snapshot {
    const { count, shape, x, y } = this;
    return { count, shape: shape.slice(0, count), x: x.slice(0, count), y: y.slice(0, count) };
  }

  load({ count, shape, x, y }: Snapshot): void {
    this.count = count;
    this.shape.set(shape);
    this.x.set(x);
    this.y.set(y);
  }

  /** Measures all overlaps anew and answers their sum. Needed before `overlap` when copies have been moved by hand. */
  measure(): number {
    const { count, fixed, capacity, shapes, shape, x, y, depth } = this;
    const { width, height } = shapes;
    const { gap } = this;
    let sum = 0;
    for (let i = 0; i < count; i++) {
      const s = shape[i]!;
      this.place(i, s, x[i]!, y[i]!);
      const left = x[i]! - gap;
      const top = y[i]! - gap;
      const right = x[i]! + width[s]! + gap;
      const bottom = y[i]! + height[s]! + gap;
      for (let j = Math.max(fixed, i + 1); j < count; j++) {
        const t = shape[j]!;
        let deep = 0;
        if (x[j]! < right && y[j]! < bottom && x[j]! + width[t]! > left && y[j]! + height[t]! > top) {
          deep = shapes.depth(s, x[i]!, y[i]!, t, x[j]!, y[j]!);
          if (deep <= FREE) deep = 0;
        }
        depth[i * capacity + j] = deep;
        depth[j * capacity + i] = deep;
        sum += deep;
      }
    }
    return sum;
  }

  place(copy: number, shape: number, x: number, y: number): void {
    this.shape[copy] = shape;
    this.x[copy] = x;
    this.y[copy] = y;
    const { gap } = this;
    this.bands.set(copy, x - gap, y - gap, x + this.shapes.width[shape]! + gap, y + this.shapes.height[shape]! + gap);
  }

  /**
   * What the copy would overlap at (x, y), weighted; gives up as soon as it is not below `most`. A rough answer may be
   * too low.
   */
  overlap(copy: number, shape: number, x: number, y: number, most: number, isRough = false): number {
    const { shapes, weight, bands, count } = this;
    const { near, words } = bands;
    bands.find(x, y, x + shapes.width[shape]!, y + shapes.height[shape]!);
    const row = copy * this.capacity;
    let sum = 0;
    for (let w = 0; w < words; w++) {
      for (let bits = near[w]!; bits !== 0; bits &= bits - 1) {
        const other = w * 32 + 31 - Math.clz32(bits & -bits);
        if (other >= count) return sum;
        if (other === copy) continue;
        const t = this.shape[other]!;
        const depth = isRough
          ? shapes.roughDepth(shape, x, y, t, this.x[other]!, this.y[other]!)
          : shapes.depth(shape, x, y, t, this.x[other]!, this.y[other]!);
        if (depth === 0) continue;
        sum += weight[row + other]! * depth;
        if (sum >= most) return sum;
      }
    }
    return sum;
  }
}
