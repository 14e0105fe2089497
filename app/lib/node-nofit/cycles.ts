import { grown } from './memory.ts';
import type { Ring } from './ring.ts';

/**
 * Closed directed cycles that may cross themselves and each other in any way. Edge e runs from
 * (x[e], y[e]) to the start of edge next[e].
 */
export class Cycles {
  x = new Float64Array(1024);
  y = new Float64Array(1024);
  next = new Int32Array(1024);
  count = 0;

  clear(): this {
    this.count = 0;
    return this;
  }

  reserve(edges: number): void {
    if (edges <= this.x.length) return;
    const size = Math.max(edges, this.x.length * 2);
    this.x = grown(this.x, size);
    this.y = grown(this.y, size);
    this.next = grown(this.next, size);
  }

  add(ring: Ring, backwards = false): this {
    const first = this.count;
    const n = ring.length >> 1;
    this.reserve(first + n);
    for (let i = 0; i < n; i++) {
      const from = backwards ? n - 1 - i : i;
      this.x[first + i] = ring[from * 2]!;
      this.y[first + i] = ring[from * 2 + 1]!;
      this.next[first + i] = first + i + 1;
    }
    this.next[first + n - 1] = first;
    this.count = first + n;
    return this;
  }

  /**
   * Takes out corners without a turn, above all those where an edge runs straight back over the one before: the tip of
   * such a needle on another edge would be two crossings in one place.
   */
  straighten(): void {
    const { x, y, next, count } = this;
    for (let changed = true; changed; ) {
      changed = false;
      for (let e = 0; e < count; e++) {
        while (next[e]! >= 0) {
          const middle = next[e]!;
          const end = next[middle]!;
          if (
            end !== e &&
            !isIdle(x[middle]! - x[e]!, y[middle]! - y[e]!, x[end]! - x[middle]!, y[end]! - y[middle]!)
          ) {
            break;
          }
          next[e] = end === e ? GONE : end;
          next[middle] = GONE;
          changed = true;
        }
      }
    }
    this.closeRanks();
  }

  private closeRanks(): void {
    const { x, y, next, count } = this;
    if (place.length < count) place = new Int32Array(count * 2);
    let alive = 0;
    for (let e = 0; e < count; e++) if (next[e] !== GONE) place[e] = alive++;
    if (alive === count) return;
    for (let e = 0; e < count; e++) {
      if (next[e] === GONE) continue;
      const to = place[e]!;
      x[to] = x[e]!;
      y[to] = y[e]!;
      next[to] = place[next[e]!]!;
    }
    this.count = alive;
  }
}

const GONE = -1;
let place = new Int32Array(1024);

function isIdle(ux: number, uy: number, vx: number, vy: number): boolean {
  const cross = ux * vy - uy * vx;
  return cross * cross <= 1e-14 * Math.max(ux * ux + uy * uy, vx * vx + vy * vy);
}
