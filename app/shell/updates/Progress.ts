export interface DownloadProgress {
  readonly percent: number;
  readonly bytesPerSecond: number;
  readonly transferred: number;
  readonly total: number;
}

const INTERVAL_MS = 500;

/** Counts the bytes of a download and tells about them twice a second at most, and at the end. */
export class Progress {
  readonly #started = performance.now();
  #lastReport = this.#started;
  #received = 0;

  /** `present` bytes were there before this download began. */
  constructor(
    private readonly total: number,
    private readonly present: number,
    private readonly report: (progress: DownloadProgress) => void,
  ) {}

  add(bytes: number): void {
    this.#received += bytes;
    const transferred = this.present + this.#received;
    if (transferred > this.total) throw new Error(`More than the announced ${this.total} bytes arrive`);
    const now = performance.now();
    if (transferred < this.total && now - this.#lastReport < INTERVAL_MS) return;
    this.#lastReport = now;
    const seconds = Math.max(now - this.#started, 1) / 1000;
    this.report({
      percent: (transferred / this.total) * 100,
      bytesPerSecond: Math.round(this.#received / seconds),
      transferred,
      total: this.total,
    });
  }
}
