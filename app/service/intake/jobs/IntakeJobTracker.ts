import type {
  EndedBatch,
  EndedState,
  IntakeJob,
  IntakeJobKind,
  IntakeJobSnapshot,
  JobSummary,
} from '../../../shared/intake/intakeJobs.ts';
import { isUnderWay } from '../../../shared/intake/outcomes.ts';
import { summarizeBatch } from './batchSummary.ts';

/** Least time between two snapshots when nothing but progress was made. */
const THROTTLE_MS = 500;
/** How long the jobs of an ended batch can still be seen. */
const RETAIN_MS = 600_000;
/** Between two steps of a file, and between two files of a submission, nothing may be under way for a moment. */
const BATCH_GRACE_MS = 1500;
/** A snapshot holds every job: with more than this many, changes are gathered before one is sent. */
const COALESCE_FROM_JOBS = 200;
const COALESCE_MAX_MS = 1000;

/** The phase of jobs that wait for their folder. */
const SUSPENDED = 'suspended';

export type JobEvent = 'add' | 'start' | 'update' | 'finish' | 'drop';

/** What may be said of a job when it is added, and corrected later. */
export type JobFields = Partial<
  Pick<IntakeJob, 'file' | 'folder' | 'path' | 'intake' | 'contentCode' | 'origName' | 'summary'>
>;

interface Listeners {
  /** Gets the state of all jobs, for whoever shows it. */
  notify?(snapshot: IntakeJobSnapshot): void;
  /** Gets every change of a job at once, with a copy of the job; progress is none. */
  onChange?(event: JobEvent, job: IntakeJob): void;
}

/**
 * Everything that customer intake is doing in this run, in batches: one lasts from the first job until nothing has been
 * under way for a moment. Calls for jobs that are no longer known do nothing, so that no step has to ask.
 */
export class IntakeJobTracker {
  readonly #listeners: Listeners;
  /** A change puts a new record in the place of the old one: snapshots share those that stay. */
  readonly #jobs = new Map<string, Readonly<IntakeJob>>();
  #lastJob = 0;
  #lastBatchNumber = 0;
  #lastSnapshot = 0;
  /** Jobs that have not ended: all are of the open batch. */
  #underWay = 0;
  #batch: { id: string; startedAt: number } | null = null;
  #ended: EndedBatch | null = null;
  #batchEnd: NodeJS.Timeout | null = null;
  #sending: { timer: NodeJS.Timeout; due: number } | null = null;
  #sentAt = Number.NEGATIVE_INFINITY;

  constructor(listeners: Listeners = {}) {
    this.#listeners = listeners;
  }

  /** The new job's id. Without a file key, the job is the first of a new file. */
  add(kind: IntakeJobKind, about: Omit<JobFields, 'summary'> & { fileKey?: string } = {}): string {
    const now = Date.now();
    clearTimeout(this.#batchEnd ?? undefined);
    this.#batchEnd = null;
    this.#batch ??= { id: `b${++this.#lastBatchNumber}`, startedAt: now };
    const id = `j${++this.#lastJob}`;
    const job: IntakeJob = {
      id,
      batchId: this.#batch.id,
      fileKey: about.fileKey ?? id,
      kind,
      file: about.file ?? '',
      folder: about.folder ?? '',
      path: about.path ?? '',
      intake: about.intake ?? null,
      contentCode: about.contentCode ?? null,
      ...(about.origName !== undefined && { origName: about.origName }),
      state: 'queued',
      phase: null,
      progress: null,
      queuedAt: now,
      startedAt: null,
      endedAt: null,
      summary: null,
    };
    this.#underWay += 1;
    this.#change('add', job);
    return id;
  }

  start(id: string, phase: string | null = null): void {
    const job = this.#unended(id);
    if (!job) return;
    this.#change('start', { ...job, state: 'running', startedAt: Date.now(), phase, progress: null });
  }

  /** The numbers come from the engine as they are: without a total nothing can be said. */
  progress(id: string, phase: string | null | undefined, done: unknown, total: unknown): void {
    const job = this.#jobs.get(id);
    if (job?.state !== 'running') return;
    const known = Number.isFinite(total) && (total as number) > 0;
    const progress = known ? { done: Number(done) || 0, total: total as number } : null;
    this.#jobs.set(id, { ...job, phase: phase || job.phase, progress });
    this.#sendWithin(Math.max(THROTTLE_MS, coalesceMs(this.#jobs.size)));
  }

  update(id: string, fields: JobFields): void {
    const job = this.#jobs.get(id);
    if (job) this.#change('update', corrected(job, fields));
  }

  finish(id: string, state: EndedState, summary?: JobSummary | null, fields: JobFields = {}): void {
    const job = this.#unended(id);
    if (!job) return;
    this.#underWay -= 1;
    const ended = endedJob(corrected(job, fields), state, summary);
    this.#change('finish', { ...ended, startedAt: ended.startedAt ?? ended.endedAt });
    this.#endBatchSoon();
  }

  /** Another result for an ended job. False: the tracker holds no such job, and only its record can be changed. */
  refinish(id: string, state: EndedState, summary?: JobSummary | null): boolean {
    const job = this.#jobs.get(id);
    if (!job || isUnderWay(job.state)) return false;
    this.#change('finish', endedJob(job, state, summary));
    return true;
  }

  /** The file's folder is out of reach, or back: what was being done to it waits, and begins anew. */
  suspend(fileKey: string, phase: typeof SUSPENDED | null = SUSPENDED): void {
    for (const job of this.#jobs.values()) {
      if (job.fileKey !== fileKey || !isUnderWay(job.state)) continue;
      this.#change('update', { ...job, state: 'queued', startedAt: null, phase, progress: null });
    }
  }

  /** For a job that turned out to have nothing to do. */
  drop(id: string): void {
    const job = this.#jobs.get(id);
    if (!job) return;
    this.#jobs.delete(id);
    if (isUnderWay(job.state)) this.#underWay -= 1;
    this.#tell('drop', job);
    this.#endBatchSoon();
  }

  /** Whether any job is running, or queued and not suspended. */
  get busy(): boolean {
    if (this.#underWay === 0) return false;
    return [...this.#jobs.values()].some(({ state, phase }) => isUnderWay(state) && phase !== SUSPENDED);
  }

  fileKeyOf(id: string): string | null {
    return this.#jobs.get(id)?.fileKey ?? null;
  }

  batchIdOf(id: string): string | null {
    return this.#jobs.get(id)?.batchId ?? null;
  }

  lastBatchId(): string | null {
    return this.#ended?.id ?? null;
  }

  /** Copies of the jobs that pass the test. */
  jobsWhere(test: (job: Readonly<IntakeJob>) => boolean): IntakeJob[] {
    return [...this.#jobs.values()].filter(test).map(copyOf);
  }

  snapshot(): IntakeJobSnapshot {
    return {
      seq: ++this.#lastSnapshot,
      at: Date.now(),
      active: this.#batch !== null,
      batch: this.#batch && { ...this.#batch, ...this.#summaryOf(this.#batch.id) },
      lastBatch: this.#ended,
      jobs: [...this.#jobs.values()],
    };
  }

  #unended(id: string): IntakeJob | null {
    const job = this.#jobs.get(id);
    return job && isUnderWay(job.state) ? job : null;
  }

  #summaryOf(batchId: string) {
    return summarizeBatch([...this.#jobs.values()].filter((job) => job.batchId === batchId));
  }

  #endBatchSoon(): void {
    if (!this.#batch || this.#underWay > 0 || this.#batchEnd) return;
    this.#batchEnd = later(BATCH_GRACE_MS, () => this.#endBatch());
  }

  #endBatch(): void {
    this.#batchEnd = null;
    if (!this.#batch) return;
    const { id } = this.#batch;
    this.#ended = { ...this.#batch, endedAt: Date.now(), ...this.#summaryOf(id) };
    this.#batch = null;
    this.#send(this.#ended);
    later(RETAIN_MS, () => {
      for (const job of this.#jobs.values()) if (job.batchId === id) this.#jobs.delete(job.id);
      this.#sendWithin(coalesceMs(this.#jobs.size));
    });
  }

  #change(event: JobEvent, job: IntakeJob): void {
    this.#jobs.set(job.id, job);
    this.#tell(event, job);
  }

  #tell(event: JobEvent, job: IntakeJob): void {
    try {
      this.#listeners.onChange?.(event, copyOf(job));
    } catch {
      // What is shown and recorded of a job must never stop the job.
    }
    this.#sendWithin(coalesceMs(this.#jobs.size));
  }

  /**
   * Sends that long after the last snapshot, but never before the running code has ended: it may be adding a thousand
   * jobs. The snapshot then sent holds all changes.
   */
  #sendWithin(intervalMs: number): void {
    const now = performance.now();
    const due = Math.max(now, this.#sentAt + intervalMs);
    if (this.#sending && this.#sending.due <= due) return;
    clearTimeout(this.#sending?.timer);
    this.#sending = { timer: later(due - now, () => this.#send()), due };
  }

  #send(batchEnded?: EndedBatch): void {
    clearTimeout(this.#sending?.timer);
    this.#sending = null;
    this.#sentAt = performance.now();
    try {
      this.#listeners.notify?.({ ...this.snapshot(), ...(batchEnded && { batchEnded }) });
    } catch {
      // As above: a window that can't be told is no reason to stop.
    }
  }
}

function corrected(job: IntakeJob, { summary, ...fields }: JobFields): IntakeJob {
  return { ...job, ...fields, summary: summary ? { ...job.summary, ...summary } : job.summary };
}

function endedJob(job: IntakeJob, state: EndedState, summary: JobSummary | null | undefined): IntakeJob {
  const ended = { ...job, state, endedAt: Date.now(), phase: null, progress: null };
  return summary ? corrected(ended, { summary }) : ended;
}

function copyOf(job: IntakeJob): IntakeJob {
  return { ...job, intake: job.intake && { ...job.intake }, summary: job.summary && { ...job.summary } };
}

function coalesceMs(jobs: number): number {
  return jobs > COALESCE_FROM_JOBS ? Math.min(COALESCE_MAX_MS, Math.ceil(jobs / 4)) : 0;
}

/** A timer that keeps no application from quitting. */
function later(ms: number, task: () => void): NodeJS.Timeout {
  return setTimeout(task, ms).unref();
}
