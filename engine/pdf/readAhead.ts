import { readSync } from 'node:fs';

const BLOCK = 128 * 1024;

/**
 * Reads a file for the library, which asks for 8 KB at a time and for every second half again. Whoever reads on from
 * where he was before gets it from a larger block; a jump, as to the next small object, takes no more than is asked for.
 */
export function readAhead(file: number) {
  const block = Buffer.allocUnsafe(BLOCK);
  let [start, end] = [0, 0];
  return (memory: Uint8Array, offset: number, length: number, position: number): number => {
    if (length > BLOCK) return readSync(file, memory, offset, length, position);
    if (position < start || position + length > end) {
      const readsOn = position >= start && position <= end && end > start;
      start = position;
      end = position + readSync(file, block, 0, readsOn ? BLOCK : length, position);
    }
    return block.copy(memory, offset, position - start, Math.min(end, position + length) - start);
  };
}
