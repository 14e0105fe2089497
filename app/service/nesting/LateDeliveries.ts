import type { Trouble } from '../../shared/troubles.ts';

/** A large sheet takes a while to copy; nobody has to hear of that. */
const LATE_MS = 10_000;

/** Says that sheets wait for their output folder, for as long as they do. */
export class LateDeliveries {
  readonly #tell: (trouble: Trouble | null) => void;
  #count = 0;

  constructor(tell: (trouble: Trouble | null) => void) {
    this.#tell = tell;
  }

  async watch<T>(folder: string, step: Promise<T>): Promise<T> {
    let isLate = false;
    const timer = setTimeout(() => {
      isLate = true;
      this.#count += 1;
      this.#tell({ kind: 'outputSilent', folder });
    }, LATE_MS);
    try {
      return await step;
    } finally {
      clearTimeout(timer);
      if (isLate) this.#count -= 1;
      if (isLate && this.#count === 0) this.#tell(null);
    }
  }
}
