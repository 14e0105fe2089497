/** Threads take their room in pieces of so many numbers. */
const PIECE = 2 ** 14;
/** What is taken begins at multiples of this: a processor reads so many numbers at once. */
const LINE = 16;
/** The first whole number of all: how many numbers are taken. */
const TAKEN = 0;

/**
 * Tables of numbers in memory that threads share. Room in it is taken and never given back, so what one thread has
 * written stays for all. Whole numbers and others stand in the same memory, and each place holds one of either.
 */
export class TableMemory {
  readonly numbers: Float32Array;
  readonly ints: Int32Array;
  /** Where the tables are that all threads look for, as they agree on it; 0 for those that nobody has written yet. */
  readonly directory: Int32Array;
  private readonly start: number;
  /** What is left of the piece that this thread has taken. */
  private next = 0;
  private end = 0;

  constructor(memory: SharedArrayBuffer, tables: number) {
    this.numbers = new Float32Array(memory);
    this.ints = new Int32Array(memory);
    this.directory = new Int32Array(memory, LINE * Int32Array.BYTES_PER_ELEMENT, tables);
    this.start = LINE + wholeLines(tables);
  }

  /** Where there is room for so many numbers, all of them 0 as yet; or 0 when the memory is full. */
  take(length: number): number {
    const needed = wholeLines(length);
    if (this.next + needed > this.end) {
      const piece = Math.max(PIECE, needed);
      this.next = this.start + Atomics.add(this.ints, TAKEN, piece);
      this.end = this.next + piece;
    }
    if (this.end > this.numbers.length) return 0;
    this.next += needed;
    return this.next - needed;
  }
}

function wholeLines(length: number): number {
  return Math.ceil(length / LINE) * LINE;
}
