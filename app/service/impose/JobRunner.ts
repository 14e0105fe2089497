import { mkdir, rm, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { presetSizeMismatch } from '../../shared/impose/bookSizes.ts';
import { effectiveCreep } from '../../shared/impose/creep.ts';
import { toEnginePreset } from '../../shared/impose/enginePreset.ts';
import type {
  ImposeAnswer,
  ImposeLayout,
  ImposeStop,
  ImposeWarning,
  PageChoice,
} from '../../shared/impose/imposeCommand.ts';
import type { ImposeJob, ImposeJobResult } from '../../shared/impose/imposeJobs.ts';
import { withoutPdf } from '../../shared/impose/outputNames.ts';
import type { ImposePreset } from '../../shared/impose/preset.ts';
import { needsAck } from '../../shared/impose/warnings.ts';
import { fileExists, moveOver } from '../base/files.ts';
import { codeOf } from './errorCode.ts';
import type { ImposeService } from './ImposeService.ts';
import { type ImposeRun, imposeFont, runImpose } from './runImpose.ts';

const ENGINE_TIMEOUT_MS = 5 * 60_000;

/** Takes the jobs that wait one by one. */
export class JobRunner {
  #waiting: string[] = [];
  #running: ImposeJob | null = null;
  /** The job that runs has been changed: what comes of it answers yesterday's wishes. */
  #isOutdated = false;

  constructor(private readonly service: ImposeService) {}

  queue(...jobs: ImposeJob[]): void {
    this.#waiting.push(...jobs.map(({ id }) => id).filter((id) => !this.#waiting.includes(id)));
    this.#next();
  }

  /** False: it isn't running. */
  runAgain(job: ImposeJob): boolean {
    if (this.#running !== job) return false;
    this.#isOutdated = true;
    return true;
  }

  #next(): void {
    if (this.#running) return;
    const { jobs } = this.service;
    // Whatever was removed or held since has left the line.
    this.#waiting = this.#waiting.filter((id) => jobs.find(id)?.status === 'queued');
    const job = jobs.find(this.#waiting.shift() ?? '');
    if (!job) return;
    this.#running = job;
    this.#runToItsEnd(job);
  }

  async #runToItsEnd(job: ImposeJob): Promise<void> {
    const { logger } = this.service;
    try {
      await this.#run(job);
    } catch (error) {
      logger.warn('[ImposeService] 조판 오류:', job.id, codeOf(error));
      await this.#conclude(job, { error: 'engine' }, '');
    }
    // The result stands, whatever becomes of the file after it.
    await this.#sendOn(job).catch((error) => {
      logger.warn('[ImposeService] 자동 연결 마무리 실패:', job.id, codeOf(error));
    });
    const isOutdated = this.#isOutdated;
    [this.#running, this.#isOutdated] = [null, false];
    if (isOutdated) await this.service.rerun(job.id);
    this.#next();
  }

  /** What a person has changed meanwhile waits for him, and does not go out as it was. */
  async #sendOn(job: ImposeJob): Promise<void> {
    if (this.#isOutdated && job.auto) job.auto.phase = 'manual';
    else await this.service.auto.afterRun(job);
  }

  async #run(job: ImposeJob): Promise<void> {
    const { auto, jobs } = this.service;
    const { presets } = await this.service.presets.read();
    job.status = 'running';
    await jobs.touch(job);
    if (job.auto?.copy) return this.#conclude(job, { result: await auto.copyResult(job) }, 'copy');
    if (job.auto && !job.auto.selected) await auto.selectPreset(job, presets);

    const preset = presets.find(({ id }) => id === job.presetId) ?? presets[0]!;
    job.presetName = preset.name;
    const answer = await this.#impose(job, preset);
    if (!answer.ok) return this.#conclude(job, answer, preset.method);

    const { stats = {}, stops = [], detect = {}, creep } = answer;
    const warnings = [...(answer.warnings ?? []), ...ownWarnings(job, preset, answer)];
    const result: ImposeJobResult = {
      output: await present(this.#fileOf(job, 'output.pdf')),
      layoutPath: await present(this.#fileOf(job, 'layout.json')),
      stats,
      warnings: job.auto ? await auto.warningsOf(job, { warnings, stats, stops, detect }, presets) : warnings,
      stops,
      detect,
      elapsedMs: answer.elapsed_ms ?? null,
      at: new Date().toISOString(),
      ...(creep && { creep }),
    };
    await this.#conclude(job, { result }, preset.method);
  }

  /** The earlier result can be looked at until the run has ended. After it, nothing is left that isn't of this run. */
  async #impose(job: ImposeJob, preset: ImposePreset): Promise<ImposeRun<ImposeAnswer>> {
    const files = ['layout.json', 'output.pdf'].map((name) => this.#fileOf(job, name));
    const [layoutPart, outputPart] = files.map((file) => `${file}.part`) as [string, string];
    await mkdir(this.service.jobs.folderOf(job.id), { recursive: true });
    for (const part of [layoutPart, outputPart]) await rm(part, { force: true });

    const answer = (await fileExists(job.srcPath))
      ? await runImpose(
          {
            type: 'impose',
            input: job.srcPath,
            output: outputPart,
            layout_path: layoutPart,
            preset: toEnginePreset(preset, job.overrides),
            choices: job.choices as Record<string, PageChoice>,
            font_path: imposeFont(),
            file_label: withoutPdf(job.fileName),
          },
          'Impose',
          ENGINE_TIMEOUT_MS,
        )
      : await answerForMissingBook(layoutPart);

    for (const file of files) {
      if (answer.ok && (await fileExists(`${file}.part`))) await moveOver(file, `${file}.part`);
      else for (const old of [file, `${file}.part`]) await rm(old, { force: true });
    }
    return answer;
  }

  async #conclude(
    job: ImposeJob,
    outcome: { result: ImposeJobResult } | { error: string },
    method: string,
  ): Promise<void> {
    const { jobs, logger, mediator } = this.service;
    if ('error' in outcome) {
      Object.assign(job, { status: 'failed', error: outcome.error, result: null });
      logger.warn('[ImposeService] 조판 실패:', job.id, outcome.error);
    } else {
      const { result } = outcome;
      Object.assign(job, { status: statusAfter(result, job.acked), error: null, exported: null, result });
      const { stats, warnings, stops, elapsedMs } = result;
      const counts = `faces=${stats.faces ?? 0} warnings=${warnings.length} stops=${stops.length} ms=${elapsedMs ?? 0}`;
      logger.info('[ImposeService] 조판:', job.id, job.status, counts);
    }
    const creep = job.result?.creep;
    mediator.notification('SocketClientToServer', {
      type: 'QK.COMMON',
      action: 'feature_log',
      feature_key: 'impose',
      event: 'impose_run',
      item_count: job.result?.stats.sheets ?? 0,
      detail: { method, status: job.status, source: job.source, ...(creep && { creep_mm: creep.max_shift_mm }) },
    });
    await jobs.touch(job);
  }

  #fileOf({ id }: ImposeJob, name: string): string {
    return join(this.service.jobs.folderOf(id), name);
  }
}

function statusAfter({ stops, warnings }: ImposeJobResult, isAcked: boolean): ImposeJob['status'] {
  if (stops.length > 0) return 'stopped';
  return !isAcked && needsAck(warnings) ? 'review' : 'ready';
}

/** What the engine can't know. */
function ownWarnings(
  { overrides }: ImposeJob,
  preset: ImposePreset,
  { creep, stops, detect }: Partial<ImposeAnswer>,
): ImposeWarning[] {
  const wantsCreep = preset.method === 'saddle' && effectiveCreep(preset.saddle.creep, overrides.creep).enabled;
  const isLost = wantsCreep && !creep && !stops?.length;
  const mismatch = presetSizeMismatch(detect, preset, overrides);
  return [
    ...(isLost ? [{ code: 'creep_not_applied', level: 'review' as const, pages: [], values: {} }] : []),
    ...(mismatch ? [mismatch] : []),
  ];
}

async function answerForMissingBook(layoutPath: string): Promise<ImposeRun<ImposeAnswer>> {
  const stop: ImposeStop = { code: 'open_failed', page: null, options: [], values: { reason: 'missing' } };
  const layout: Partial<ImposeLayout> = { sheets: [], stops: [stop], warnings: [] };
  await writeFile(layoutPath, JSON.stringify({ ...layout, stats: {} }));
  return { ok: true, stops: [stop] };
}

const present = async (file: string) => ((await fileExists(file)) ? file : null);
