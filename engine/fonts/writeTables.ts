/*
 * Lays out a font file as a directory followed by its tables, each padded to four bytes, and
 * enters the checksum of the whole file last. It needs a `head` table whose bytes 8 to 11 are
 * still zero, since that sum is taken before it is written there.
 */
import { padded } from './writeOutline.ts';

/** Puts a TrueType file together from its tables, which are given in the order of their names; empty ones are left out. */
export function writeTables(tables: Record<string, Buffer>): Buffer {
  const present = Object.entries(tables).filter(([, data]) => data.length > 0);
  const directory = Buffer.alloc(12 + 16 * present.length);
  // The largest power of two within the count, for the directory's search fields: six tables give
  // 4, and so 64, 2 and 32.
  const power = 2 ** Math.floor(Math.log2(present.length));
  directory.writeUInt32BE(0x10000, 0);
  [present.length, 16 * power, Math.log2(power), 16 * (present.length - power)].forEach(
    (value, at) => void directory.writeUInt16BE(value, 4 + 2 * at),
  );
  const parts: Buffer[] = [directory];
  let end = directory.length;
  let head = 0;
  for (const [at, [name, data]] of present.entries()) {
    const entry = 12 + 16 * at;
    const part = padded(data);
    if (name === 'head') head = end;
    directory.write(name, entry, 'latin1');
    directory.writeUInt32BE(checksum(part), entry + 4);
    directory.writeUInt32BE(end, entry + 8);
    // The length without padding, although the checksum and the next offset include it.
    directory.writeUInt32BE(data.length, entry + 12);
    parts.push(part);
    end += part.length;
  }
  const file = Buffer.concat(parts);
  file.writeUInt32BE((0xb1b0afba - checksum(file)) >>> 0, head + 8);
  return file;
}

/**
 * Adds up words of 32 bits, dropping the overflow. The length must be a multiple of four, or the
 * last read throws.
 */
function checksum(data: Buffer): number {
  let sum = 0;
  for (let at = 0; at < data.length; at += 4) sum = (sum + data.readUInt32BE(at)) >>> 0;
  return sum;
}
