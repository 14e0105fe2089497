/*
 * Keeps the free stretches as sorted, separate pairs in two parallel arrays, of which only the
 * first `count` entries hold. `open` starts over with one stretch, `close` cuts pieces out of it,
 * and `meets` asks what is left.
 */
import { grown } from './memory.ts';

/** What is still free of a stretch of x, from left to right. */
export class Gaps {
  count = 0;
  from = new Float64Array(64);
  to = new Float64Array(64);

  /** `ease` is left open at both ends of whatever is closed. */
  constructor(private readonly ease = 0) {}

  open(from: number, to: number): this {
    // A single point counts as a gap; a reversed stretch leaves none.
    this.count = from <= to ? 1 : 0;
    this.from[0] = from;
    this.to[0] = to;
    return this;
  }

  close(start: number, end: number): void {
    const from = start + this.ease;
    const to = end - this.ease;
    // Nothing is closed if the stretch is no longer than twice the ease.
    if (from >= to) return;
    let g = 0;
    while (g < this.count && this.to[g]! <= from) g++;
    if (g === this.count || this.from[g]! >= to) return;
    if (this.from[g]! < from) {
      const right = this.to[g]!;
      this.to[g++] = from;
      // Closing 3 to 5 in a gap from 0 to 10 leaves 0 to 3 and 5 to 10.
      if (to < right) {
        this.insert(g, to, right);
        return;
      }
    }
    let next = g;
    while (next < this.count && this.to[next]! <= to) next++;
    if (next < this.count && this.from[next]! < to) this.from[next] = to;
    if (next === g) return;
    this.from.copyWithin(g, next, this.count);
    this.to.copyWithin(g, next, this.count);
    this.count -= next - g;
  }

  meets(from: number, to: number): boolean {
    for (let g = 0; g < this.count; g++) if (this.from[g]! <= to && this.to[g]! >= from) return true;
    return false;
  }

  private insert(at: number, from: number, to: number): void {
    // Without room for one more, the shift would drop the last gap.
    if (this.count === this.from.length) {
      this.from = grown(this.from, this.count * 2);
      this.to = grown(this.to, this.count * 2);
    }
    this.from.copyWithin(at + 1, at, this.count);
    this.to.copyWithin(at + 1, at, this.count);
    this.from[at] = from;
    this.to[at] = to;
    this.count++;
  }
}
