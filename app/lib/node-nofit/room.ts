import type { Barrier } from './barrier.ts';
import { MARGIN } from './bin.ts';
import { type Core, coresCover, covered } from './core.ts';
import { CornerSearch, DEPTH, SAME_X } from './corners.ts';
import { Gaps } from './gaps.ts';
import { coreOfShape, type Placed, roughNoFitOf, type Shape, widenedCore } from './shapes.ts';

/** Rows looked at together before they are looked at one by one. */
const ROWS_AT_ONCE = 16;
/** A no-fit polygon that does not exist yet is only worth making for this few rows. */
const ROWS_TO_COMPUTE_FOR = 2;

/** Limits for the upper left corner of a part's bounding box. */
export interface Range {
  minX: number;
  maxX: number;
  minY: number;
  maxY: number;
}

/** A free position; rows are counted from the range's upper edge. */
export interface Spot {
  x: number;
  y: number;
  row: number;
}

/** An outline to keep clear of, and by how much. */
export interface Obstacle extends Placed {
  distance: number;
}

export function obstacle({ shape, x, y }: Placed, distance: number): Obstacle {
  return { shape, x, y, distance };
}

/** Where the part may be in an otherwise empty bin; without a `fit`, the limits say it all. */
export interface Bin {
  limits: Range;
  fit: Barrier | null;
  x: number;
  y: number;
}

/** Obstacles by number; each search of rows puts those that matter to it on top. */
let pile = new Int32Array(1024);

interface RoomOptions {
  /** How much closer than its distance an obstacle may be. */
  ease?: number;
  /** Where an obstacle bars the part. */
  noFit?: (obstacle: Obstacle) => Barrier | null;
}

interface Wishes {
  better?: Spot | null;
  aim?: number;
  /** In milliseconds of `performance.now()`; after it, there is no answer. */
  deadline?: number;
}

/**
 * The free positions of one part, as it is turned, among obstacles in a bin. Instead of trying positions, it asks the
 * obstacles for the stretches of a row that they bar, and looks closely only at what is left between them.
 */
export class Room {
  private readonly noFit: (obstacle: Obstacle) => Barrier | null;
  private readonly limits: Range;
  private readonly rowsFrom: number;
  private readonly near: Obstacle[] = [];
  private readonly barriers: (Barrier | null | undefined)[];
  private readonly cores: (Core | null)[];
  private aim = 0;
  private readonly gaps: Gaps;
  private readonly corners: CornerSearch;

  constructor(
    private readonly part: Shape,
    private readonly bin: Bin,
    obstacles: Obstacle[],
    range: Range,
    { ease = 0, noFit = ({ shape, distance }) => roughNoFitOf(shape, part, distance + MARGIN) }: RoomOptions = {},
  ) {
    this.noFit = noFit;
    this.gaps = new Gaps(ease);
    this.corners = new CornerSearch(ease || DEPTH);
    this.limits = {
      minX: Math.max(range.minX, bin.limits.minX),
      maxX: Math.min(range.maxX, bin.limits.maxX),
      minY: Math.max(range.minY, bin.limits.minY),
      maxY: Math.min(range.maxY, bin.limits.maxY),
    };
    const { minX, maxX, minY, maxY } = this.limits;
    this.rowsFrom = Number.isFinite(range.minY) ? range.minY : minY;
    for (const obstacle of obstacles) {
      const { shape, x, y, distance } = obstacle;
      if (
        x - part.width - distance < maxX &&
        x + shape.width + distance > minX &&
        y - part.height - distance < maxY &&
        y + shape.height + distance > minY
      ) {
        this.near.push(obstacle);
      }
    }
    const n = this.near.length;
    this.barriers = new Array(n);
    this.cores = this.near.map(({ distance }) => widenedCore(part, distance));
  }

  /**
   * The free position in the topmost row, `step` high, that has one, and in that row the one nearest to `aim`, by
   * default the leftmost. With `better`, only a position that beats it is worth an answer.
   */
  topmost(step: number, { better, aim, deadline = Infinity }: Wishes = {}): Spot | null {
    const { minX, maxX, minY, maxY } = this.limits;
    if (!(minX <= maxX && minY <= maxY)) return null;
    this.aim = aim ?? minX;
    const n = this.near.length;
    if (pile.length < n * (2 + Math.log2(ROWS_AT_ONCE))) pile = new Int32Array(n * 16);
    for (let i = 0; i < n; i++) pile[i] = i;
    const { rowsFrom } = this;
    const first = Math.floor((minY - rowsFrom) / step);
    const last = Math.min(Math.floor((maxY - rowsFrom) / step), better?.row ?? Infinity);
    for (let row = first; row <= last; row += ROWS_AT_ONCE) {
      if (deadline < Infinity && performance.now() > deadline) return null;
      const spot = this.searchRows(row, Math.min(row + ROWS_AT_ONCE, last + 1), step, minX, maxX, 0, n);
      if (!spot) continue;
      const beaten = better?.row === spot.row && this.offAim(spot.x) > this.offAim(better.x) - SAME_X;
      return beaten ? null : spot;
    }
    return null;
  }

  private offAim(x: number): number {
    return Math.abs(x - this.aim);
  }

  private searchRows(
    from: number,
    to: number,
    step: number,
    minX: number,
    maxX: number,
    pileFrom: number,
    pileTo: number,
  ): Spot | null {
    const top = Math.max(this.rowsFrom + from * step, this.limits.minY);
    const bottom = Math.min(this.rowsFrom + to * step, this.limits.maxY);
    const { gaps, near, part, bin } = this;
    gaps.open(minX, maxX);
    bin.fit?.cover(gaps, top, bottom, bin.x, bin.y, true);
    let end = pileTo;
    for (let p = pileFrom; p < pileTo && gaps.count > 0; p++) {
      const { shape, x, y, distance } = near[pile[p]!]!;
      if (y + shape.height + distance <= top || y - part.height - distance >= bottom) continue;
      if (x + shape.width + distance <= minX || x - part.width - distance >= maxX) continue;
      pile[end++] = pile[p]!;
      const core = coreOfShape(shape);
      const partCore = this.cores[pile[p]!]!;
      if (core && partCore && coresCover(core, partCore, top - y, bottom - y)) {
        gaps.close(covered.from + x, covered.to + x);
      }
    }
    for (let p = pileTo; p < end && gaps.count > 0; p++) {
      const { shape, x, y, distance } = near[pile[p]!]!;
      if (!gaps.meets(x - part.width - distance, x + shape.width + distance)) continue;
      const barrier = this.barrier(pile[p]!, to - from <= ROWS_TO_COMPUTE_FOR);
      barrier?.cover(gaps, top, bottom, x, y);
    }
    if (gaps.count === 0) return null;
    if (to - from === 1) return this.nearestInRow(from, top, bottom, pileTo, end);
    const left = gaps.from[0]!;
    const right = gaps.to[gaps.count - 1]!;
    const middle = (from + to) >> 1;
    return (
      this.searchRows(from, middle, step, left, right, pileTo, end) ??
      this.searchRows(middle, to, step, left, right, pileTo, end)
    );
  }

  private barrier(i: number, compute: boolean): Barrier | null | undefined {
    if (this.barriers[i] === undefined && compute) this.barriers[i] = this.noFit(this.near[i]!);
    return this.barriers[i];
  }

  private nearestInRow(row: number, top: number, bottom: number, from: number, to: number): Spot | null {
    const { corners, gaps, bin, aim } = this;
    corners.clear();
    if (bin.fit) corners.setRoom(bin.fit, bin.x, bin.y);
    for (let p = from; p < to; p++) {
      const i = pile[p]!;
      const { shape, x, y, distance } = this.near[i]!;
      if (!gaps.meets(x - this.part.width - distance, x + shape.width + distance)) continue;
      const barrier = this.barrier(i, true);
      if (barrier) corners.add(barrier, x, y);
    }
    let best: Spot | null = null;
    for (let g = 0; g < gaps.count; g++) {
      const minX = gaps.from[g]!;
      const maxX = gaps.to[g]!;
      const distance = Math.max(minX - aim, aim - maxX, 0);
      if (best && distance >= this.offAim(best.x)) continue;
      const spot = corners.nearest({ minX, maxX, minY: top, maxY: bottom }, aim);
      if (spot && (!best || this.offAim(spot.x) < this.offAim(best.x))) best = { ...spot, row };
    }
    return best;
  }
}
