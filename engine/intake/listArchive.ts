import { statSync } from 'node:fs';
import type { Entry } from 'yauzl';
import { messageOf } from '../../app/shared/errors.ts';
import type {
  ArchiveEntry,
  ArchiveFault,
  ArchiveListing,
  ArchiveSkipReason,
} from '../../app/shared/intake/receivingCommands.ts';
import { decodeNames } from './archiveNames.ts';
import { faultBehind, readEntries, reasonOf, withArchive } from './readArchive.ts';

const MOST_ENTRIES = 2000;

const GIBIBYTE = 1024 ** 3;

/**
 * A white picture packs nearly as tightly as a bomb, so a ratio is abnormal only where the size is as well: a TIFF
 * ends at 4 GiB, and a whole order of white ones is hard to imagine at 32.
 */
const ABNORMAL = { ratio: 200, ofEntry: 4 * GIBIBYTE, ofArchive: 32 * GIBIBYTE };

/** What Deflate can reach. More comes of entries that share their data. */
const TIGHTEST_RATIO = 1032;

export async function listArchive(path: string): Promise<ArchiveListing> {
  let entries: Entry[];
  try {
    entries = await withArchive(path, (archive) => readEntries(archive, MOST_ENTRIES + 1));
  } catch (error) {
    const code = faultBehind(error);
    if (code === 'archive_failed') throw new Error(reasonOf(error));
    return refuse(isTooLargeForMacOS(error, path) ? 'archive_unsupported' : code);
  }
  if (entries.length > MOST_ENTRIES) return refuse('archive_too_many');

  const skipped: ArchiveListing['skipped'] = {};
  const kept: Entry[] = [];
  const names = decodeNames(entries);
  const listed = entries.map((entry, index): ArchiveEntry => {
    const segments = segmentsOf(names[index]!);
    const reason = reasonToSkip(entry, names[index]!, segments);
    if (reason) skipped[reason] = (skipped[reason] ?? 0) + 1;
    else kept.push(entry);
    const name = segments.join('/');
    return { index, name, skip: Boolean(reason), nested: !reason && IS_ARCHIVE.test(name) };
  });
  const code = judge(kept, statSync(path).size);
  return { ...(code && { code }), total_size: unpackedSize(kept), skipped, entries: listed };
}

/** The packer of macOS leaves out the upper half of positions above 4 GiB; its own unpacker still finds its way. */
const isTooLargeForMacOS = (error: unknown, path: string) =>
  /central directory file header signature/.test(messageOf(error)) && statSync(path).size > 4 * GIBIBYTE;

const refuse = (code: ArchiveFault): ArchiveListing => ({ code, total_size: 0, skipped: {}, entries: [] });

function judge(kept: readonly Entry[], archiveSize: number): ArchiveFault | undefined {
  if (!kept.length) return 'archive_empty';
  if (kept.some((entry) => entry.isEncrypted())) return 'archive_encrypted';
  if (isBomb(kept, archiveSize)) return 'archive_suspicious';
  if (!kept.every((entry) => entry.canDecodeFileData())) return 'archive_unsupported';
  return undefined;
}

function isBomb(kept: readonly Entry[], archiveSize: number): boolean {
  const isAbnormal = (size: number, packed: number, most: number) => size > most && size > ABNORMAL.ratio * packed;
  const total = unpackedSize(kept);
  return (
    total > TIGHTEST_RATIO * archiveSize ||
    isAbnormal(total, archiveSize, ABNORMAL.ofArchive) ||
    kept.some(({ uncompressedSize, compressedSize }) => isAbnormal(uncompressedSize, compressedSize, ABNORMAL.ofEntry))
  );
}

const unpackedSize = (entries: readonly Entry[]) => entries.reduce((sum, entry) => sum + entry.uncompressedSize, 0);

/** The folders and the name of an entry, without what leads elsewhere. Old packers write backslashes. */
const segmentsOf = (path: string) => path.split(/[/\\]/).filter((segment) => !/^\s*\.{0,2}\s*$/.test(segment));

function reasonToSkip(entry: Entry, path: string, segments: readonly string[]): ArchiveSkipReason | undefined {
  const name = segments.at(-1);
  if (segments.includes('__MACOSX')) return 'macosx';
  if (name === undefined) return 'empty_name';
  if (/[/\\]$/.test(path) || isUnixType(entry, 0o040000)) return 'directory';
  if (isUnixType(entry, 0o120000)) return 'symlink';
  if (name.startsWith('._')) return 'appledouble';
  return SYSTEM_FILES.test(name) ? 'system' : undefined;
}

/** Packers of macOS and Linux keep a file's mode in the upper half of its attributes. */
const isUnixType = ({ externalFileAttributes }: Entry, type: number) =>
  ((externalFileAttributes >>> 16) & 0o170000) === type;

const SYSTEM_FILES = /^(\.DS_Store|\.localized|Icon\r|Thumbs\.db|desktop\.ini)$/i;

const IS_ARCHIVE = /\.(zipx?|7z|rar|alz|egg|tar|tgz|gz|bz2|xz|lzh|cab)$/i;
