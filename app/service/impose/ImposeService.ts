import { join } from 'node:path';
import { readText } from '../../node/files.ts';
import { runtime } from '../../node/runtime.ts';
import type { JobAnswer, JobPatch } from '../../shared/channels/impose.ts';
import type { ImposeOverrides } from '../../shared/impose/enginePreset.ts';
import { ANNOTS_CHOICES, type ImposeLayout, SIZE_CHOICES } from '../../shared/impose/imposeCommand.ts';
import type { ImposeJob, ImposeJobDetail, ImposeState } from '../../shared/impose/imposeJobs.ts';
import { IMPOSE_PRESETS_KEY } from '../../shared/impose/preset.ts';
import { needsChoice } from '../../shared/impose/warnings.ts';
import type { Payload, Responds } from '../../shared/mediator/events.ts';
import { KeyedQueue } from '../../shared/serial.ts';
import { Service, type ServiceContext } from '../base/Service.ts';
import { AutoLink } from './auto/AutoLink.ts';
import { codeOf } from './errorCode.ts';
import { JobExports } from './JobExports.ts';
import { JobRunner } from './JobRunner.ts';
import { JobStore, type NewJob } from './JobStore.ts';
import { PresetStore } from './PresetStore.ts';
import { Previews } from './Previews.ts';

const RETRY_MS = 10_000;

/** Lays books out on press sheets, one at a time. Its log names no file and no folder: those hold customers' names. */
export class ImposeService extends Service implements Responds<'TroubleChanged'> {
  readonly presets: PresetStore;
  readonly jobs: JobStore;
  readonly exports: JobExports;
  readonly previews: Previews;
  readonly auto: AutoLink;
  /** By job: who imposes it, sends it out or puts its file away needs the same files, and waits for the others. */
  readonly turns = new KeyedQueue();
  readonly #runner: JobRunner;
  #loading: Promise<void> | null = null;
  #retry: NodeJS.Timeout | undefined;

  constructor(ctx: ServiceContext) {
    super(ctx);
    const folder = join(runtime().userDataDir, 'impose');
    this.presets = new PresetStore(this);
    this.jobs = new JobStore(folder, this.logger, (jobs) => this.mediator.notification('ImposeJobsChanged', { jobs }));
    this.exports = new JobExports(this);
    this.previews = new Previews(folder, this.presets, this.logger);
    this.auto = new AutoLink(this, folder);
    this.#runner = new JobRunner(this);
  }

  /** What can't be read now, such as a list that a virus scanner holds, is read later: jobs may wait in it. */
  override async start(): Promise<void> {
    try {
      await this.loaded();
      await this.auto.start();
    } catch (error) {
      this.logger.warn('[ImposeService] 시작 실패 — 다시 시도:', codeOf(error));
      this.#retry = setTimeout(() => this.start(), RETRY_MS).unref();
    }
  }

  override async stop(): Promise<void> {
    clearTimeout(this.#retry);
    this.auto.stop();
  }

  /** After it the jobs are there. A load that failed is tried again by whoever needs them next. */
  loaded(): Promise<void> {
    this.#loading ??= this.#load().catch((error) => {
      this.#loading = null;
      throw error;
    });
    return this.#loading;
  }

  /** The window takes a trouble away that somebody has read. */
  async respondToTroubleChanged({ spot, trouble }: Payload<'TroubleChanged'>): Promise<void> {
    if (spot === IMPOSE_PRESETS_KEY && !trouble) await this.presets.confirm();
  }

  async state(): Promise<ImposeState> {
    await this.loaded();
    const { presets, defaultId } = await this.presets.read();
    return { presets, defaultId, jobs: this.jobs.summaries() };
  }

  async jobDetail(id: string): Promise<ImposeJobDetail | null> {
    const job = await this.find(id);
    if (!job) return null;
    const { presets } = await this.presets.read();
    const preset = presets.find((preset) => preset.id === job.presetId) ?? null;
    return { job, layout: await readLayout(job.result?.layoutPath), preset };
  }

  /** They are imposed in the order in which they stand here. */
  async addJobs(files: readonly NewJob[], presetId: string | null = null): Promise<ImposeJob[]> {
    await this.loaded();
    const { presets, defaultId } = await this.presets.read();
    const presetOf = (id: string | null) => presets.find((preset) => preset.id === id);
    const preset = presetOf(presetId) ?? presetOf(defaultId) ?? presets[0]!;
    const added = await this.jobs.add(files, preset);
    for (const { id, source } of added) this.logger.log('[ImposeService] 작업 추가:', id, source);
    this.#runner.queue(...added);
    return added;
  }

  async updateJob(id: string, { presetId, overrides, choices }: JobPatch): Promise<JobAnswer> {
    const { presets } = await this.presets.read();
    const job = await this.find(id);
    if (!job) return { ok: false, reason: 'not_found' };
    if (job.auto?.copy && (presetId !== undefined || overrides !== undefined)) return { ok: false, reason: 'copy_job' };

    const preset = presets.find((each) => each.id === presetId);
    // The handling of pages of another size was chosen for the cells as they were.
    if ((preset && preset.id !== job.presetId) || (overrides && 'trim' in overrides)) delete job.overrides.sizeChoice;
    if (preset) {
      Object.assign(job, { presetId: preset.id, presetName: preset.name });
      if (job.auto) {
        const size = job.auto.select ?? { w: null, h: null, size: null };
        Object.assign(job.auto, { selected: true, select: { ...size, status: 'manual' } });
      }
    }
    if (overrides) job.overrides = withChanges(job.overrides, overrides);
    if (choices) job.choices = soundChoices(choices);
    return this.rerun(id);
  }

  /** A job that runs runs once more after this time, with what has changed since. */
  async rerun(id: string): Promise<JobAnswer> {
    const job = await this.find(id);
    if (!job) return { ok: false, reason: 'not_found' };
    if (this.#runner.runAgain(job)) return { ok: true, job };
    // After its first run it is a person's: what he wanted differently doesn't go out by itself.
    if (job.auto && (job.result || job.error)) job.auto.phase = 'manual';
    Object.assign(job, { status: 'queued', acked: false, error: null });
    await this.jobs.touch(job);
    this.#runner.queue(job);
    return { ok: true, job };
  }

  /** Also what was put off. */
  runWaiting(): void {
    this.#runner.queue(...this.jobs.list.filter(({ status }) => status === 'queued').toReversed());
  }

  /** Somebody has seen the warnings and lets them pass. */
  async ack(id: string): Promise<{ ok: boolean; reason?: 'needs_choice' }> {
    const job = await this.find(id);
    if (!job) return { ok: false };
    if (needsChoice(job.result?.warnings)) return { ok: false, reason: 'needs_choice' };
    job.acked = true;
    if (job.status === 'review') job.status = 'ready';
    await this.jobs.touch(job);
    return { ok: true };
  }

  async hold(id: string): Promise<{ ok: boolean }> {
    const job = await this.find(id);
    if (!job || job.status === 'running') return { ok: false };
    job.status = 'held';
    await this.jobs.touch(job);
    return { ok: true };
  }

  async removeJob(id: string): Promise<{ ok: boolean }> {
    const job = await this.find(id);
    if (!job || job.status === 'running') return { ok: false };
    // An input that stays in its watched folder would come back as a new job, and be printed twice.
    if (!(await this.auto.archiveInput(job))) return { ok: false };
    await this.jobs.remove(job);
    return { ok: true };
  }

  async find(id: string): Promise<ImposeJob | undefined> {
    await this.loaded();
    return this.jobs.find(id);
  }

  /** What the last run of the application left undone is done now. */
  async #load(): Promise<void> {
    await this.jobs.load();
    const unfinished = this.jobs.list.filter(({ status }) => status === 'running' || status === 'queued');
    if (unfinished.length > 0) await this.presets.read(); // Without them they would all fail.
    const ended = this.jobs.list.filter((job) => !unfinished.includes(job) && job.status !== 'held');
    for (const job of unfinished) job.status = 'queued';
    this.#runner.queue(...unfinished);
    for (const job of ended) this.auto.goOn(job);
  }
}

function withChanges(overrides: ImposeOverrides, changes: NonNullable<JobPatch['overrides']>): ImposeOverrides {
  const { sizeChoice, annots, trim, rotate1, numbers, sheetRotated, creep } = changes;
  const isKnown = (known: readonly unknown[], value: unknown) => value === null || known.includes(value);
  const sound = {
    ...{ trim, rotate1, numbers, sheetRotated, creep },
    sizeChoice: isKnown(SIZE_CHOICES, sizeChoice) ? sizeChoice : undefined,
    annots: isKnown(ANNOTS_CHOICES, annots) ? annots : undefined,
  };
  const given = Object.entries(sound).filter(([, value]) => value !== undefined);
  const changed = Object.entries({ ...overrides, ...Object.fromEntries(given) });
  return Object.fromEntries(changed.filter(([, value]) => value !== null));
}

function soundChoices(choices: Record<string, unknown>): Record<string, string> {
  const sound = Object.entries(choices).filter(([page, choice]) => /^\d+$/.test(page) && typeof choice === 'string');
  return Object.fromEntries(sound) as Record<string, string>;
}

async function readLayout(path: string | null | undefined): Promise<ImposeLayout | null> {
  try {
    return JSON.parse((path && (await readText(path))) || 'null');
  } catch {
    return null; // The sheets can be looked at without it.
  }
}
