/**
 * Thousands of short arrays are cut from long ones: to allocate each on its own would take longer than to fill it.
 * Integers start out as zeros, other numbers as anything.
 */
const CHUNK = 2 ** 16;

let intChunk = new Int32Array(CHUNK);
let intsUsed = 0;

class FloatPool {
  private chunk = new Float64Array(CHUNK);
  private used = 0;

  take(length: number): Float64Array {
    if (this.used + length > this.chunk.length) {
      this.chunk = new Float64Array(Math.max(CHUNK, length));
      this.used = 0;
    }
    this.used += length;
    return this.chunk.subarray(this.used - length, this.used);
  }

  /** All that was taken is free again. */
  clear(): void {
    this.used = 0;
  }
}

const lasting = new FloatPool();
const brief = new FloatPool();
let pool = lasting;

export function floats(length: number): Float64Array {
  return pool.take(length);
}

/** For arrays that outlive the work around them. */
export function lastingFloats(length: number): Float64Array {
  return lasting.take(length);
}

/** For work that leaves none of its new arrays behind but lasting ones: the room of all others is used again. */
export function briefly<Result>(work: () => Result): Result {
  pool = brief;
  try {
    return work();
  } finally {
    pool = lasting;
    brief.clear();
  }
}

export function ints(length: number): Int32Array {
  if (intsUsed + length > intChunk.length) {
    intChunk = new Int32Array(Math.max(CHUNK, length));
    intsUsed = 0;
  }
  intsUsed += length;
  return intChunk.subarray(intsUsed - length, intsUsed);
}

export function floatsFrom(values: ArrayLike<number>): Float64Array {
  const result = floats(values.length);
  for (let i = 0; i < values.length; i++) result[i] = values[i]!;
  return result;
}

/** A longer copy, for arrays that turned out too short. */
export function grown<T extends Float64Array | Int32Array | Int8Array>(array: T, size: number): T {
  const result = new (array.constructor as new (size: number) => T)(size);
  result.set(array);
  return result;
}
