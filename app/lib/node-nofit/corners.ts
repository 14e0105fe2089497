import type { Barrier } from './barrier.ts';
import { grown } from './region.ts';

/** A barrier at its place. */
export interface Standing {
  barrier: Barrier;
  x: number;
  y: number;
}

/** A position on the edge of a barrier counts as free when it is no deeper inside than this. */
const DEPTH = 5e-7;

/**
 * The corners of a free region that only ever shrinks: what `room` holds and none of the barriers added since does.
 * A part that is to stand as far out as possible stands at one of them.
 */
export class Corners {
  count = 0;
  x = new Float64Array(256);
  y = new Float64Array(256);
  private readonly barriers: Standing[] = [];

  constructor(private readonly room: Barrier) {
    this.addCornersOf({ barrier: room, x: 0, y: 0 }, []);
  }

  takeAway(added: Standing): void {
    const { barrier, x, y } = added;
    let kept = 0;
    for (let c = 0; c < this.count; c++) {
      if (barrier.holds(this.x[c]! - x, this.y[c]! - y, DEPTH)) continue;
      this.x[kept] = this.x[c]!;
      this.y[kept++] = this.y[c]!;
    }
    this.count = kept;
    const near = this.barriers.filter((other) => meet(other, added));
    this.addCornersOf(added, near);
    const keep = (px: number, py: number) => this.addIfFree(px + x, py + y, near);
    barrier.visitCrossings(this.room, -x, -y, keep);
    for (const other of near) barrier.visitCrossings(other.barrier, other.x - x, other.y - y, keep);
    this.barriers.push(added);
  }

  private addCornersOf({ barrier, x, y }: Standing, near: Standing[]): void {
    const { corners } = barrier;
    for (let i = 0; i < corners.length; i += 2) this.addIfFree(corners[i]! + x, corners[i + 1]! + y, near);
  }

  private addIfFree(x: number, y: number, near: Standing[]): void {
    if (!this.room.reaches(x, y, DEPTH)) return;
    for (const { barrier, x: dx, y: dy } of near) if (barrier.holds(x - dx, y - dy, DEPTH)) return;
    if (this.count === this.x.length) {
      this.x = grown(this.x, this.count * 2);
      this.y = grown(this.y, this.count * 2);
    }
    this.x[this.count] = x;
    this.y[this.count++] = y;
  }
}

function meet(a: Standing, b: Standing): boolean {
  return (
    a.barrier.minX + a.x < b.barrier.maxX + b.x &&
    b.barrier.minX + b.x < a.barrier.maxX + a.x &&
    a.barrier.minY + a.y < b.barrier.maxY + b.y &&
    b.barrier.minY + b.y < a.barrier.maxY + a.y
  );
}
