import { appendFile, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { readText, replaceFile } from '../../node/files.ts';
import { runtime } from '../../node/runtime.ts';
import { messageOf } from '../../shared/errors.ts';
import type { IntakeFileRef } from '../../shared/intake/receivedFile.ts';
import { SerialQueue } from '../../shared/serial.ts';
import type { ServiceConsole } from '../base/Service.ts';
import type { UnpackedArchive } from './archives/openArchive.ts';
import { storedKey } from './jobs/resultRecord.ts';
import type { ReceivedFile } from './steps.ts';

/** A file with which the application has ended that often may be the reason for it. */
const MOST_TRIES = 5;

/** A received file with what has been done to it since. */
export interface UnfinishedFile extends ReceivedFile {
  /** Its key among the downloads as long as the web service doesn't know that it is here. */
  untoldKey?: string;
  /** Where it lay right before it got its place. As long as it is there, the web service has to name it again. */
  from?: string;
  /** Of an archive whose files lie in the customer's folder already. */
  unpacked?: UnpackedArchive;
  /** The path that it has, or was to get, since it was named by its pages. */
  renamedTo?: string;
  /** Where it was put away; little was left to be done then. */
  movedTo?: string;
}

/** What is new of a file, by its key; null: nothing more is to be done with it. */
type Note = readonly [key: string, change: Partial<UnfinishedFile> | null];

/**
 * Files of the web service with which something is still to be done. It never names them again: an application that ended
 * in the middle of them goes on with them. Each change is a line more, and the list goes with the last of its files.
 */
export class UnfinishedFiles {
  readonly #path = join(runtime().userDataDir, 'intake-unfinished.jsonl');
  readonly #writing = new SerialQueue();
  readonly #open = new Set<string>();

  constructor(
    /** Tells the keys of this run's files from those of earlier ones. */
    private readonly run: string,
    private readonly logger: ServiceConsole,
  ) {}

  /**
   * What earlier runs have left, by the keys with which each has to be ended. What was begun most often comes last; what
   * was begun too often is given up.
   */
  left(giveUp: (files: readonly UnfinishedFile[]) => Promise<unknown>): Promise<Map<string, UnfinishedFile>> {
    return this.#writing.run(async () => {
      const files = new Map<string, UnfinishedFile>();
      const text = await readText(this.#path);
      if (text === null) return files;
      for (const [key, change] of notesIn(text)) {
        if (change) files.set(key, { ...files.get(key), ...change } as UnfinishedFile);
        else files.delete(key);
      }
      const isHopeless = ({ tries = 0 }: UnfinishedFile) => tries >= MOST_TRIES;
      const hopeless = [...files.values()].filter(isHopeless);
      if (hopeless.length > 0) await giveUp(hopeless); // No later start knows of them.
      const open = [...files].filter(([, file]) => !isHopeless(file));
      await replaceFile(this.#path, open.map(lineOf)); // It has many lines that no longer count.
      const left = open.filter(([key]) => !key.startsWith(this.run));
      for (const [key] of left) this.#open.add(key);
      return new Map(left.sort(([, a], [, b]) => (a.tries ?? 0) - (b.tries ?? 0)));
    });
  }

  begin(file: UnfinishedFile): Promise<void> {
    return this.#note([[this.#keyOf(file.ref), file]]);
  }

  /** Files that were left, by their old keys, have become files of this run. */
  async takeOver(files: ReadonlyMap<string, UnfinishedFile>): Promise<void> {
    const notes = [...files].flatMap(([old, file]): Note[] => [
      [this.#keyOf(file.ref), file],
      [old, null],
    ]);
    if (notes.length > 0) await this.#note(notes);
  }

  /** An archive lies unpacked in the customer's folder, and these of its files are to be inspected. */
  async unpacked({ ref }: ReceivedFile, unpacked: UnpackedArchive, files: readonly ReceivedFile[]): Promise<void> {
    if (!this.#open.has(this.#keyOf(ref))) return;
    await this.#note([...files.map((file): Note => [this.#keyOf(file.ref), file]), [this.#keyOf(ref), { unpacked }]]);
  }

  async change(ref: IntakeFileRef, change: Partial<UnfinishedFile>): Promise<void> {
    if (this.#open.has(this.#keyOf(ref))) await this.#note([[this.#keyOf(ref), change]]);
  }

  end(key: string): void {
    if (this.#open.has(key)) void this.#note([[key, null]]);
  }

  #keyOf(ref: IntakeFileRef): string {
    return storedKey(this.run, ref);
  }

  #note(notes: readonly Note[]): Promise<void> {
    for (const [key, change] of notes) {
      if (change) this.#open.add(key);
      else this.#open.delete(key);
    }
    return this.#writing.run(async () => {
      try {
        if (this.#open.size > 0) await appendFile(this.#path, notes.map(lineOf).join(''), { flush: true });
        else await rm(this.#path, { force: true });
      } catch (error) {
        this.logger.warn('[R2Service] 처리 중인 파일 기록 실패:', messageOf(error));
      }
    });
  }
}

/**
 * On a line of its own, also where the one before was cut off. The names of an archive's files are left out: each of them
 * knows all, and they stand in the results too.
 */
function lineOf(note: Note): string {
  return `\n${JSON.stringify(note, (field, value) => (field === 'names' ? undefined : value))}`;
}

function* notesIn(text: string): Generator<Note> {
  for (const line of text.split('\n')) {
    try {
      yield JSON.parse(line);
    } catch {
      // Cut off when the application ended, or the disk was full.
    }
  }
}
