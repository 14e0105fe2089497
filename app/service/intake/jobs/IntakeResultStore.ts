import { readdir, rm, stat } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import { inTurns } from '../../../node/inTurns.ts';
import { readRecord, writeRecord } from '../../../node/recordFile.ts';
import { messageOf } from '../../../shared/errors.ts';
import type { IntakeJob, IntakeJobKind } from '../../../shared/intake/intakeJobs.ts';
import { submissionTime } from '../../../shared/intake/localTime.ts';
import { KeyedQueue } from '../../../shared/serial.ts';
import type { ServiceConsole } from '../../base/Service.ts';
import { refResultKey } from '../records/keys.ts';
import type { AutoReuploadStatus } from '../reupload/AutoReuploadStatus.ts';
import type { JobEvent } from './IntakeJobTracker.ts';
import { entriesOf, type IntakeResultEntry } from './resultEntries.ts';
import {
  type DirectBatch,
  fileOfKey,
  type IntakeResultRecord,
  isResultRecord,
  markInterrupted,
  newResultRecord,
  type ResultJob,
  readyForChanges,
  recordJob,
  storedKey,
} from './resultRecord.ts';

const RETAIN_MS = 180 * 86_400_000;

/** The longer a record, the longer it waits for more changes: a thousand files are megabytes. */
const WRITE_DEBOUNCE_MS = 300;
const WRITE_BYTES_PER_MS = 256;
const WRITE_DEBOUNCE_MAX_MS = 10_000;

/** A step of a file changes its record several times in a row; whoever shows it is told once. */
const TELL_MS = 100;

/** Changes that come while the last ones are written keep a flush going no longer than this. */
const MOST_FLUSH_ROUNDS = 20;

interface StoreOptions {
  folder: string;
  logger: ServiceConsole;
  /** What is known of the files of a record has changed. */
  changed(record: IntakeResultRecord): void;
  /** The record on disk says all that the given one does. */
  stored?(record: IntakeResultRecord): void;
}

/**
 * What became of every submission's files, kept for half a year: a file for each submission, in a folder for each month.
 * No operation fails: results are there to be looked at, and intake goes on without them.
 */
export class IntakeResultStore {
  readonly #options: StoreOptions;
  readonly #startedAt = Date.now();
  /** Tells this run's file keys from those of earlier ones. */
  readonly run = `s${this.#startedAt.toString(36)}${Math.random().toString(36).slice(2, 6).padEnd(4, '0')}`;
  readonly #paths = new Map<string, string>();
  readonly #records = new Map<string, IntakeResultRecord>();
  readonly #tasks = new KeyedQueue();
  /** A thousand files change their record six thousand times: everything else gets its turn in between. */
  readonly #turn = inTurns(10);
  readonly #writes = new Map<string, NodeJS.Timeout>();
  readonly #untold = new Set<string>();
  readonly #lengths = new Map<string, number>();
  #ready: Promise<void> | null = null;

  constructor(options: StoreOptions) {
    this.#options = options;
  }

  /** Finds the records and deletes old ones. Whoever calls again waits for the same. */
  init(): Promise<void> {
    this.#ready ??= this.#findRecords().catch((error) => {
      this.#options.logger.warn('[IntakeResultStore] init 실패:', messageOf(error));
    });
    return this.#ready;
  }

  /** The record as it is now, not to be changed; null when there is none or it can't be read. */
  load(key: string | null): Promise<Readonly<IntakeResultRecord> | null> {
    return this.#run(key, null, (key) => this.#recordOf(key));
  }

  /** The files of a record as they are shown: with what the tracker says of their jobs just now. */
  entries(record: Readonly<IntakeResultRecord> | null, live: readonly IntakeJob[] = []): IntakeResultEntry[] {
    return entriesOf(record, live, this.run);
  }

  applyJob(event: JobEvent, job: IntakeJob): Promise<void> {
    return this.#run(refResultKey(job), undefined, async (key) => {
      const record = (await this.#recordOf(key)) ?? newResultRecord(key, Date.now());
      if (recordJob(record, event, job, this.run)) this.#keep(record, true);
    });
  }

  /** Everything that was to be done to the file of that job has been done. */
  markProcessed(
    file: Pick<IntakeJob, 'fileKey' | 'folder' | 'intake' | 'contentCode'>,
    inspectionRecord?: string | null,
    fileKey = storedKey(this.run, file),
  ): Promise<void> {
    return this.#change(refResultKey(file), true, ({ files }) => {
      const name = fileOfKey(files, fileKey);
      const entry = name !== null && files[name];
      if (!entry) return false;
      entry.processed = true;
      if (inspectionRecord) entry.record = inspectionRecord;
      if (file.contentCode) entry.content_code ??= file.contentCode;
      return true;
    });
  }

  /** For a job that the tracker no longer holds. */
  patchJob(key: string | null, file: string, kind: IntakeJobKind, fields: Partial<ResultJob>): Promise<void> {
    return this.#change(key, true, ({ files }) => {
      const entry = files[file];
      if (!entry) return false;
      const before = entry.jobs[kind] ?? {
        state: 'done',
        summary: null,
        queuedAt: null,
        startedAt: null,
        endedAt: null,
      };
      entry.jobs[kind] = { ...before, ...fields, summary: { ...before.summary, ...fields.summary } };
      return true;
    });
  }

  /** For a file that is taken up again, maybe under another name: what was done to it is done anew. */
  forgetFile(key: string | null, fileKey: string): Promise<void> {
    return this.#change(key, false, ({ files, pending }) => {
      const name = fileOfKey(files, fileKey);
      if (name !== null) delete files[name];
      return delete pending[fileKey];
    });
  }

  setDirect(key: string | null, patch: Partial<DirectBatch>): Promise<void> {
    return this.#change(key, false, (record) => {
      record.direct = { ...record.direct, ...patch };
      return true;
    });
  }

  setAutoReupload(key: string | null, status: AutoReuploadStatus): Promise<void> {
    return this.#change(key, false, (record) => {
      record.autoReupload = { ...status, at: new Date().toISOString() };
      return true;
    });
  }

  /** Forgets a record; the customer's files stay. False: there was none. */
  remove(key: string | null): Promise<boolean> {
    return this.#run(key, false, async (key) => {
      const path = this.#paths.get(key);
      const known = path !== undefined || this.#records.has(key);
      if (path) await rm(path, { force: true });
      this.#forget(key);
      return known;
    });
  }

  /** Keys of all records, or of those from that month ('YYYY-MM') on, or changed since a time in ms since 1970. */
  async keys({ monthFrom = '', changedSince = 0 } = {}): Promise<string[]> {
    await this.init();
    const stored: string[] = [];
    for (const [key, path] of this.#paths) {
      if (basename(dirname(path)) < monthFrom) continue;
      const changed = changedSince ? await stat(path).catch(() => null) : null;
      if (!changed || changed.mtimeMs >= changedSince) stored.push(key);
    }
    return [...new Set([...stored, ...this.#records.keys()])];
  }

  /** Before something that only the record tells of when the application is killed right after. */
  save(key: string | null): Promise<void> {
    if (!key) return Promise.resolve();
    clearTimeout(this.#writes.get(key));
    this.#writes.delete(key);
    return this.#run(key, undefined, async () => {
      const record = this.#records.get(key);
      if (!record) return;
      try {
        await this.#write(record);
      } catch (error) {
        this.#writeSoon(key, WRITE_DEBOUNCE_MAX_MS);
        throw error;
      }
    });
  }

  /** Writes down everything that still waits. */
  async flush(): Promise<void> {
    await this.init();
    for (let round = 0; round < MOST_FLUSH_ROUNDS; round += 1) {
      await this.#tasks.settled();
      if (this.#writes.size === 0) return;
      for (const key of [...this.#writes.keys()]) void this.save(key);
    }
  }

  async #findRecords(): Promise<void> {
    const { folder } = this.#options;
    const months = (await readdir(folder).catch(() => [])).filter((name) => /^\d{4}-\d\d$/.test(name)).sort();
    for (const month of months) {
      const path = join(folder, month);
      if (endOf(month) < this.#startedAt - RETAIN_MS) {
        await rm(path, { recursive: true, force: true }).catch(() => undefined); // The next start tries again.
        continue;
      }
      for (const name of await readdir(path).catch(() => [])) {
        if (name.endsWith('.json')) this.#paths.set(name.slice(0, -'.json'.length), join(path, name));
        // An application that was killed while it wrote leaves half a copy.
        if (name.endsWith('.tmp')) await rm(join(path, name), { force: true }).catch(() => undefined);
      }
    }
  }

  /** Runs the task after all earlier ones of the same key; what fails is logged and answered with the fallback. */
  #run<T>(key: string | null, fallback: T, task: (key: string) => T | Promise<T>): Promise<T> {
    if (!key) return Promise.resolve(fallback);
    return this.#tasks.run(key, async () => {
      try {
        await this.init();
        await this.#turn();
        return await task(key);
      } catch (error) {
        this.#options.logger.warn('[IntakeResultStore] 갱신 실패:', messageOf(error));
        return fallback;
      }
    });
  }

  #change(key: string | null, tell: boolean, change: (record: IntakeResultRecord) => boolean): Promise<void> {
    return this.#run(key, undefined, async (key) => {
      const record = await this.#recordOf(key);
      if (record && change(record)) this.#keep(record, tell);
    });
  }

  async #recordOf(key: string): Promise<IntakeResultRecord | null> {
    const known = this.#records.get(key);
    const path = this.#paths.get(key);
    if (known || !path) return known ?? null;
    const stored = await readRecord(path, isResultRecord);
    if (!stored) return null;
    const record = readyForChanges(stored, key);
    this.#records.set(key, record);
    if (markInterrupted(record, this.#startedAt)) this.#writeSoon(key, WRITE_DEBOUNCE_MS);
    return record;
  }

  #keep(record: IntakeResultRecord, tell: boolean): void {
    record.updated_at = Date.now();
    this.#records.set(record.key, record);
    this.#writeSoon(record.key, writeDebounceMs(this.#lengths.get(record.key) ?? 0));
    if (tell) this.#tellSoon(record.key);
  }

  #tellSoon(key: string): void {
    if (this.#untold.has(key)) return;
    this.#untold.add(key);
    setTimeout(() => {
      this.#untold.delete(key);
      const record = this.#records.get(key);
      try {
        if (record) this.#options.changed(record);
      } catch (error) {
        this.#options.logger.warn('[IntakeResultStore] 변경 알림 실패:', messageOf(error));
      }
    }, TELL_MS).unref();
  }

  #writeSoon(key: string, delayMs: number): void {
    if (this.#writes.has(key)) return;
    this.#writes.set(key, setTimeout(() => void this.save(key), delayMs).unref());
  }

  async #write(record: IntakeResultRecord): Promise<void> {
    const { key, files, pending, intake } = record;
    const path = this.#paths.get(key);
    if (isEmpty(files) && isEmpty(pending)) {
      if (path) await rm(path, { force: true });
      this.#forget(key);
      return;
    }
    const target = path ?? join(this.#options.folder, monthOf(intake.submitted_at), `${key}.json`);
    this.#lengths.set(key, await writeRecord(target, record));
    this.#paths.set(key, target);
    this.#options.stored?.(record);
  }

  #forget(key: string): void {
    clearTimeout(this.#writes.get(key));
    this.#writes.delete(key);
    this.#paths.delete(key);
    this.#records.delete(key);
    this.#lengths.delete(key);
  }
}

function writeDebounceMs(lastLength: number): number {
  return Math.min(WRITE_DEBOUNCE_MAX_MS, Math.max(WRITE_DEBOUNCE_MS, Math.round(lastLength / WRITE_BYTES_PER_MS)));
}

function monthOf(submittedAt: string): string {
  const { y, mo } = submissionTime(submittedAt);
  return `${y}-${mo}`;
}

/** The last moment of that month, in local time. */
function endOf(month: string): number {
  const [year, number] = month.split('-').map(Number);
  return new Date(year!, number!, 1).getTime() - 1;
}

function isEmpty(entries: object): boolean {
  return Object.keys(entries).length === 0;
}
