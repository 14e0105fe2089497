import { type Dirent, existsSync, lstatSync, readdirSync, rmSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { readWhenFree } from '../../app/node/filesNow.ts';
import { copyNote } from '../../app/shared/copyNote.ts';
import { isLeftAlone } from '../../app/shared/hotFolder.ts';
import { SIDECAR_ENDING } from '../../app/shared/jobs.ts';
import { hasItsEnd } from '../hasItsEnd.ts';
import { extensionOf } from './JobFolders.ts';

/** How long a file must stand still, in milliseconds, by what its end says. */
const STILL = { whole: 1000, unknown: 5000, incomplete: 30_000 };

/** After so many failures a file no longer counts as waiting. It is still tried now and then. */
const TRIES = 5;
const LONGEST_PAUSE = 60_000;
/** Without room on the disk no file can be taken, which is no fault of theirs. */
const PAUSE_WITHOUT_ROOM = 5000;

interface Sighting {
  size: number;
  mtimeMs: number;
  unchangedSince: number;
  failures: number;
  tryAt: number;
}

/** The files of a hot folder, and which of them are complete. */
export class Inbox {
  readonly #folder: string;
  readonly #sightings = new Map<string, Sighting>();
  #isClosed = false;
  #error: string | undefined;
  #hasNoRoom = false;

  constructor(
    folder: string,
    /** Where the application notes the copies that it has put there. */
    private readonly copyNotes: string,
  ) {
    this.#folder = folder;
  }

  /** The system's code for why no file of the folder can be taken; nothing when they can. */
  get error(): string | undefined {
    return this.#error ?? (this.#hasNoRoom && this.#sightings.size > 0 ? 'ENOSPC' : undefined);
  }

  /** From now on only files that have been seen count. */
  close(): void {
    this.#isClosed = true;
  }

  /** How many files wait to be taken. */
  get waiting(): number {
    let count = 0;
    for (const { failures } of this.#sightings.values()) if (failures < TRIES) count++;
    return count;
  }

  /** Looks at the folder again and answers how many files are new. A folder that is gone is an empty one. */
  look(now: number): number {
    let seen = 0;
    const names = new Set(this.#list());
    for (const name of this.#sightings.keys()) if (!names.has(name)) this.#sightings.delete(name);
    for (const name of names) {
      const file = this.#sightings.get(name);
      if (this.#isClosed && !file) continue;
      const { size, mtimeMs } = this.#measure(name);
      if (file?.size === size && file.mtimeMs === mtimeMs) continue;
      if (!file) seen++;
      this.#sightings.set(name, { size, mtimeMs, unchangedSince: now, failures: 0, tryAt: now + STILL.whole });
    }
    return seen;
  }

  /** The files to look at more closely now, by name. */
  due(now: number): string[] {
    const due = [...this.#sightings].filter(([, { tryAt }]) => tryAt <= now);
    return due.map(([name]) => name).sort();
  }

  /** Fails when the file cannot be opened. */
  isComplete(name: string, now: number): boolean {
    const { size = 0, unchangedSince = now } = this.#sightings.get(name) ?? {};
    const isWhole = this.#isFinishedCopy(name) || (size > 0 && hasItsEnd(join(this.#folder, name), extensionOf(name)));
    const needed = isWhole ? STILL.whole : isWhole === undefined ? STILL.unknown : STILL.incomplete;
    return now - unchangedSince >= needed;
  }

  taken(name: string): void {
    this.#hasNoRoom = false;
    this.#sightings.delete(name);
    rmSync(join(this.copyNotes, name), { force: true });
  }

  /** Answers true when that was the last of the tries that count. */
  failed(name: string, error: unknown, now: number): boolean {
    const file = this.#sightings.get(name);
    if (!file) return false;
    if ((error as NodeJS.ErrnoException).code === 'ENOSPC') {
      this.#hasNoRoom = true;
      file.tryAt = now + PAUSE_WITHOUT_ROOM;
      return false;
    }
    file.failures++;
    file.tryAt = now + Math.min(LONGEST_PAUSE, 1000 * 2 ** file.failures);
    return file.failures === TRIES;
  }

  #isFinishedCopy(name: string): boolean {
    const file = this.#sightings.get(name);
    const note = join(this.copyNotes, name);
    return file !== undefined && existsSync(note) && readWhenFree(note).toString() === copyNote(file);
  }

  #list(): string[] {
    try {
      const entries = readdirSync(this.#folder, { withFileTypes: true });
      this.#error = undefined;
      return entries
        .filter((entry) => this.#isFile(entry) && !isLeftAlone(entry.name) && !entry.name.endsWith(SIDECAR_ENDING))
        .map(({ name }) => name);
    } catch (error) {
      this.#error = (error as NodeJS.ErrnoException).code ?? 'UNKNOWN';
      return []; // A network drive may come back.
    }
  }

  /** On Windows, what a cloud drive has stored away looks like a link here, and yet is a file like any other. */
  #isFile(entry: Dirent): boolean {
    if (!entry.isSymbolicLink()) return entry.isFile();
    return lstatSync(join(this.#folder, entry.name), { throwIfNoEntry: false })?.isFile() === true;
  }

  /** Nothing when the file has just gone, which the next look finds out. */
  #measure(name: string): { size: number; mtimeMs: number } {
    try {
      return statSync(join(this.#folder, name));
    } catch {
      return { size: 0, mtimeMs: 0 };
    }
  }
}
