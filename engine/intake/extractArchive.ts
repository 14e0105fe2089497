/*
 * Unpacks chosen entries of an archive into new files, one after another, and answers the bytes
 * written. Each entry is found by its index, streamed block by block and held against the size and
 * checksum that the archive states. It is all or nothing: after an error or the time limit, the
 * files begun so far are removed and a CommandError tells why.
 */
import { rmSync } from 'node:fs';
import { type FileHandle, open } from 'node:fs/promises';
import { pipeline, type Readable } from 'node:stream';
import { crc32, createInflateRaw } from 'node:zlib';
import type { Entry, ZipFile } from 'yauzl';
import type { EnginePayload } from '../../app/shared/engineCommands.ts';
import type { ArchiveExtraction } from '../../app/shared/intake/receivingCommands.ts';
import { CommandError } from '../CommandError.ts';
import type { Send } from '../messages.ts';
import { BLOCK, faultBehind, readEntries, reasonOf, withArchive } from './readArchive.ts';

type Extraction = Extract<EnginePayload<'intake_unzip'>, { mode: 'extract' }>;

export async function extractArchive({ input, items, deadline_s }: Extraction, send: Send): Promise<ArchiveExtraction> {
  const began = performance.now();
  const deadline = AbortSignal.timeout(deadline_s * 1000);
  const begun: string[] = [];
  let bytes = 0;
  try {
    await withArchive(input, async (archive) => {
      // Reads no further than needed: for the indexes 2 and 7, eight entries.
      const entries = await readEntries(archive, 1 + Math.max(...items.map(({ index }) => index)));
      for (const [done, { index, out }] of items.entries()) {
        send({ progress: true, phase: 'extract', done, total: items.length });
        const entry = entries[index];
        if (!entry) throw new Error('The archive has fewer entries than listed');
        // Fails if the file exists. Such a file is not yet in the list of those begun, so the
        // cleanup leaves it alone.
        const file = await open(out, 'wx');
        begun.push(out);
        try {
          await unpack(archive, entry, file, deadline);
        } finally {
          await file.close();
        }
        bytes += entry.uncompressedSize;
      }
    });
  } catch (error) {
    for (const path of begun) rmSync(path, { force: true });
    // Once the time has run out, that counts as the cause, whatever was thrown.
    const code = deadline.aborted ? 'archive_failed' : faultBehind(error);
    const reason = deadline.aborted ? 'The time limit has passed' : reasonOf(error);
    throw new CommandError(reason, { code, reason });
  }
  return { status: 'extracted', bytes, elapsed_ms: Math.round(performance.now() - began) };
}

/** The library checks neither the checksum nor, as it is opened here, the size. */
async function unpack(archive: ZipFile, entry: Entry, file: FileHandle, deadline: AbortSignal): Promise<void> {
  let size = 0;
  let checksum = 0;
  for await (const block of await contentOf(archive, entry)) {
    deadline.throwIfAborted();
    size += block.length;
    // Stops before the surplus is written. With 100 bytes stated and blocks of 64, the second
    // makes 128, and the check below the loop throws.
    if (size > entry.uncompressedSize) break;
    checksum = crc32(block, checksum);
    await file.writeFile(block);
  }
  if (size !== entry.uncompressedSize) throw new Error('A file has another size than the archive states');
  if (checksum !== entry.crc32) throw new Error('A checksum is wrong');
  await file.sync();
}

async function contentOf(archive: ZipFile, entry: Entry): Promise<Readable> {
  if (entry.isEncrypted()) throw new Error('A file is encrypted');
  if (!entry.canDecodeFileData()) throw new Error(`Unknown compression method ${entry.compressionMethod}`);
  // Still packed, as the inflating is done here. The pipeline passes an error of this stream on to
  // the reader, so its callback has nothing to do.
  const packed = await archive.openReadStreamPromise(entry, { decodeFileData: false });
  // In larger blocks than the library's, which takes twice the time.
  return entry.isCompressed() ? pipeline(packed, createInflateRaw({ chunkSize: BLOCK }), () => undefined) : packed;
}
