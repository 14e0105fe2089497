/** Threads take their room in pieces of so many numbers. */
const PIECE = 2 ** 13;
/** What is taken begins at multiples of this: a processor reads so many numbers at once. */
const LINE = 8;
/** The first whole number of all: how many numbers are taken. */
const TAKEN = 0;

/**
 * Tables of numbers in memory that threads share. Room in it is taken and never given back, so what one thread has
 * written stays for all. Whole numbers stand in the same memory: number n has the room of the whole numbers 2n and 2n + 1.
 */
export class TableMemory {
  readonly numbers: Float64Array;
  readonly ints: Int32Array;
  /** Where the tables are that all threads look for, as they agree on it; 0 for those that nobody has written yet. */
  readonly directory: Int32Array;
  private readonly start: number;
  /** What is left of the piece that this thread has taken. */
  private next = 0;
  private end = 0;

  constructor(memory: SharedArrayBuffer, tables: number) {
    this.numbers = new Float64Array(memory);
    this.ints = new Int32Array(memory);
    this.directory = new Int32Array(memory, LINE * Float64Array.BYTES_PER_ELEMENT, tables);
    this.start = LINE + wholeLines(tables / 2);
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
