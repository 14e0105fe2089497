import { mkdir, readdir, rm, stat } from 'node:fs/promises';
import { join, resolve } from 'node:path';
import { type FileContent, fileSha256 } from '../../../node/fileSha256.ts';
import { type FolderEntry, readFolder, replaceFile } from '../../../node/files.ts';
import { readRecord } from '../../../node/recordFile.ts';
import { messageOf } from '../../../shared/errors.ts';
import { isIntakePdfName, isQkOutputName } from '../../../shared/intake/madeNames.ts';
import { SerialQueue } from '../../../shared/serial.ts';
import type { ServiceConsole } from '../../base/Service.ts';
import type { PriorFolder } from '../folders/CustomerFolders.ts';
import { subdirsAside } from '../originals/customerSubdir.ts';
import { folderKey } from '../records/keys.ts';

const MOST_ITEMS = 500;
/** A customer sends the same again within days. */
const KEEP_MS = 60 * 86_400_000;

interface ReceivedItem extends FileContent {
  name: string;
  /** When it was received, as ISO time. */
  at: string;
  /** UTC, 'YYYY-MM-DD HH:MM:SS'. */
  submittedAt: string | null;
}

/** A file with the same content that was there before. */
export interface EarlierFile extends Pick<ReceivedItem, 'name' | 'at' | 'submittedAt'> {
  /** Known from the list, or found among the files themselves. */
  source: 'index' | 'scan';
  /** Where it lies, when it is another folder. */
  where?: PriorFolder['where'];
}

/**
 * Which files each customer's folder has received, by their content, so that one that comes twice is known again also when
 * the first has been moved or deleted. Names of files never go into the log.
 */
export class IntakeSameFileIndex {
  readonly #writes = new SerialQueue();

  constructor(
    private readonly dir: string,
    private readonly logger: ServiceConsole,
  ) {}

  /** In the folder itself, then in the given ones in their order. */
  async findEarlier(
    folder: string,
    { filePath, name, ...content }: FileContent & { filePath: string; name: string },
    prior: readonly PriorFolder[] = [],
  ): Promise<EarlierFile | null> {
    const received = await stat(filePath).catch(() => null);
    const file = { ...content, filePath, mtimeMs: received?.mtimeMs ?? Number.POSITIVE_INFINITY };
    const here = await this.#search(folder, file, name);
    if (here) return here;
    for (const { folder, where } of prior) {
      const there = await this.#search(folder, file);
      if (there) return { ...there, where };
    }
    return null;
  }

  /** It never fails. */
  remember(folder: string, file: Omit<ReceivedItem, 'at'>): Promise<void> {
    return this.#writes.run(async () => {
      try {
        const items = (await this.#load(folder)).filter(({ name }) => name !== file.name);
        items.unshift({ ...file, at: new Date().toISOString() });
        await mkdir(this.dir, { recursive: true });
        await replaceFile(this.#path(folder), JSON.stringify({ version: 1, items: items.slice(0, MOST_ITEMS) }));
      } catch (error) {
        this.logger.warn('[IntakeSameFile] 기록 저장 실패:', (error as NodeJS.ErrnoException).code ?? messageOf(error));
      }
    });
  }

  /** Forgets folders to which nothing has come for long. */
  async prune(): Promise<void> {
    for (const name of await readdir(this.dir).catch(() => [])) {
      if (!/^[\da-f]{24}\.json$/.test(name)) continue;
      const path = join(this.dir, name);
      const mtimeMs = await stat(path).then(
        (status) => status.mtimeMs,
        () => Number.POSITIVE_INFINITY,
      );
      if (Date.now() - mtimeMs > KEEP_MS) await rm(path, { force: true }).catch(() => undefined); // Next time, then.
    }
  }

  async #search(folder: string, file: FileToFind, ownName?: string): Promise<EarlierFile | null> {
    const items = await this.#load(folder).catch(() => []); // The files themselves are still there.
    const item = items.find(({ hash, size, name }) => hash === file.hash && size === file.size && name !== ownName);
    if (item) return { name: item.name, at: item.at, submittedAt: item.submittedAt, source: 'index' };
    return scan(folder, file, new Set(items.map(({ name }) => name)));
  }

  async #load(folder: string): Promise<ReceivedItem[]> {
    return (await readRecord(this.#path(folder), isList))?.items ?? [];
  }

  #path(folder: string): string {
    return join(this.dir, `${folderKey(folder)}.json`);
  }
}

interface FileToFind extends FileContent {
  filePath: string;
  mtimeMs: number;
}

/** For files that came before there was a list. Only those are read that have the same size and are older. */
async function scan(folder: string, file: FileToFind, listed: ReadonlySet<string>): Promise<EarlierFile | null> {
  const entries = await entriesOf(folder);
  const aside = subdirsAside(entries);
  const candidates = entries.filter(({ name }) => !listed.has(name)).map((entry) => ({ entry, folder }));
  for (const { name } of aside) {
    const subfolder = join(folder, name);
    candidates.push(...(await entriesOf(subfolder)).map((entry) => ({ entry, folder: subfolder })));
  }
  for (const { entry, folder } of candidates) {
    if (!entry.isFile() || !isIntakePdfName(entry.name) || isQkOutputName(entry.name)) continue;
    const path = join(folder, entry.name);
    if (path.toLowerCase() === resolve(file.filePath).toLowerCase()) continue;
    const at = await sameContentSince(path, file);
    if (at) return { name: entry.name, at, submittedAt: null, source: 'scan' };
  }
  return null;
}

/** When the other file came, if it is the same and came first; null also for one that can't be read. */
async function sameContentSince(path: string, { hash, size, mtimeMs }: FileToFind): Promise<string | null> {
  try {
    const other = await stat(path);
    if (other.size !== size || other.mtimeMs >= mtimeMs) return null;
    return (await fileSha256(path)).hash === hash ? other.mtime.toISOString() : null;
  } catch {
    return null;
  }
}

function entriesOf(folder: string): Promise<FolderEntry[]> {
  return readFolder(folder).catch(() => []);
}

function isList(value: unknown): value is { items: ReceivedItem[] } {
  return Array.isArray((value as { items?: unknown } | null)?.items);
}
