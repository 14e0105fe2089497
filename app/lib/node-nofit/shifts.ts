import type { Barrier } from './barrier.ts';
import { Gaps } from './gaps.ts';
import { forgetWhenFull, innerFitOf, noFitOf, type Placed, placedShape } from './shapes.ts';
import type { Point } from './types.ts';

export interface ShiftRequest {
  /** Where nothing but the group may be moved. */
  bin: Point[];
  /** All outlines where they stand; some of them will move. */
  placed: Point[][];
  padding: number;
  /** Shifts to the side that may be asked for. */
  minDx: number;
  maxDx: number;
}

/** Grown corners are drawn with straight pieces, which reach this much too far; what is barred must be so for certain. */
const CORNER_EXCESS = 1 / Math.cos(Math.PI / 32);
const EASE = 1e-5;

interface Bar {
  barrier: Barrier;
  /** Where the barrier stands in the plane of shifts. */
  x: number;
  y: number;
  obstacle: number;
}

/**
 * Outlines that move together by one shift while all others stay. It rules out whole rows of shifts at once, so that
 * only the few that remain need a look at the outlines themselves.
 */
export class ShiftedGroup {
  private readonly members = new Set<number>();
  private readonly bars: Bar[][] = [];
  private readonly rooms: { room: Barrier | null; x: number; y: number }[] = [];
  private readonly placed: Placed[];
  private readonly bin: Placed;
  private readonly gaps = new Gaps(EASE);
  private row = Number.NaN;

  constructor(private readonly request: ShiftRequest) {
    forgetWhenFull();
    this.bin = placedShape(request.bin);
    this.placed = request.placed.map((outline) => placedShape(outline));
  }

  /** From now on the outline with this number moves with the others. */
  add(index: number): void {
    const { minDx, maxDx, padding } = this.request;
    const { shape, x, y } = this.placed[index]!;
    const bars: Bar[] = [];
    for (const [obstacle, other] of this.placed.entries()) {
      if (obstacle === index) continue;
      const apart = other.x - x;
      if (apart - shape.width - padding > maxDx || apart + other.shape.width + padding < minDx) continue;
      const barrier = noFitOf(other.shape, shape, padding / CORNER_EXCESS);
      if (barrier) bars.push({ barrier, x: apart, y: other.y - y, obstacle });
    }
    this.bars.push(bars);
    this.rooms.push({ room: innerFitOf(this.bin.shape, shape, -EASE), x: this.bin.x - x, y: this.bin.y - y });
    this.members.add(index);
    this.row = Number.NaN;
  }

  /** False only when the group cannot be there: it would leave the bin or come too close to another outline. */
  mayFit(dx: number, dy: number): boolean {
    if (dy !== this.row) this.openRow(dy);
    return this.gaps.meets(dx, dx);
  }

  private openRow(dy: number): void {
    const { gaps, members, bars, rooms } = this;
    this.row = dy;
    gaps.open(this.request.minDx, this.request.maxDx);
    for (let m = 0; m < rooms.length && gaps.count > 0; m++) {
      const { room, x, y } = rooms[m]!;
      if (room) room.cover(gaps, dy, dy, x, y, true);
      else gaps.count = 0;
      for (const { barrier, x, y, obstacle } of bars[m]!) {
        if (gaps.count === 0) break;
        if (dy <= y + barrier.minY || dy >= y + barrier.maxY || members.has(obstacle)) continue;
        barrier.cover(gaps, dy, dy, x, y);
      }
    }
  }
}
