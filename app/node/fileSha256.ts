import { createHash } from 'node:crypto';
import { createReadStream } from 'node:fs';

export interface FileContent {
  /** SHA-256 in hexadecimal digits. */
  hash: string;
  size: number;
}

/** The usual pieces take twice the time. */
const PIECE_BYTES = 2 ** 20;

/** Reads the file piece by piece, however large it is. */
export async function fileSha256(path: string): Promise<FileContent> {
  const hash = createHash('sha256');
  let size = 0;
  for await (const piece of createReadStream(path, { highWaterMark: PIECE_BYTES })) {
    hash.update(piece);
    size += piece.length;
  }
  return { hash: hash.digest('hex'), size };
}
