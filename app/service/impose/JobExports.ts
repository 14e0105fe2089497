import { isWithinReach } from '../../node/askFolder.ts';
import { checkCopyDest, createCopyDest } from '../../node/copyDestination.ts';
import { copyOver } from '../../node/deliverFile.ts';
import type { ExportAnswer, ExportFailure } from '../../shared/channels/impose.ts';
import type { ExportMode, ImposeJob } from '../../shared/impose/imposeJobs.ts';
import { copyName, outputFileName } from '../../shared/impose/outputNames.ts';
import type { ImposePreset } from '../../shared/impose/preset.ts';
import { needsChoice } from '../../shared/impose/warnings.ts';
import { SerialQueue } from '../../shared/serial.ts';
import { deliverCopy } from '../intake/delivery/deliverCopy.ts';
import { codeOf } from './errorCode.ts';
import type { ImposeService } from './ImposeService.ts';

interface ExportOptions {
  mode?: ExportMode;
  savePath?: string | null;
  /** Whoever exports has seen the warnings. */
  ack?: boolean;
  by?: 'manual' | 'auto';
}

/** Copies imposed books to where they are printed from. */
export class JobExports {
  /** A slow share gets one file at a time. */
  readonly #line = new SerialQueue();

  constructor(private readonly service: ImposeService) {}

  /** What is saved to a place of its own doesn't wait for the others. */
  async exportJob(id: string, options: ExportOptions = {}): Promise<ExportAnswer> {
    if (options.mode === 'save') return this.service.turns.run(id, () => this.exportNow(id, options));
    const job = await this.service.find(id);
    const goesByItself = job?.auto?.phase === 'auto';
    return this.inLine(id, async () => {
      const path = goesByItself && job?.exported?.path; // It has gone out meanwhile: one is enough.
      return path ? { ok: true, path } : this.exportNow(id, options);
    });
  }

  /** When all others before it are sent, and nothing else is being done with the job. */
  inLine<T>(id: string, task: () => Promise<T>): Promise<T> {
    return this.#line.run(() => this.service.turns.run(id, task));
  }

  async suggestedSaveName(id: string): Promise<string> {
    const job = await this.service.find(id);
    if (!job) return 'imposed.pdf';
    const preset = await this.#presetOf(job);
    return outputFileName(preset?.output.namePattern, job.fileName, preset?.name);
  }

  /** For whoever has waited in line. */
  async exportNow(id: string, { mode = 'folder', savePath, ack, by = 'manual' }: ExportOptions): Promise<ExportAnswer> {
    const refused = (reason: ExportFailure, code?: string) => ({ ok: false as const, reason, ...(code && { code }) });
    const { jobs, logger } = this.service;
    const job = await this.service.find(id);
    if (!job) return refused('not_found');
    const replaced = await this.#refusalOfReplaced(job);
    if (replaced) return refused(replaced);
    const output = job.result?.output;
    if (!output || willChange(job) || !(await isWithinReach(output))) return refused('no_output');
    if (job.status === 'review') {
      if (needsChoice(job.result?.warnings)) return refused('needs_choice');
      if (!ack) return refused('needs_ack');
      Object.assign(job, { acked: true, status: 'ready' });
      await jobs.touch(job);
    }

    let path: string;
    try {
      if (mode === 'save') {
        if (!savePath) return refused('no_path');
        await copyOver(output, savePath);
        path = savePath;
      } else {
        const target = await this.#targetOf(job);
        if ('reason' in target) return refused(target.reason);
        path = await this.#sendTo(target.folder, target.name, output, job);
      }
    } catch (error) {
      logger.warn('[ImposeService] 내보내기 실패:', id, codeOf(error));
      return refused((await this.#refusalOfReplaced(job)) ?? 'copy_failed', codeOf(error));
    }

    job.exported = { path, at: new Date().toISOString(), mode };
    delete job.sendingTo;
    if (mode === 'folder' && !willChange(job)) job.status = 'done';
    if (job.auto) Object.assign(job.auto, { exportedBy: by, phase: 'manual' });
    logger.info('[ImposeService] 내보냄:', id, mode, ...(job.auto ? [`auto=${job.auto.kind} by=${by}`] : []));
    // First of all it is stored: a file that leaves its folder unrecorded, or stays in it, would be sent twice.
    await jobs.touch(job);
    if (job.auto) await this.service.auto.exported(job);
    return { ok: true, path };
  }

  /** Null: the file of the job is what it was. Nobody has seen yet that its sheets are those of an earlier one. */
  async #refusalOfReplaced(job: ImposeJob): Promise<ExportFailure | null> {
    const { auto, jobs } = this.service;
    if (!(await auto.isReplaced(job))) return null;
    await auto.letGo(job);
    if (!jobs.find(job.id)) return 'not_found';
    return job.status === 'review' ? 'needs_ack' : null;
  }

  async #targetOf(job: ImposeJob): Promise<{ folder: string; name: string } | { reason: ExportFailure }> {
    const preset = await this.#presetOf(job);
    const isCopy = Boolean(job.result?.copy);
    const chosen = isCopy ? await this.service.auto.folders.singleFolder() : preset?.output.folder;
    const folder = chosen?.trim();
    if (!folder) return { reason: 'no_folder' };
    if ((await checkCopyDest(folder)).status !== 'ok') {
      // A share that is not connected must not be replaced by a new folder on this computer.
      if (/^[\\/]{2}/.test(folder)) return { reason: 'folder_missing' };
      if ((await createCopyDest(folder)).status !== 'ok') return { reason: 'folder_create_failed' };
    }
    return {
      folder,
      name: isCopy ? copyName(job.fileName) : outputFileName(preset?.output.namePattern, job.fileName, preset?.name),
    };
  }

  /** A copy that the application has finished before it ended, and never noted, is not made again. */
  async #sendTo(folder: string, name: string, output: string, job: ImposeJob): Promise<string> {
    let hasBegun = false;
    const begins = async (dest: string) => {
      hasBegun = true;
      job.sendingTo = dest;
      await this.service.jobs.touch(job);
    };
    const isWhole = async () => !(await this.service.auto.isReplaced(job));
    try {
      return (await deliverCopy(folder, { src: output, name, begins, begun: job.sendingTo, isWhole })).dest;
    } catch (error) {
      if (hasBegun) delete job.sendingTo; // Nothing of it is left there. What lies there later is another's.
      throw error;
    }
  }

  async #presetOf({ presetId }: ImposeJob): Promise<ImposePreset | undefined> {
    return (await this.service.presets.read()).presets.find(({ id }) => id === presetId);
  }
}

/** Somebody wants it different from what is there; he may have said so while it went out. */
const willChange = ({ status }: ImposeJob) => status === 'queued' || status === 'running';
