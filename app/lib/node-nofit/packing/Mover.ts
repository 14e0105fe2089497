import type { Layout } from './Layout.ts';
import { within } from './within.ts';

/** Positions tried for each turn: anywhere on the sheet, and near where the copy lies. */
const ANYWHERE = 10;
const NEARBY = 5;
/** The best of them are refined. Steps are shares of the part's smaller side. */
const BEST = 3;
const FIRST_STEP = 0.05;
const MIDDLE_STEP = 0.01;
const LAST_STEP = 0.001;

/** Moves single copies to where they overlap least. */
export class Mover {
  private readonly bestShape = new Int32Array(BEST);
  private readonly bestX = new Float64Array(BEST);
  private readonly bestY = new Float64Array(BEST);
  private readonly bestOverlap = new Float64Array(BEST);
  /** Where `refine` ended. */
  private x = 0;
  private y = 0;
  private overlap = 0;

  constructor(
    private readonly layout: Layout,
    private readonly random: () => number,
  ) {}

  /** Leaves the copy where it is when no better place is found. */
  move(copy: number): void {
    const { layout } = this;
    const shape = layout.shape[copy]!;
    const x = layout.x[copy]!;
    const y = layout.y[copy]!;
    const before = layout.overlap(copy, shape, x, y, Infinity);
    if (before === 0) return;
    this.bestOverlap.fill(Infinity);
    this.keep(shape, x, y, before);
    this.lookAround(copy);
    this.refineBest(copy, before);
  }

  /** Tries places in all turns. */
  private lookAround(copy: number): void {
    const { layout, random } = this;
    const { kindOf, width, height, first, end } = layout.shapes;
    const startX = layout.x[copy]!;
    const startY = layout.y[copy]!;
    const kind = kindOf[layout.shape[copy]!]!;
    for (let shape = first[kind]!; shape < end[kind]!; shape++) {
      const acrossMost = layout.room.width - width[shape]!;
      const downMost = layout.room.height - height[shape]!;
      if (acrossMost < 0 || downMost < 0) continue;
      for (let i = 0; i < ANYWHERE; i++) this.offer(copy, shape, random() * acrossMost, random() * downMost);
      for (let i = 0; i < NEARBY; i++) {
        const x = startX + (random() - 0.5) * width[shape]!;
        const y = startY + (random() - 0.5) * height[shape]!;
        this.offer(copy, shape, within(x, acrossMost), within(y, downMost));
      }
    }
  }

  /** Puts the copy where one of the best places leads to, if it overlaps less there than `before`. */
  private refineBest(copy: number, before: number): void {
    const { layout, bestShape, bestX, bestY } = this;
    const { width, height } = layout.shapes;
    const own = layout.shape[copy]!;
    const size = Math.min(width[own]!, height[own]!);
    let least = before;
    let found = -1;
    for (let i = 0; i < BEST && least > 0; i++) {
      if (this.bestOverlap[i] === Infinity) break;
      const overlap = layout.overlap(copy, bestShape[i]!, bestX[i]!, bestY[i]!, Infinity);
      this.refine(copy, bestShape[i]!, bestX[i]!, bestY[i]!, overlap, size * FIRST_STEP, size * MIDDLE_STEP);
      if (this.overlap >= least) continue;
      least = this.overlap;
      found = i;
      bestX[i] = this.x;
      bestY[i] = this.y;
    }
    if (found < 0) return;
    const shape = bestShape[found]!;
    this.refine(copy, shape, bestX[found]!, bestY[found]!, least, size * MIDDLE_STEP, size * LAST_STEP);
    layout.place(copy, shape, this.x, this.y);
  }

  private offer(copy: number, shape: number, x: number, y: number): void {
    const most = this.bestOverlap[BEST - 1]!;
    const overlap = this.layout.overlap(copy, shape, x, y, most, true);
    if (overlap < most) this.keep(shape, x, y, overlap);
  }

  private keep(shape: number, x: number, y: number, overlap: number): void {
    const { bestShape, bestX, bestY, bestOverlap } = this;
    let at = BEST - 1;
    for (; at > 0 && bestOverlap[at - 1]! > overlap; at--) {
      bestShape[at] = bestShape[at - 1]!;
      bestX[at] = bestX[at - 1]!;
      bestY[at] = bestY[at - 1]!;
      bestOverlap[at] = bestOverlap[at - 1]!;
    }
    bestShape[at] = shape;
    bestX[at] = x;
    bestY[at] = y;
    bestOverlap[at] = overlap;
  }

  /** Steps from (x, y) to wherever the copy overlaps less, with steps from `step` down to `least`. */
  private refine(
    copy: number,
    shape: number,
    x: number,
    y: number,
    overlap: number,
    step: number,
    least: number,
  ): void {
    const { layout, random } = this;
    const acrossMost = layout.room.width - layout.shapes.width[shape]!;
    const downMost = layout.room.height - layout.shapes.height[shape]!;
    let across = step;
    let down = step;
    while (overlap > 0 && (across > least || down > least)) {
      const way = random();
      const dx = way < 0.35 || way >= 0.7 ? across : 0;
      const dy = way < 0.35 ? 0 : way < 0.85 ? down : -down;
      let better = false;
      for (let side = 1; side >= -1 && !better; side -= 2) {
        const newX = within(x + dx * side, acrossMost);
        const newY = within(y + dy * side, downMost);
        if (newX === x && newY === y) continue;
        const found = layout.overlap(copy, shape, newX, newY, overlap);
        if (found >= overlap) continue;
        overlap = found;
        x = newX;
        y = newY;
        better = true;
      }
      const change = better ? 1.1 : dx !== 0 && dy !== 0 ? 0.7 : 0.5;
      if (dx !== 0) across *= change;
      if (dy !== 0) down *= change;
    }
    this.x = x;
    this.y = y;
    this.overlap = overlap;
  }
}
