import { type FSWatcher, watch } from 'node:fs';
import { mkdir, readFile, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { Database, isBusy } from '../../service/base/Database.ts';
import { replaceFile } from '../../service/base/files.ts';
import { SerialQueue } from '../../shared/serial.ts';
import type { Unsubscribe } from '../index.ts';

/**
 * Lets one process at a time use a user data folder. The lock is the system's own on an open file, so it ends
 * with the process that holds it, however that ends. Other starts leave a note in the same folder, which only the
 * user can enter: there is nothing that anybody else could call.
 */
export class SingleInstance {
  readonly #folder: string;
  readonly #notePath: string;
  readonly #listeners = new Set<() => void>();
  #lock: Database | undefined;
  #watcher: FSWatcher | undefined;
  /** In turn, so that no older note is taken for a new one. */
  readonly #reading = new SerialQueue();
  #lastNote = '';

  constructor(
    userDataDir: string,
    private readonly log: (message: string) => void,
  ) {
    this.#folder = join(userDataDir, 'instance');
    this.#notePath = join(this.#folder, 'second-start');
  }

  async take(): Promise<boolean> {
    if (this.#lock) return true;
    await mkdir(this.#folder, { recursive: true, mode: 0o700 });
    this.#lock = lockedDatabase(join(this.#folder, 'lock'));
    if (!this.#lock) {
      await replaceFile(this.#notePath, `${process.pid} ${Date.now()}`);
      return false;
    }
    await rm(this.#notePath, { force: true });
    this.#watchForNotes();
    return true;
  }

  readonly onSecondStart = (listener: () => void): Unsubscribe => {
    this.#listeners.add(listener);
    return () => this.#listeners.delete(listener);
  };

  release(): void {
    this.#watcher?.close();
    this.#lock?.close();
    this.#lock = undefined;
  }

  #watchForNotes(): void {
    const complain = (error: unknown) => this.log(`A second start will not bring the window to the front: ${error}`);
    try {
      this.#watcher = watch(this.#folder, { persistent: false }, () => void this.#reading.run(() => this.#readNote()));
      this.#watcher.on('error', complain);
    } catch (error) {
      complain(error);
    }
  }

  /** One start causes several reports of the watcher, but only one note. */
  async #readNote(): Promise<void> {
    const note = await readFile(this.#notePath, 'utf8').catch(() => this.#lastNote);
    if (note === this.#lastNote) return;
    this.#lastNote = note;
    for (const listener of this.#listeners) listener();
  }
}

/** SQLite takes the same exclusive lock on every system; the database itself stays empty. */
function lockedDatabase(path: string): Database | undefined {
  const database = new Database(path, { timeout: 0 });
  try {
    database.exec('BEGIN EXCLUSIVE');
    return database;
  } catch (error) {
    database.close();
    if (isBusy(error)) return undefined;
    throw error;
  }
}
