import { mkdir, rm, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { isWithinReach } from '../../node/askFolder.ts';
import { fileExists, renameWhenFree } from '../../node/files.ts';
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
import { codeOf } from './errorCode.ts';
import type { ImposeService } from './ImposeService.ts';
import { type ImposeRun, imposeFont, runImpose } from './runImpose.ts';

const ENGINE_TIMEOUT_MS = 5 * 60_000;
/** Behind the name of a file that the engine is still writing. */
const PART = '.part';

type Outcome = { method: string } & ({ result: ImposeJobResult } | { error: string });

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
    job.status = 'running'; // From this moment on nobody holds or removes it.
    this.#runToItsEnd(job);
  }

  async #runToItsEnd(job: ImposeJob): Promise<void> {
    const { auto, jobs, turns } = this.service;
    await turns.run(job.id, async () => {
      if (!jobs.find(job.id)) return; // Before its turn came, its file was replaced.
      const outcome = await this.#run(job);
      if (await auto.isReplaced(job)) {
        job.result = null; // Half of what was read may be of the other file.
        return auto.letGo(job);
      }
      if (couldNotRead(outcome) && (await auto.isAway(job))) job.status = 'queued';
      else this.#conclude(job, outcome);
    });
    const isOutdated = this.#isOutdated;
    [this.#running, this.#isOutdated] = [null, false];
    const isPutOff = job.status === 'queued';
    if (jobs.find(job.id)) {
      // Before anybody takes the result for what he has asked for.
      if (isOutdated && !isPutOff) await this.service.rerun(job.id);
      else await jobs.touch(job);
      // The next job doesn't wait for it: a share may be slow.
      if (!isOutdated && !isPutOff) auto.goOn(job);
    }
    this.#next();
  }

  async #run(job: ImposeJob): Promise<Outcome> {
    const { auto, jobs, logger } = this.service;
    let method = 'copy';
    try {
      await jobs.touch(job);
      if (job.auto?.copy) return { method, result: await auto.copyResult(job) };

      const { presets } = await this.service.presets.read();
      if (job.auto && !job.auto.selected) await auto.selectPreset(job, presets);
      // In place of a deleted preset comes the first one, which says then where the book goes, too.
      const preset = presets.find(({ id }) => id === job.presetId) ?? presets[0]!;
      Object.assign(job, { presetId: preset.id, presetName: preset.name });
      method = preset.method;
      return { method, ...(await this.#impose(job, preset, presets)) };
    } catch (error) {
      logger.warn('[ImposeService] 조판 오류:', job.id, codeOf(error));
      return { method, error: 'engine' };
    }
  }

  async #impose(job: ImposeJob, preset: ImposePreset, presets: readonly ImposePreset[]) {
    const { answer, output, layoutPath } = await this.#runEngine(job, preset);
    if (!answer.ok) return { error: answer.error };
    const { stats = {}, stops = [], detect = {}, creep } = answer;
    const warnings = [...(answer.warnings ?? []), ...ownWarnings(job, preset, answer)];
    const { auto } = this.service;
    const result: ImposeJobResult = {
      output,
      layoutPath,
      stats,
      warnings: job.auto ? await auto.warningsOf(job, { warnings, stats, stops, detect }, presets) : warnings,
      stops,
      detect,
      elapsedMs: answer.elapsed_ms ?? null,
      at: new Date().toISOString(),
      ...(creep && { creep }),
    };
    return { result };
  }

  /** The earlier result can be looked at until the run has ended. After it, only what is of this run counts. */
  async #runEngine(job: ImposeJob, preset: ImposePreset) {
    const folder = this.service.jobs.folderOf(job.id);
    const [layoutFile, outputFile] = [join(folder, 'layout.json'), join(folder, 'output.pdf')];
    const [layoutPart, outputPart] = [layoutFile + PART, outputFile + PART];
    await mkdir(folder, { recursive: true });
    for (const part of [layoutPart, outputPart]) await rm(part, { force: true });

    const answer =
      !job.auto?.replaced && (await isWithinReach(job.srcPath))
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

    if (!answer.ok) for (const part of [layoutPart, outputPart]) await rm(part, { force: true });
    return { answer, layoutPath: await replaced(layoutFile), output: await replaced(outputFile) };
  }

  #conclude(job: ImposeJob, outcome: Outcome): void {
    const { logger, mediator } = this.service;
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
    const { status, source, result } = job;
    const creep = result?.creep && { creep_mm: result.creep.max_shift_mm };
    mediator.notification('SocketClientToServer', {
      type: 'QK.COMMON',
      action: 'feature_log',
      feature_key: 'impose',
      event: 'impose_run',
      item_count: result?.stats.sheets ?? 0,
      detail: { method: outcome.method, status, source, ...creep },
    });
  }
}

function couldNotRead(outcome: Outcome): boolean {
  return 'error' in outcome || outcome.result.stops.some(({ code }) => code === 'open_failed');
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

/** Puts what the run has written in the place of what the last one had; null when it has written nothing. */
async function replaced(file: string): Promise<string | null> {
  if (await fileExists(file + PART)) {
    await renameWhenFree(file + PART, file);
    return file;
  }
  await rm(file, { force: true }).catch(() => undefined); // Somebody still looks at it. No result names it any more.
  return null;
}
