const MOST_KEYS = 500;
const STALE_MS = 60_000;

interface Entry {
  lastSent: number;
  pending: boolean;
}

/**
 * Spaces out notices about the same thing: the first goes out at once, all that follow within the interval
 * become one at its end.
 */
export class KeyThrottle {
  readonly #entries = new Map<string, Entry>();

  constructor(
    private readonly send: (key: string) => void,
    private readonly intervalMs = 1000,
  ) {}

  notify(key: string): void {
    if (!key) return;
    const entry = this.#entries.get(key) ?? { lastSent: Number.NEGATIVE_INFINITY, pending: false };
    this.#entries.set(key, entry);
    if (entry.pending) return;
    const wait = this.intervalMs - (performance.now() - entry.lastSent);
    if (wait <= 0) this.sendNow(key, entry);
    else {
      entry.pending = true;
      setTimeout(() => this.sendNow(key, entry), wait);
    }
    if (this.#entries.size > MOST_KEYS) this.forgetStale();
  }

  private sendNow(key: string, entry: Entry): void {
    entry.lastSent = performance.now();
    entry.pending = false;
    this.send(key);
  }

  private forgetStale(): void {
    const oldest = performance.now() - STALE_MS;
    for (const [key, { pending, lastSent }] of this.#entries) {
      if (!pending && lastSent < oldest) this.#entries.delete(key);
    }
  }
}
