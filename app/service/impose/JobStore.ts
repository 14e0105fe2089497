import { randomBytes } from 'node:crypto';
import { mkdir, readdir, rm } from 'node:fs/promises';
import { basename, join } from 'node:path';
import { replaceFile } from '../../node/files.ts';
import { readRecord } from '../../node/recordFile.ts';
import { IMPOSE_SOURCES, type ImposeJob, type ImposeJobSummary } from '../../shared/impose/imposeJobs.ts';
import type { ImposePreset } from '../../shared/impose/preset.ts';
import { needsChoice, warningLevel } from '../../shared/impose/warnings.ts';
import { oneOf } from '../../shared/oneOf.ts';
import { SerialQueue } from '../../shared/serial.ts';
import type { ServiceConsole } from '../base/Service.ts';

const MAX_JOBS = 50;

export type NewJob = Pick<ImposeJob, 'source' | 'srcPath' | 'intakeRef' | 'auto'>;

/** The jobs, newest first, with a folder for what each has made. */
export class JobStore {
  /** Replaced and changed by this class only; the jobs themselves by whoever works on them. */
  list: readonly ImposeJob[] = [];
  readonly #writes = new SerialQueue();

  constructor(
    private readonly folder: string,
    private readonly logger: ServiceConsole,
    private readonly changed: (jobs: ImposeJobSummary[]) => void,
  ) {}

  /** A list that holds no jobs any more is set aside; one that can't be read now fails. */
  async load(): Promise<void> {
    await mkdir(this.folder, { recursive: true });
    this.list = (await readRecord(this.#file, isJobList))?.jobs ?? [];
    // What could not be deleted in its time: the application ended, or somebody still looked at a sheet.
    const folders = await readdir(join(this.folder, 'jobs')).catch(() => []);
    for (const id of folders) if (!this.find(id)) await this.#clear(id);
  }

  find(id: string): ImposeJob | undefined {
    return this.list.find((job) => job.id === id);
  }

  /** Where a job's output and layout lie. */
  folderOf(id: string): string {
    return join(this.folder, 'jobs', id);
  }

  /** They come to the top, the last of them first. Of the others only those make room that have been sent. */
  async add(files: readonly NewJob[], preset: ImposePreset): Promise<ImposeJob[]> {
    const added = files.map((file) => newJob(file, preset));
    this.list = [...added.toReversed(), ...this.list];
    const isOver = ({ exported, status, auto }: ImposeJob, at: number) =>
      at >= MAX_JOBS && exported && status !== 'running' && status !== 'queued' && (!auto || auto.moved);
    await this.remove(...this.list.filter(isOver));
    return added;
  }

  /** Their folders go last: whoever is on the list has what it made. */
  async remove(...jobs: ImposeJob[]): Promise<void> {
    this.list = this.list.filter((job) => !jobs.includes(job));
    await this.store();
    for (const { id } of jobs) await this.#clear(id);
  }

  /** The jobs have changed: they are stored, and whoever shows them hears of it. */
  async touch(...jobs: ImposeJob[]): Promise<void> {
    const now = new Date().toISOString();
    for (const job of jobs) job.updatedAt = now;
    await this.store();
  }

  async store(): Promise<void> {
    const text = JSON.stringify({ version: 1, jobs: this.list }, null, 1); // Now: they go on changing.
    this.changed(this.summaries());
    await this.#writes
      .run(() => replaceFile(this.#file, text))
      .catch((error) => {
        this.logger.warn('[ImposeService] 작업 목록 저장 실패:', error.code);
      });
  }

  summaries(): ImposeJobSummary[] {
    return this.list.map(summaryOf);
  }

  async #clear(id: string): Promise<void> {
    await rm(this.folderOf(id), { recursive: true, force: true }).catch(() => undefined); // Somebody still reads it.
  }

  get #file(): string {
    return join(this.folder, 'jobs.json');
  }
}

function newJob({ srcPath, source, intakeRef, auto }: NewJob, preset: ImposePreset): ImposeJob {
  const now = new Date().toISOString();
  return {
    id: `j-${Date.now().toString(36)}${randomBytes(3).toString('hex')}`,
    createdAt: now,
    updatedAt: now,
    source: oneOf(IMPOSE_SOURCES, source, 'manual'),
    intakeRef,
    srcPath,
    fileName: basename(srcPath),
    presetId: preset.id,
    presetName: auto?.copy ? '' : preset.name,
    overrides: {},
    choices: {},
    status: 'queued',
    acked: false,
    result: null,
    error: null,
    exported: null,
    ...(auto && { auto }),
  };
}

/** No path but that of the export. */
function summaryOf(job: ImposeJob): ImposeJobSummary {
  const { id, createdAt, updatedAt, source, fileName, presetId, presetName, status, acked, overrides, choices } = job;
  const warnings = job.result?.warnings ?? [];
  const stops = job.result?.stops ?? [];
  const countOf = (level: string) => warnings.filter((warning) => warningLevel(warning) === level).length;
  return {
    ...{ id, createdAt, updatedAt, source, fileName, presetId, presetName, status, acked, overrides, choices },
    error: job.error,
    exported: job.exported,
    counts: { warnings: warnings.length, review: countOf('review'), info: countOf('info'), stops: stops.length },
    stopCodes: stops.map(({ code }) => code),
    stats: job.result?.stats ?? null,
    needsChoice: needsChoice(warnings),
    ...(job.auto && { auto: { kind: job.auto.kind, copy: job.auto.copy, by: job.auto.exportedBy } }),
  };
}

function isJobList(value: unknown): value is { jobs: ImposeJob[] } {
  const { jobs } = (value ?? {}) as { jobs?: unknown };
  return Array.isArray(jobs) && jobs.every((job) => typeof job?.id === 'string' && typeof job.srcPath === 'string');
}
