import type { Layout } from './Layout.ts';
import { Mover } from './Mover.ts';
import { pushApart } from './pushApart.ts';

/** Overlaps whose depths add up to less than this share of the sheet's height can be pushed apart. */
const SLIGHT = 0.05;

/**
 * Moves copies until none overlaps another. Pairs that stay in conflict count more and more, so that in the end one of
 * them gives way and goes elsewhere.
 */
export class Separation {
  private readonly mover: Mover;

  constructor(
    private readonly layout: Layout,
    /** How much overlaps of each kind count. */
    private readonly importance: Float64Array,
    private readonly random: () => number,
  ) {
    this.mover = new Mover(layout, random);
  }

  /**
   * Gives up after `patience` passes without gain, `attempts` times, each from the least overlapping layout so far; that
   * layout is what it then leaves.
   */
  run(patience: number, attempts: number, isOver: () => boolean): boolean {
    const { layout } = this;
    this.resetWeights();
    let least = layout.measure();
    if (least === 0) return true;
    let best = layout.save();
    for (let attempt = 0; attempt < attempts; attempt++) {
      const before = least;
      for (let idle = 0; idle < patience; idle++) {
        for (const copy of this.overlapping()) {
          if (isOver()) break;
          this.mover.move(copy);
        }
        let sum = layout.measure();
        if (sum === 0) return true;
        if (sum < layout.room.height * SLIGHT) {
          const unpushed = layout.save();
          if (pushApart(layout)) return true;
          layout.load(unpushed);
          sum = layout.measure();
        }
        if (sum < least) {
          if (sum < least * 0.98) idle = -1;
          least = sum;
          best = layout.save();
        }
        this.changeWeights();
        if (isOver()) break;
      }
      layout.load(best);
      layout.measure();
      if (isOver() || (attempt > 0 && least > before * 0.98)) break;
    }
    return false;
  }

  /** In random order. */
  private overlapping(): number[] {
    const { layout, random } = this;
    const { count, fixed, capacity, depth } = layout;
    const copies: number[] = [];
    for (let i = fixed; i < count; i++) {
      for (let j = 0; j < count; j++) {
        if (depth[i * capacity + j]! === 0) continue;
        copies.push(i);
        break;
      }
    }
    for (let i = copies.length - 1; i > 0; i--) {
      const other = Math.floor(random() * (i + 1));
      [copies[i], copies[other]] = [copies[other]!, copies[i]!];
    }
    return copies;
  }

  private resetWeights(): void {
    const { count, capacity, weight } = this.layout;
    for (let i = 0; i < count; i++) {
      for (let j = 0; j < count; j++) weight[i * capacity + j] = this.leastWeight(i, j);
    }
  }

  private leastWeight(copy: number, other: number): number {
    const { shape, shapes } = this.layout;
    return this.importance[shapes.kindOf[shape[copy]!]!]! * this.importance[shapes.kindOf[shape[other]!]!]!;
  }

  private changeWeights(): void {
    const { count, capacity, weight, depth } = this.layout;
    let deepest = 0;
    for (let i = 0; i < count; i++) {
      for (let j = 0; j < i; j++) deepest = Math.max(deepest, depth[i * capacity + j]!);
    }
    for (let i = 0; i < count; i++) {
      for (let j = 0; j < i; j++) {
        const at = i * capacity + j;
        if (depth[at]! > 0) weight[at]! *= 1.2 + (0.8 * depth[at]!) / deepest;
        else weight[at] = Math.max(this.leastWeight(i, j), weight[at]! * 0.95);
        weight[j * capacity + i] = weight[at]!;
      }
    }
  }
}
