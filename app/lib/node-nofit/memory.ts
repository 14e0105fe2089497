/**
 * Thousands of short arrays are cut from long ones: to allocate each on its own would take longer than to fill it.
 * Integers start out as zeros, other numbers as anything.
 */
const CHUNK = 2 ** 16;

let floatChunk = new Float64Array(CHUNK);
let floatsUsed = 0;
let intChunk = new Int32Array(CHUNK);
let intsUsed = 0;

export function floats(length: number): Float64Array {
  if (floatsUsed + length > floatChunk.length) {
    floatChunk = new Float64Array(Math.max(CHUNK, length));
    floatsUsed = 0;
  }
  floatsUsed += length;
  return floatChunk.subarray(floatsUsed - length, floatsUsed);
}

/** For work that leaves none of its new arrays behind: their room is used again. */
export function briefly<Result>(work: () => Result): Result {
  const chunk = floatChunk;
  const used = floatsUsed;
  try {
    return work();
  } finally {
    if (floatChunk === chunk) floatsUsed = used;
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
