import { join, resolve } from 'node:path';
import { runtime } from '../../node/runtime.ts';
import { isDirectIntake } from '../../shared/intake/directIntake.ts';
import type { IntakeJobKind } from '../../shared/intake/intakeJobs.ts';
import type { IntakeFileRef } from '../../shared/intake/receivedFile.ts';
import { KeyedQueue, SerialQueue } from '../../shared/serial.ts';
import { type CustomerIntakeSettings, customerIntakeFields } from '../../shared/settings/customerIntake.ts';
import { valuesOf } from '../../shared/settings/fields.ts';
import type { ServiceConsole, ServiceContext } from '../base/Service.ts';
import type { ServiceMediator } from '../base/ServiceMediator.ts';
import { serviceRegistry } from '../base/ServiceRegistry.ts';
import { IntakeJobTracker } from './jobs/IntakeJobTracker.ts';
import { IntakeResultStore } from './jobs/IntakeResultStore.ts';
import type { IntakeResultRecord } from './jobs/resultRecord.ts';
import { maskingLogger } from './maskPhones.ts';
import { UnfinishedFiles } from './UnfinishedFiles.ts';

/** How often the user hears of the same trouble at most. */
const NOTICE_PAUSE_MS = 600_000;

/** What every step stands on: the settings of the moment, the jobs and their results, the locks, notices to the user. */
export class IntakeCore {
  readonly mediator: ServiceMediator;
  readonly logger: ServiceConsole;
  readonly jobs: IntakeJobTracker;
  readonly results: IntakeResultStore;
  readonly unfinished: UnfinishedFiles;
  /** Set by the direct intake and by the re-upload request, which look at a record again after it changed. */
  readonly afterChange: { direct?(key: string): void; submission?(key: string): void } = {};
  /** Names of a record's files that wait for their outline copy; null as long as that isn't known. */
  queuedOutlines: (key: string | null) => ReadonlySet<string> | null = () => null;
  readonly #placing = new SerialQueue();
  readonly #folders = new KeyedQueue();
  readonly #records = new KeyedQueue();
  readonly #noticed = new Map<string, number>();
  /** As they were read last. */
  #settings = valuesOf(customerIntakeFields, null);

  constructor({ serviceMediator, logger }: ServiceContext) {
    this.mediator = serviceMediator;
    this.logger = maskingLogger(logger ?? console);
    this.results = new IntakeResultStore({
      folder: join(runtime().userDataDir, 'intake-results'),
      logger: this.logger,
      changed: (record) => this.#tellOfResult(record),
      stored: ({ files }) => {
        for (const { fileKey, processed } of Object.values(files)) if (processed) this.unfinished.end(fileKey);
      },
    });
    this.unfinished = new UnfinishedFiles(this.results.run, this.logger);
    this.jobs = new IntakeJobTracker({
      notify: (snapshot) => this.mediator.notification('IntakeJobStatus', snapshot),
      onChange: (event, job) => void this.results.applyJob(event, job),
    });
  }

  /**
   * Read anew for each use, so that a change holds from the next file on. While they can't be read they are as they were:
   * a file must not miss its copies, or go to another folder, for that.
   */
  async settings(): Promise<CustomerIntakeSettings> {
    try {
      this.#settings = await this.readSettings();
    } catch (error) {
      this.logger.warn('[R2Service] customer_intake 설정 로드 실패:', error);
    }
    return this.#settings;
  }

  /** For whoever must not take a record that can't be read for a moment for one that switches things off. */
  async readSettings(): Promise<CustomerIntakeSettings> {
    const record = await serviceRegistry.get('settings')?.loadSettings('customer_intake');
    const { savePath, ...settings } = valuesOf(customerIntakeFields, record);
    // Any path could be saved once. The engine works in another folder: there, a part of a path leads elsewhere.
    return { savePath: savePath && resolve(savePath), ...settings };
  }

  /** By which the web service knows this installation; null as long as there is none that it accepts. */
  async qkId(): Promise<string | null> {
    const identity = await this.mediator.request('GetQkIdentity').catch(() => null);
    const id = identity?.qk_id ?? '';
    return /^[0-9a-f]{32}$/i.test(id) ? id : null;
  }

  /**
   * For each step that puts a file into a customer's folder under a name that it has just found free. Whoever needs the
   * folder lock too takes that one first.
   */
  withMoveLock<T>(task: () => Promise<T>): Promise<T> {
    return this.#placing.run(task);
  }

  /** For whoever renames or moves files of a customer's folder, or reads it and relies on what is there. */
  withFolderLock<T>(folder: string, task: () => Promise<T>): Promise<T> {
    return this.#folders.run(resolve(folder).toLowerCase(), task);
  }

  /** For whoever changes the record of an inspection. Never together with the folder lock. */
  withRecordLock<T>(path: string, task: () => Promise<T>): Promise<T> {
    return this.#records.run(path, task);
  }

  /** Adds a later job of a received file: how the customer called it stands with the job that received it. */
  addFileJob(kind: IntakeJobKind, { origName: _, ...about }: IntakeFileRef, path: string): string {
    return this.jobs.add(kind, { ...about, path });
  }

  /** Tells the user, unless he heard the same a short while ago. */
  notice(code: string, data: Readonly<Record<string, unknown>> = {}): void {
    const now = performance.now();
    if (now - (this.#noticed.get(code) ?? Number.NEGATIVE_INFINITY) < NOTICE_PAUSE_MS) return;
    this.#noticed.set(code, now);
    this.mediator.notification('IntakeNotice', { ...data, code });
  }

  #tellOfResult({ key, submit_id, intake }: IntakeResultRecord): void {
    if (isDirectIntake(intake)) {
      this.mediator.notification('IntakeDirectChanged', { id: intake.direct_id });
      this.afterChange.direct?.(key);
    } else if (submit_id) {
      this.mediator.notification('IntakeResultChanged', { submit_id });
      this.afterChange.submission?.(key);
    }
  }
}
