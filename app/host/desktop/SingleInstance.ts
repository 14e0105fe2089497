import { type FSWatcher, watch } from 'node:fs';
import { mkdir, readFile, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { Database, isBusy } from '../../node/Database.ts';
import { removeWhenFree, replaceFile } from '../../node/files.ts';
import { SerialQueue } from '../../shared/serial.ts';
import type { Unsubscribe } from '../index.ts';

/** Longer than the application takes to put everything away when it quits. */
const ANSWER_LIMIT_MS = 20_000;

/**
 * Lets one process at a time use a user data folder. The lock is the system's own on an open file, so it ends
 * with the process that holds it, however that ends. Other starts leave a note in the same folder, which only the
 * user can enter: there is nothing that anybody else could call. The holder takes the note away, unless it is about to
 * end: then the other start waits for the lock, because its user wants a window.
 */
export class SingleInstance {
  readonly #folder: string;
  readonly #notePath: string;
  readonly #listeners = new Set<() => void>();
  #lock: Database | undefined;
  #watcher: FSWatcher | undefined;
  /** In turn, so that no note counts twice. */
  readonly #reading = new SerialQueue();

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
    const note = `${process.pid} ${Date.now()}`;
    for (let waited = 0; !this.#tryLock(); waited += 50) {
      if (waited === 0) await replaceFile(this.#notePath, note);
      else if (waited >= ANSWER_LIMIT_MS || (await this.#readNote()) !== note) return false;
      await pause(50);
    }
    this.#watchForNotes();
    await rm(this.#notePath, { force: true });
    return true;
  }

  /** From now on another start waits for the end of this one, and takes its place. */
  stopAnswering(): void {
    this.#watcher?.close();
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

  #tryLock(): boolean {
    this.#lock = lockedDatabase(join(this.#folder, 'lock'));
    return this.#lock !== undefined;
  }

  #watchForNotes(): void {
    const complain = (error: unknown) => this.log(`A second start will not bring the window to the front: ${error}`);
    try {
      this.#watcher = watch(
        this.#folder,
        { persistent: false },
        () => void this.#reading.run(() => this.#answerNote()),
      );
      this.#watcher.on('error', complain);
    } catch (error) {
      complain(error);
    }
  }

  /** One start causes several reports of the watcher, but only one note. */
  async #answerNote(): Promise<void> {
    if ((await this.#readNote()) === undefined) return;
    await removeWhenFree(this.#notePath); // Else it would count again, and the other start give up much later.
    for (const listener of this.#listeners) listener();
  }

  #readNote(): Promise<string | undefined> {
    return readFile(this.#notePath, 'utf8').catch(() => undefined);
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
