import { createHash } from 'node:crypto';

const LEAST = 16 * 1024;
const MOST = 256 * 1024;
/** A block ends where these bits of the rolling sum are 0: once in 64 KB. */
const BORDER = 0xffff0000;

/** A random number for each value of a byte, the same for ever: other ones would move all borders. */
const NUMBERS = Uint32Array.from({ length: 256 }, (_, byte) =>
  createHash('sha256').update(String(byte)).digest().readUInt32LE(),
);

/**
 * Sizes and checksums of the blocks that a file consists of. The content itself says where one ends, so that blocks
 * stay the same wherever they lie in the next file.
 * @param {Uint8Array} content
 */
export function blocksOf(content) {
  const sizes = [];
  const checksums = [];
  for (let start = 0; start < content.length; ) {
    const end = endOfBlock(content, start);
    sizes.push(end - start);
    checksums.push(createHash('sha256').update(content.subarray(start, end)).digest('base64'));
    start = end;
  }
  return { sizes, checksums };
}

/** @param {Uint8Array} content @param {number} start */
function endOfBlock(content, start) {
  const last = Math.min(start + MOST, content.length);
  // Each step moves older bytes out of the sum: only the last 32 count.
  let sum = 0;
  for (let at = start + LEAST - 32; at < last; at++) {
    sum = ((sum << 1) + (NUMBERS[content[at] ?? 0] ?? 0)) >>> 0;
    if (at >= start + LEAST && (sum & BORDER) === 0) return at + 1;
  }
  return last;
}
