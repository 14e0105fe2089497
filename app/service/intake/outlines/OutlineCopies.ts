import { basename, join } from 'node:path';
import { checkCopyDest } from '../../../node/copyDestination.ts';
import { runtime } from '../../../node/runtime.ts';
import type { IntakeChannels, OutlineFolders, OutlinePathStatus, OutlineRow } from '../../../shared/channels/index.ts';
import type { EngineMessage } from '../../../shared/engineCommands.ts';
import { messageOf } from '../../../shared/errors.ts';
import { isDirectIntake } from '../../../shared/intake/directIntake.ts';
import { outlineName } from '../../../shared/intake/madeNames.ts';
import { intakeRow } from '../../../shared/intake/orderRow.ts';
import { OUTLINE_MAX_PAGES, type OutlineStatus, outlineDestOf } from '../../../shared/intake/outlineCopies.ts';
import { buildTag, getBuildInfo } from '../../base/buildInfo.ts';
import { serviceRegistry } from '../../base/ServiceRegistry.ts';
import type { SendChange } from '../archives/refreshArchiveRecord.ts';
import { directBase } from '../direct/directFolders.ts';
import type { IntakeCore } from '../IntakeCore.ts';
import { outlinePartialPages } from '../jobs/outlineSummary.ts';
import type { ResultJob } from '../jobs/resultRecord.ts';
import { refResultKey } from '../records/keys.ts';
import type { InspectionOrder } from '../steps.ts';
import { recordOutline, reportOutline } from './noteOutline.ts';
import { OutlineChip } from './OutlineChip.ts';
import { OutlineEngine, outlineDeadlineS } from './OutlineEngine.ts';
import { OutlineLog } from './OutlineLog.ts';
import { type OutlinedFile, type OutlineEvent, type OutlineOutcome, OutlineQueue } from './OutlineQueue.ts';
import { outlinePathConflict, outlineRelDir } from './outlineFolders.ts';
import { outlineProgressFields, outlineState, outlineSummary } from './outlineSummary.ts';
import { removeOldVariant } from './removeOldVariant.ts';

/** Progress within one phase is written down at most that often. */
const PROGRESS_MS = 2000;

export interface FileToOutline {
  /** What is printed. */
  src: string;
  pages: number;
  /** See `outlineSubstitute`. */
  substitute: boolean;
  /** None where inspection is off. */
  inspection: { recordPath: string; inspectedAt: string } | null;
}

/** Copies of print files in which all text is outlines, so that no program needs their fonts. */
export class OutlineCopies {
  readonly #queue: OutlineQueue;
  readonly #engine: OutlineEngine;
  readonly #chip: OutlineChip;
  readonly #log: OutlineLog;
  #written = { key: '', at: 0 };
  #build: string | null | undefined;

  constructor(
    private readonly core: IntakeCore,
    private readonly sendChange: SendChange,
  ) {
    const folder = join(runtime().userDataDir, 'intake-outline');
    this.#log = new OutlineLog(folder, core.logger);
    this.#engine = new OutlineEngine(core.logger);
    this.#queue = new OutlineQueue(
      {
        folder,
        settings: async () => {
          const settings = await core.readSettings();
          return { on: settings.outlineCopy, dest: outlineDestOf(settings) };
        },
        make: async (input, output, { deadlineS }, onProgress) => {
          const { outlineGateWorkers } = await core.settings();
          const gate_workers = outlineGateWorkers;
          return this.#engine.make({ input, output, deadline_s: deadlineS, gate_workers, onProgress });
        },
        isBusy: () => core.jobs.busy,
        heard: (file, event) => this.#heard(file, event),
      },
      core.logger,
    );
    this.#chip = new OutlineChip(core, () => this.#queue.items);
    core.queuedOutlines = (key) => {
      const ofRecord = this.#queue.items?.filter(({ meta }) => meta.resultKey === key);
      return ofRecord ? new Set(ofRecord.map(({ meta }) => meta.fileName)) : null;
    };
  }

  async start(): Promise<void> {
    await this.#queue.start().catch((error) => {
      this.core.logger.warn('[R2Service] 아웃라인 대기열 시작 실패:', messageOf(error));
    });
  }

  stop(): void {
    this.#queue.stop();
  }

  /** For a file with which everything else has been done. Nobody waits for it, and it never fails. */
  async queue(
    { ref, targetDir, policy }: Pick<InspectionOrder, 'ref' | 'targetDir' | 'policy'>,
    { src, pages, substitute, inspection }: FileToOutline,
  ): Promise<void> {
    const { core } = this;
    try {
      // Settings that can't be read for a moment switch nothing off: the queue looks at them again.
      const settings = await core.readSettings().catch(() => null);
      if (settings?.outlineCopy === false) return;
      const file: OutlinedFile = {
        resultKey: refResultKey(ref),
        fileName: ref.file,
        folder: targetDir,
        substitute,
        deadlineS: outlineDeadlineS(pages),
        maxPages: OUTLINE_MAX_PAGES,
        ...inspection,
      };
      this.#chip.noteBatch(file, core.jobs.batchIdOf(ref.fileKey));
      const base = settings && (isDirectIntake(ref.intake) ? directBase(settings) : settings.savePath);
      const isGathered = base !== null && outlineDestOf(settings) !== '';
      const place = isGathered ? { relDir: outlineRelDir(base, targetDir) } : { destDir: targetDir };
      const order = { src, srcBase: policy.baseDir, name: outlineName(basename(src)), ...place, meta: file };
      const status = await this.#queue.enqueue(order);
      core.logger.log('[R2Service] 아웃라인 사본 대기열:', { status });
    } catch (error) {
      core.logger.warn('[R2Service] 아웃라인 사본 대기열에 넣지 못함:', messageOf(error));
    }
  }

  // ---- What comes of them ------------------------------------------------------------------------

  async #heard(file: OutlinedFile, event: OutlineEvent): Promise<void> {
    switch (event.type) {
      case 'queued': {
        const { substitute, deadlineS } = file;
        this.#chip.notePartial(file, null);
        await this.#patch(file, {
          state: 'queued',
          queuedAt: Date.now(),
          startedAt: null,
          endedAt: null,
          phase: null,
          progress: null,
          summary: { substitute, deadlineS },
        });
        break;
      }
      case 'start':
        this.#written = { key: '', at: 0 };
        this.#chip.showProgress(null, null);
        await this.#patch(file, {
          state: 'running',
          startedAt: Date.now(),
          phase: null,
          progress: null,
          summary: { waitMs: event.waitMs },
        });
        break;
      case 'progress':
        if (!(await this.#showProgress(file, event.progress))) return;
        break;
      default:
        await this.#noteOutcome(file, event);
        return;
    }
    this.#chip.send();
  }

  /** False: the same was written a moment ago. */
  async #showProgress(file: OutlinedFile, message: EngineMessage): Promise<boolean> {
    const { phase, progress, key } = outlineProgressFields(message);
    const now = performance.now();
    if (key === this.#written.key && now - this.#written.at < PROGRESS_MS) return false;
    this.#written = { key, at: now };
    this.#chip.showProgress(phase, progress);
    await this.#patch(file, { state: 'running', phase, progress });
    return true;
  }

  async #noteOutcome(file: OutlinedFile, outcome: OutlineOutcome): Promise<void> {
    const { core } = this;
    this.#build ??= buildTag(getBuildInfo().tool);
    const summary = outlineSummary(outcome, file, this.#build);
    const state = outlineState(outcome);
    if (summary.path) summary.replaced = await removeOldVariant(core, file, summary.path);
    await this.#patch(file, { state, endedAt: Date.now(), phase: null, progress: null, summary });
    this.#chip.notePartial(file, outlinePartialPages({ state, summary }));
    this.#chip.send();

    await reportOutline(core, file, summary);
    // A folder that stays away would fill the log.
    if (outcome.type !== 'retry' || outcome.attempts === 1) await this.#log.append(outcome.type, summary);
    if (summary.code !== 'off') await recordOutline(core, file, summary, this.sendChange);
  }

  #patch({ resultKey, fileName }: OutlinedFile, fields: Partial<ResultJob>): Promise<void> {
    return this.core.results.patchJob(resultKey, fileName, 'outline', fields);
  }

  // ---- What the window asks ----------------------------------------------------------------------

  status(): OutlineStatus {
    return this.#chip.status();
  }

  async row(key: string): Promise<OutlineRow | null> {
    const record = await this.core.results.load(key);
    if (isDirectIntake(record?.intake)) return { direct_id: record.intake.direct_id };
    return record?.submit_id ? intakeRow({ ...record.intake, submit_id: record.submit_id }) : null;
  }

  isSupported(): Promise<boolean> {
    return this.#engine.isSupported();
  }

  /** For a folder that is to gather the copies and is not saved yet. */
  async checkFolder({ dir, savePath, printCopyPath, imposePath }: OutlineFolders): Promise<OutlinePathStatus> {
    const imposition = await serviceRegistry
      .get('settings')
      ?.loadSettings('impose_auto')
      .catch(() => null);
    const conflict = outlinePathConflict(dir, {
      savePath,
      printCopyPath,
      imposePath,
      imposeWatch: imposition?.folder ?? '',
      imposeSingle: imposition?.singleFolder ?? '',
    });
    return conflict ? { status: 'conflict', ...conflict } : checkCopyDest(dir);
  }

  /** After the settings were saved. */
  async applySettings(): Promise<ReturnType<IntakeChannels['intake:outline:apply']>> {
    const { outlineCopy } = await this.core.readSettings();
    if (!outlineCopy) return { on: false, cleared: await this.#queue.clear() };
    await this.#queue.retryNow();
    return { on: true };
  }
}
