import { closeSync, fstatSync, openSync, readSync } from 'node:fs';

const ENDS: Record<string, string> = { '.pdf': '%%EOF', '.png': 'IEND', '.jpg': '\xff\xd9', '.jpeg': '\xff\xd9' };

/**
 * Whether a file ends the way its kind does. One that is still being copied does not, even when its whole size
 * has been reserved. Programs may leave up to `most` bytes behind it. Nothing for kinds without a mark at their end;
 * an exception when the file cannot be opened.
 */
export function hasItsEnd(path: string, extension: string, most = 2048): boolean | undefined {
  const file = openSync(path, 'r');
  try {
    const end = ENDS[extension];
    if (!end) return undefined;
    const tail = Buffer.alloc(most);
    const length = readSync(file, tail, 0, most, Math.max(0, fstatSync(file).size - most));
    return tail.subarray(0, length).includes(end, 0, 'latin1');
  } finally {
    closeSync(file);
  }
}
