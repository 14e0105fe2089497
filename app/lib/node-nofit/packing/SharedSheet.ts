import type { PackedCopy } from './records.ts';

const LOCK = 0;
const ENDED = 1;
const COUNT = 2;
const HEADER_BYTES = 16;
const NUMBERS_A_COPY = 4;

/** The fullest sheet so far, in memory that threads share when they search side by side. */
export class SharedSheet {
  readonly memory: SharedArrayBuffer;
  private readonly state: Int32Array;
  /** The covered area, then the copies. */
  private readonly numbers: Float64Array;

  /** For so many copies at most, or the sheet that another thread made. */
  constructor(copiesOrMemory: number | SharedArrayBuffer) {
    this.memory =
      typeof copiesOrMemory === 'number'
        ? new SharedArrayBuffer(HEADER_BYTES + (1 + copiesOrMemory * NUMBERS_A_COPY) * Float64Array.BYTES_PER_ELEMENT)
        : copiesOrMemory;
    this.state = new Int32Array(this.memory, 0, HEADER_BYTES / Int32Array.BYTES_PER_ELEMENT);
    this.numbers = new Float64Array(this.memory, HEADER_BYTES);
  }

  /** All searches end when one of them sees that nothing more can fit, or when time is up. */
  end(): void {
    Atomics.store(this.state, ENDED, 1);
  }

  get hasEnded(): boolean {
    return Atomics.load(this.state, ENDED) === 1;
  }

  get area(): number {
    return this.numbers[0]!;
  }

  /** Keeps the sheet if it is fuller than the one before; answers whether it was. */
  offer(area: number, copies: readonly PackedCopy[]): boolean {
    return this.alone(() => {
      if (area <= this.area) return false;
      this.numbers[0] = area;
      this.state[COUNT] = copies.length;
      copies.forEach(({ part, turn, x, y }, index) => {
        this.numbers.set([part, turn, x, y], 1 + index * NUMBERS_A_COPY);
      });
      return true;
    });
  }

  read(): PackedCopy[] {
    return this.alone(() =>
      Array.from({ length: this.state[COUNT]! }, (_, index) => {
        const at = 1 + index * NUMBERS_A_COPY;
        const [part = 0, turn = 0, x = 0, y = 0] = this.numbers.subarray(at, at + NUMBERS_A_COPY);
        return { part, turn, x, y };
      }),
    );
  }

  private alone<Result>(work: () => Result): Result {
    while (Atomics.compareExchange(this.state, LOCK, 0, 1) !== 0);
    try {
      return work();
    } finally {
      Atomics.store(this.state, LOCK, 0);
    }
  }
}
