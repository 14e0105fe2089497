/** Why the parts that came in are prepared now. */
export type BurstEnd = 'inbox-empty' | 'stall-fallback';

/** So many summaries without progress, while files wait, are a stall. */
const STALL_SUMMARY_THRESHOLD = 5;

/**
 * Tells when a burst of incoming files has been taken in: preparing parts one by one would be slow, and a file that
 * never becomes complete must not keep the others waiting.
 */
export class Burst {
  #takingIn = false;
  #lastTotal = 0;
  #summariesWithoutProgress = 0;
  #stalled = false;

  onJob(): void {
    this.#takingIn = true;
  }

  /** `inboxFiles` wait in the user's folder, `total` have become jobs since the watcher's start. */
  onSummary(inboxFiles: number, total: number): BurstEnd | null {
    if (inboxFiles === 0) {
      const ended = this.#takingIn;
      this.#takingIn = false;
      this.#summariesWithoutProgress = 0;
      this.#stalled = false;
      return ended ? 'inbox-empty' : null;
    }

    const stalledNow = this.#takingIn && this.#stalls(total);
    this.#takingIn = true;
    return stalledNow ? 'stall-fallback' : null;
  }

  /** True once in each stall. */
  #stalls(total: number): boolean {
    if (total !== this.#lastTotal) {
      this.#lastTotal = total;
      this.#summariesWithoutProgress = 0;
      this.#stalled = false;
      return false;
    }
    this.#summariesWithoutProgress += 1;
    if (this.#stalled || this.#summariesWithoutProgress < STALL_SUMMARY_THRESHOLD) return false;
    this.#stalled = true;
    return true;
  }
}
