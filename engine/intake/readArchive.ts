import { closeSync, fstatSync, openSync, readSync } from 'node:fs';
import { Readable } from 'node:stream';
import { type Entry, fromRandomAccessReaderPromise, RandomAccessReader, type ZipFile } from 'yauzl';
import type { ArchiveFault } from '../../app/shared/intake/receivingCommands.ts';

/** In bytes. */
export const BLOCK = 256 * 1024;

/** Opens an archive for the time of `use`. */
export async function withArchive<Result>(path: string, use: (archive: ZipFile) => Promise<Result>): Promise<Result> {
  const file = openSync(path, 'r');
  try {
    const { size } = fstatSync(file);
    const archive = await fromRandomAccessReaderPromise(new ArchiveReader(file, size), size, {
      autoClose: false,
      // The library knows no Korean names.
      decodeStrings: false,
      // Who unpacks checks what really comes out.
      validateEntrySizes: false,
    });
    return await use(archive);
  } finally {
    closeSync(file);
  }
}

/** The library's own reader ends the program when a damaged archive points further than any file can reach. */
class ArchiveReader extends RandomAccessReader {
  constructor(
    readonly file: number,
    readonly size: number,
  ) {
    super();
  }

  override read(
    buffer: Buffer,
    offset: number,
    length: number,
    position: number,
    callback: (error: Error | null, bytesRead?: number) => void,
  ): void {
    let bytesRead = 0;
    try {
      if (position < this.size) bytesRead = readSync(this.file, buffer, offset, length, position);
    } catch (error) {
      callback(error as Error);
      return;
    }
    callback(null, bytesRead);
  }

  override _readStreamForRange(start: number, end: number): Readable {
    return Readable.from(this.#blocks(start, end), { objectMode: false });
  }

  *#blocks(start: number, end: number) {
    for (let position = start; position < end; position += BLOCK) {
      const block = Buffer.allocUnsafe(Math.min(BLOCK, end - position));
      yield block.subarray(0, readSync(this.file, block, 0, block.length, position));
    }
  }
}

/** The first entries as the archive lists them, at most `most`. */
export async function readEntries(archive: ZipFile, most: number): Promise<Entry[]> {
  const entries: Entry[] = [];
  if (most <= 0) return entries;
  for await (const entry of archive.eachEntry()) {
    if (entries.push(entry) === most) break;
  }
  return entries;
}

/** An error of the disk or of this program says nothing about the archive. */
export function faultBehind(error: unknown): ArchiveFault {
  if (!(error instanceof Error) || error.name !== 'Error') return 'archive_failed';
  const { syscall, code } = error as NodeJS.ErrnoException;
  if (syscall) return code === 'ENOSPC' || code === 'EDQUOT' ? 'archive_no_space' : 'archive_failed';
  if (/encrypt/.test(error.message)) return 'archive_encrypted';
  if (/multi-disk|compression method/.test(error.message)) return 'archive_unsupported';
  return 'archive_damaged';
}

/** In words that name no file. */
export function reasonOf(error: unknown): string {
  const { code, message } = error as NodeJS.ErrnoException;
  return code ?? message;
}
