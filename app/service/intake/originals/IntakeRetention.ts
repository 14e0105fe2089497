/*
 * Moves original files into a holding folder inside the save folder, one subfolder per day with
 * its own manifest, and deletes them once their time is over. A stash notes the root in a central
 * file, then the entry in the day's manifest, then moves the file. Discard and cleanup go the
 * other way: from the list of roots to the days, their manifests and the files, taking an entry
 * off only after its file is deleted. Stash, discard and cleanup share one queue, because each
 * reads a manifest, changes it and writes it back.
 */
import { copyFile, lstat, mkdir, realpath, rename, rm, stat, statfs } from 'node:fs/promises';
import { basename, dirname, join, relative, sep } from 'node:path';
import { renameWhenFree, replaceFile } from '../../../node/files.ts';
import { comparable, isInsideDir } from '../../../node/paths.ts';
import { readRecord } from '../../../node/recordFile.ts';
import { runtime } from '../../../node/runtime.ts';
import { messageOf } from '../../../shared/errors.ts';
import { localParts } from '../../../shared/intake/localTime.ts';
import { SerialQueue } from '../../../shared/serial.ts';
import type { ServiceConsole } from '../../base/Service.ts';
import { uniqueFileName } from '../folders/freeNames.ts';
import { failureCode, unlessBusy } from './putAside.ts';
import { removeEmptyFolders } from './removeEmptyFolders.ts';
import { daysOf, type RetentionManifestEntry, readManifest, writeManifest } from './retentionManifest.ts';
import type { StashResult, TemporaryHolding } from './TemporaryHolding.ts';

const RETENTION_DIR = '_원본보관';
/** How long a file waits for its deletion when nobody comes for it. */
const HOLD_DAYS = 7;
/** What Windows takes, less what is added to names later. */
const MAX_PATH_CHARS = 240;
/**
 * The smaller of the two limits counts: a drive of 100 GiB has to keep 5 GiB free, one of 1000 GiB
 * has to keep 20 GiB instead of 50.
 */
const DISK_FLOOR_MAX_BYTES = 20 * 1024 ** 3;
const DISK_FLOOR_RATIO = 0.05;

/** The one of this installation. */
export function openRetention({ logger }: { logger: ServiceConsole }): IntakeRetention {
  return new IntakeRetention(join(runtime().userDataDir, 'intake-retention', 'roots.json'), logger);
}

type Deleted = { ok: true; size: number } | { ok: false; code: string };

/**
 * Sums over all roots of one cleanup. `freedBytes` includes `earlyBytes`, and `skipped_links`
 * counts linked roots as well as linked entries.
 */
export interface CleanupResult {
  expired: number;
  /** Deleted before their time, because the drive was filling up. */
  early: number;
  earlyBytes: number;
  freedBytes: number;
  roots: number;
  errors: number;
  skipped_links: number;
}

/**
 * Keeps originals for some days beside the customers' folders. Deletes only what its lists name, only inside its own
 * folders, and never through a link. Everything happens one after another.
 */
export class IntakeRetention implements TemporaryHolding {
  /**
   * Without the queue, two tasks could read the same manifest and the later write would drop the
   * other's entry. Private methods rely on running inside it and must not queue themselves:
   * waiting there for a task behind them would never end.
   */
  readonly #queue = new SerialQueue();
  /**
   * Keeps ids apart when two files are stashed in the same millisecond.
   */
  #counter = 0;

  constructor(
    /** Lists every keeping that was ever used, so that they are emptied whatever the settings say now. */
    private readonly rootsFile: string,
    private readonly logger: ServiceConsole,
    private readonly clock = Date.now,
    private readonly diskOf = measureDisk,
  ) {}

  stash(file: { baseDir: string; src: string; keepDays: number }): Promise<StashResult> {
    // The catch turns every failure into a result, so a caller gets `ok: false` and no rejection.
    return this.#queue.run(() => this.#stash(file).catch((error) => ({ ok: false, ...codeAndText(error) })));
  }

  /**
   * The file is listed before it is moved: a listed file that is not there harms nobody, one that lies there unlisted would
   * never be deleted.
   */
  async #stash({ baseDir, src, keepDays }: { baseDir: string; src: string; keepDays: number }): Promise<StashResult> {
    const root = join(baseDir, RETENTION_DIR);
    // An empty `baseDir` would make the root a path relative to the working directory. A file that
    // is already held is not stashed a second time.
    if (!baseDir || isInsideDir(src, root)) {
      return { ok: false, code: 'error', error: 'bad_source' };
    }
    // Taken before the move, as the measure for a copy to another drive. A missing source fails
    // here, before any folder is made.
    const { size } = await stat(src);
    const now = this.clock();
    const date = dayAfter(now, 0);
    const folder = join(root, date, subPath(baseDir, src, join(root, date)));
    await mkdir(folder, { recursive: true });
    const path = join(folder, await uniqueFileName(folder, basename(src)));
    const until = dayAfter(now, keepDays || HOLD_DAYS);
    // With `keepDays` 7 on 5 November, `until` is 12 November and `expiresAt` is the midnight that
    // begins 13 November, so the last day counts in full. With 0, the hold days give the same
    // dates, but the date goes into `holdUntil` and `keepUntil` stays null.
    const entry: RetentionManifestEntry = {
      id: `r${now.toString(36)}${(++this.#counter).toString(36)}`,
      file: relative(join(root, date), path),
      original: src,
      size,
      at: new Date(now).toISOString(),
      keepUntil: keepDays ? until : null,
      expiresAt: startOfDay(now, (keepDays || HOLD_DAYS) + 1).getTime(),
      ...(!keepDays && { pendingDiscard: true, holdUntil: until }),
    };
    try {
      // The root comes first, since cleanup looks only into roots on this list.
      await this.#rememberRoot(root);
      const manifest = await readManifest(root, date);
      manifest.entries.push(entry);
      await writeManifest(manifest);
      await unlessBusy(() => move(src, path, size));
    } catch (error) {
      // An entry that cannot be taken back does no harm: cleanup finds no file and drops it. Its
      // error is swallowed so that the caller gets the one that stopped the stash.
      await this.#unlist(root, date, [entry.id]).catch(() => undefined);
      await removeEmptyFolders(folder, root);
      throw error;
    }
    return { ok: true, path, keepUntil: entry.keepUntil, holdUntil: entry.holdUntil ?? null };
  }

  discard(path: string): Promise<{ ok: true } | { ok: false; code: string }> {
    return this.#queue.run(async () => {
      for (const root of await this.#roots()) {
        // The first part of the path below the root is the day. It has to be one of the root's
        // days before its manifest is read.
        const date = isInsideDir(path, root) ? relative(root, path).split(sep)[0] : undefined;
        if (!date || !(await daysOf(root)).includes(date)) continue;
        const { entries } = await readManifest(root, date);
        const entry = entries.find(({ file }) => isSame(join(root, date, file), path));
        if (!entry) continue;
        // The file goes before its entry. If it cannot be deleted, the entry stays and cleanup
        // tries again later.
        const deleted = await deleteListed(root, date, entry);
        if (!deleted.ok) return deleted;
        await this.#unlist(root, date, [entry.id]);
        return { ok: true };
      }
      return { ok: false, code: 'not_listed' };
    });
  }

  /** Whether the drive of a save folder has so little room that files have to go before their time. */
  async diskLow(baseDir: string): Promise<boolean> {
    // The holding folder may not exist yet, so the save folder is asked next. A drive that cannot
    // be measured does not count as low.
    const disk = await this.diskOf(join(baseDir, RETENTION_DIR)).catch(() => this.diskOf(baseDir).catch(() => null));
    return disk !== null && disk.free < floorOf(disk.total);
  }

  /** Deletes what has had its time, and on a full drive the oldest of the others. */
  cleanup(): Promise<CleanupResult> {
    return this.#queue.run(async () => {
      const result = { expired: 0, early: 0, earlyBytes: 0, freedBytes: 0, roots: 0, errors: 0, skipped_links: 0 };
      for (const root of await this.#roots()) {
        // One root that fails, such as a drive that is away, does not keep the others from being
        // cleaned.
        try {
          await this.#cleanRoot(root, result);
        } catch (error) {
          result.errors += 1;
          this.logger.warn('[IntakeRetention] 정리 실패:', { root, error: messageOf(error) });
        }
      }
      return result;
    });
  }

  async #cleanRoot(root: string, result: CleanupResult): Promise<void> {
    // `lstat` describes a link itself, so a linked root is counted and then left alone, as it is
    // no directory.
    const status = await lstat(root).catch(() => null);
    if (status?.isSymbolicLink()) result.skipped_links += 1;
    if (!status?.isDirectory()) return;
    result.roots += 1;
    for (const date of await daysOf(root)) {
      const { entries } = await readManifest(root, date);
      const expired = entries.filter(({ expiresAt }) => expiresAt <= this.clock());
      // Collects what was really deleted, so the manifest is written once per day and failed
      // entries stay listed for the next cleanup.
      const gone: string[] = [];
      for (const entry of expired) {
        const deleted = await this.#deleteOrCount(root, date, entry, result);
        if (!deleted) continue;
        gone.push(entry.id);
        result.expired += 1;
        result.freedBytes += deleted.size;
      }
      await this.#unlist(root, date, gone);
    }
    // Comes after the expired files, so that the room they gave back is measured before anything
    // goes early.
    await this.#makeRoom(root, result);
  }

  async #makeRoom(root: string, result: CleanupResult): Promise<void> {
    const disk = await this.diskOf(root).catch(() => null);
    if (!disk || disk.free >= floorOf(disk.total)) return;
    const floor = floorOf(disk.total);
    // Sizes are added up here instead of measuring again. With a floor of 20 GiB and 18 free,
    // files of 1.5 and 1 GiB go, and at 20.5 the rest stays.
    let { free } = disk;
    // `result` runs through all roots, so the warning below needs to know whether this one added
    // to it.
    const before = result.early;
    for (const date of await daysOf(root)) {
      const { entries } = await readManifest(root, date);
      const gone: string[] = [];
      // `at` is an ISO time in UTC, so comparing the strings puts the earlier stash first.
      for (const entry of entries.toSorted((a, b) => (a.at < b.at ? -1 : 1))) {
        if (free >= floor) break;
        const deleted = await this.#deleteOrCount(root, date, entry, result);
        if (!deleted) continue;
        gone.push(entry.id);
        free += deleted.size;
        result.early += 1;
        result.earlyBytes += deleted.size;
        result.freedBytes += deleted.size;
      }
      await this.#unlist(root, date, gone);
    }
    if (result.early > before) {
      const { early: count, earlyBytes: bytes } = result;
      const facts = { root, count, bytes, free_before: disk.free, floor };
      this.logger.warn('[IntakeRetention] 디스크 공간 부족 — 임시 보관 원본을 기간보다 일찍 지움:', facts);
    }
  }

  /**
   * Null tells the caller to leave the entry in the manifest.
   */
  async #deleteOrCount(root: string, date: string, entry: RetentionManifestEntry, result: CleanupResult) {
    const deleted = await deleteListed(root, date, entry);
    if (deleted.ok) return deleted;
    const { file } = entry;
    if (deleted.code === 'link') {
      result.skipped_links += 1;
      this.logger.log('[IntakeRetention] 링크·정션을 거친 항목 — 따라가지 않음:', { file });
    } else {
      result.errors += 1;
      this.logger.warn('[IntakeRetention] 만료 원본 지우기 실패:', { file, code: deleted.code });
    }
    return null;
  }

  async #unlist(root: string, date: string, ids: readonly string[]): Promise<void> {
    if (ids.length === 0) return;
    // Read afresh, since the caller may hold an older state, and written back without the given
    // ids.
    const manifest = await readManifest(root, date);
    manifest.entries = manifest.entries.filter(({ id }) => !ids.includes(id));
    await writeManifest(manifest);
  }

  async #roots(): Promise<string[]> {
    const roots = await readRecord(this.rootsFile, (value): value is unknown[] => Array.isArray(value));
    // An empty root would turn every path built on it into a relative one.
    return (roots ?? []).filter((root): root is string => typeof root === 'string' && root !== '');
  }

  async #rememberRoot(root: string): Promise<void> {
    const roots = await this.#roots();
    if (roots.some((each) => isSame(each, root))) return;
    await mkdir(dirname(this.rootsFile), { recursive: true });
    await replaceFile(this.rootsFile, JSON.stringify([...roots, root], null, 1));
  }
}

/** Where in the day's folder: as deep as in the save folder, unless the path becomes too long. */
function subPath(baseDir: string, src: string, dayFolder: string): string {
  const folder = dirname(src);
  const own = basename(folder);
  // For `Kim/sub/a.pdf` in the save folder this is `Kim/sub`. A file directly in the save folder,
  // or outside it, gets just the name of its own folder.
  const whole = (isInsideDir(folder, baseDir) && relative(baseDir, folder)) || own;
  const fits = (path: string) => join(dayFolder, path, basename(src)).length + 8 <= MAX_PATH_CHARS;
  // Tries the full depth, then the last folder alone, then the day's folder itself. A path of 232
  // characters still fits, one of 233 does not.
  return [whole, own].find(fits) ?? '';
}

/** On another drive the file gets its name when it has arrived whole. */
async function move(src: string, path: string, size: number): Promise<void> {
  try {
    // The `await` matters: without it a rejected rename would skip the catch below.
    return await rename(src, path);
  } catch (error) {
    // Only a move between drives goes on to copying; other failures leave the source untouched.
    if ((error as NodeJS.ErrnoException).code !== 'EXDEV') throw error;
  }
  const part = `${path}.part`;
  try {
    await copyFile(src, part);
    if ((await stat(part)).size !== size) throw new Error('size mismatch');
    await renameWhenFree(part, path);
  } catch (error) {
    await rm(part, { force: true });
    throw error;
  }
  try {
    // The source goes last, when the copy already has its final name, so a whole file exists at
    // each step.
    await rm(src);
  } catch (error) {
    await rm(path, { force: true }); // The file stays where it was, and only there.
    throw error;
  }
}

/** A file that is gone already counts as deleted. */
async function deleteListed(root: string, date: string, { file }: RetentionManifestEntry): Promise<Deleted> {
  const target = join(root, date, file);
  // `join` resolves `..`, so an entry that points out of its day's folder is refused before the
  // disk is touched.
  if (!isInsideDir(target, join(root, date))) return { ok: false, code: 'outside' };
  try {
    const status = await lstat(target);
    if (status.isSymbolicLink()) return { ok: false, code: 'link' };
    if (!status.isFile()) return { ok: false, code: 'not_file' };
    // `lstat` above judges only the last part of the path. Resolving the folder shows a link
    // further up: if it leads out of the real root, nothing is deleted.
    const [realRoot, realFolder] = await Promise.all([realpath(root), realpath(dirname(target))]);
    if (!isInsideDir(realFolder, realRoot)) return { ok: false, code: 'link' };
    await rm(target);
    await removeEmptyFolders(dirname(target), root);
    return { ok: true, size: status.size };
  } catch (error) {
    const code = (error as NodeJS.ErrnoException).code ?? 'error';
    return code === 'ENOENT' ? { ok: true, size: 0 } : { ok: false, code };
  }
}

const isSame = (one: string, other: string) => comparable(one) === comparable(other);

const floorOf = (total: number) => Math.min(DISK_FLOOR_MAX_BYTES, total * DISK_FLOOR_RATIO);

async function measureDisk(path: string): Promise<{ free: number; total: number }> {
  // `bavail` is what ordinary users may still fill, which can be less than all free blocks.
  const { bavail, blocks, bsize } = await statfs(path);
  return { free: bavail * bsize, total: blocks * bsize };
}

/** Days are those of the calendar here. */
function startOfDay(now: number, days: number): Date {
  const day = new Date(now);
  // `Date` carries days over the end of a month: 28 November plus 7 is 5 December. It also gives
  // local midnight when the clocks change in between, which adding 24 hours would miss.
  return new Date(day.getFullYear(), day.getMonth(), day.getDate() + days);
}

function dayAfter(now: number, days: number): string {
  const { y, mo, d } = localParts(startOfDay(now, days));
  return `${y}-${mo}-${d}`;
}

function codeAndText(error: unknown): { code: string; error: string } {
  const { code } = error as NodeJS.ErrnoException;
  // `error` carries the system's own code where there is one, else the message.
  return { code: failureCode(error), error: code ?? messageOf(error) };
}
