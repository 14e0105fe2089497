import { basename } from 'node:path';
import { fileExists } from '../../node/files.ts';
import type { EngineMessage, EnginePayload } from '../../shared/engineCommands.ts';
import { messageOf } from '../../shared/errors.ts';
import type { JobRow } from '../../shared/jobs.ts';
import { KeyedQueue } from '../../shared/serial.ts';
import type { ServiceContext } from '../base/Service.ts';
import type { ServiceMediator } from '../base/ServiceMediator.ts';
import { EngineEnded, withSecondTry } from '../engine/EngineEnded.ts';
import { runEngineForEach } from '../engine/runEngine.ts';
import { jobFiles, queuedJobIds } from '../hotfolder/jobFolders.ts';
import { optionsOfProduct } from '../settings/optionsOfProduct.ts';
import { type CutLayerNames, cutLayerNames } from './cutLayers.ts';
import { isMarkedBad, type Mark, markOfSuccess, NO_CUT_LINE, takesCutLineFromPdf } from './cutLineMarks.ts';
import { forgetOutlines, measuredUnderOtherNames } from './partsToMeasure.ts';

const OUTLINES_EVERY_MS = 2000;

export interface WaitingParts {
  workPath: string;
  productType: 'keyring' | 'sticker';
}

export interface RunContext extends Required<ServiceContext> {
  flatten(workPath: string, onOutline: (message: EngineMessage) => void): Promise<unknown>;
  /** Another run of the same parts follows. */
  isRerunPending(): boolean;
}

/** One run over the parts of a work folder: their cut lines, their outlines, and a mark on those that got none. */
export class CutLineRun {
  /** Only these parts are judged: the ones that come in later belong to the next run. */
  readonly #scope = new Set<string>();
  readonly #recorded: Promise<void>[] = [];
  readonly #records = new KeyedQueue();
  /** How many of them had been there when outlines were last made. */
  #outlined = 0;
  #outlines: Promise<void> | null = null;

  constructor(
    private readonly parts: WaitingParts,
    private readonly context: RunContext,
  ) {}

  /** Never fails: what goes wrong is told on the bus. */
  async run(): Promise<void> {
    const { workPath, productType } = this.parts;
    for (const jobId of await queuedJobIds(workPath)) this.#scope.add(jobId);

    let finished: Promise<void> | undefined;
    let lastError = '';
    const payload = await this.#payload();
    await this.#forgetOtherNames(payload);
    const onStderr = (line: string) => {
      if (/error:|Error/.test(line)) lastError = line;
    };
    const convert = () =>
      runEngineForEach({ payload, label: `SVG Convert (${productType})`, timeout: 0, onStderr }, (message) => {
        if (message.job_id === 'complete') finished = this.#finish();
        else if (message.job_id) this.#recorded.push(this.#record(message.job_id, message));
      });
    // Parts become ready as they come, not only with the slowest of them.
    const meanwhile = setInterval(() => this.#makeOutlines(), OUTLINES_EVERY_MS);
    try {
      await withSecondTry(convert);
    } catch (failure) {
      if (failure instanceof EngineEnded && failure.onPurpose) return; // The next start goes on.
      const error = failureText(lastError);
      this.context.serviceMediator.notification('SVG.PDF_TO_SVG_ERROR', { productType, error });
      this.#makeOutlines();
    } finally {
      clearInterval(meanwhile);
    }
    await finished;
    await this.#outlines;
  }

  /** A sheet that is being nested keeps the outlines with which it began; its parts have their turn after it. */
  async #forgetOtherNames(names: CutLayerNames): Promise<void> {
    const { workPath } = this.parts;
    const status = await this.context.serviceMediator.request('GetNestingStatus');
    if (status?.isNesting) return;
    await forgetOutlines(workPath, await measuredUnderOtherNames(workPath, names));
  }

  /** For the cut lines that have been drawn since the last time. */
  #makeOutlines(): void {
    if (this.#outlines || this.#recorded.length === this.#outlined) return;
    this.#outlined = this.#recorded.length;
    this.#outlines = this.#flatten()
      .catch((error) => this.context.logger.warn(`[SvgService] Some outlines have to wait: ${messageOf(error)}`))
      .finally(() => {
        this.#outlines = null;
      });
  }

  /** An outline makes a part ready, so its mark must be on record before. */
  async #flatten(): Promise<void> {
    await Promise.all(this.#recorded);
    await this.context.flatten(this.parts.workPath, ({ filename, ok, error }) => {
      // Without an outline the part would be in preparation for ever.
      if (ok === false) void this.#record(basename(String(filename), '.svg'), { ok, error });
      else this.#refreshList();
    });
  }

  async #payload(): Promise<EnginePayload<'pdf_to_svg'>> {
    const { workPath, productType } = this.parts;
    const { nestOptions } = await optionsOfProduct(productType);
    const { nestRatio, cutlineFallbackImageArea, cutlineFallbackDpi } = nestOptions;
    return {
      type: 'pdf_to_svg',
      hotfolder_dir: workPath,
      ratio: nestRatio,
      ...(await cutLayerNames(productType)),
      size: '600x400',
      fallback_image_area: productType !== 'sticker' && cutlineFallbackImageArea !== false,
      image_area_dpi: cutlineFallbackDpi || 300,
    };
  }

  /** What is said last of a part counts: a second try may report it again. */
  #record(jobId: string, message: EngineMessage): Promise<void> {
    this.#scope.add(jobId);
    return this.#records.run(jobId, async () => {
      try {
        if (message.ok) await this.#recordCutLine(jobId, message);
        else if (message.ok === false) await this.#recordFailure(jobId, message.error ?? '');
      } catch (error) {
        this.context.logger.warn(`[SvgService] Job ${jobId} keeps its mark: ${messageOf(error)}`);
      }
    });
  }

  async #recordCutLine(jobId: string, message: EngineMessage): Promise<void> {
    const job = await this.#job(jobId);
    const hasThumbnailFailed = await fileExists(jobFiles(this.parts.workPath, jobId).thumbFailure);
    const source = message['cutline_source'] === 'image_area' ? 'image_area' : 'layer';
    const mark = markOfSuccess(job, source, hasThumbnailFailed);
    if (mark && mark.verify_status !== (job?.verify_status ?? '')) this.#mark(jobId, mark);
    // A cut line that is on record has its mark, also after a crash.
    this.context.serviceMediator.notification('SVG.COMPLETE_PDF_TO_SVG', { ...message, job_id: jobId });
  }

  async #recordFailure(jobId: string, error: string): Promise<void> {
    const reason = error.startsWith('ERR_') ? error : NO_CUT_LINE;
    if (!(await this.#isJudged(jobId))) return;
    const job = await this.#job(jobId);
    if (!job || !isMarkedBad(job)) this.#mark(jobId, { verify_status: 'fail', options_json: reason });
    this.#refreshList();
  }

  async #finish(): Promise<void> {
    try {
      await this.#outlines;
      await this.#flatten();
      await this.#markMissing();
      // Only the last of several runs ends the window's wait.
      this.#refreshList({ svgConvertComplete: !this.context.isRerunPending() });
      if (this.parts.productType !== 'sticker') {
        this.context.serviceMediator.notification('HOTFOLDER.CHECK_MISSING_THUMBS');
      }
    } catch (error) {
      this.context.logger.error(`[SvgService] The outlines were not finished: ${messageOf(error)}`);
    }
  }

  /** Parts that the engine passed over without a word. */
  async #markMissing(): Promise<void> {
    const { workPath } = this.parts;
    for (const jobId of await queuedJobIds(workPath)) {
      if (!this.#scope.has(jobId) || (await fileExists(jobFiles(workPath, jobId).svg))) continue;
      if (!(await this.#isJudged(jobId))) continue;
      const job = await this.#job(jobId);
      if (job && !isMarkedBad(job)) this.#mark(jobId, { verify_status: 'fail', options_json: NO_CUT_LINE });
    }
  }

  async #isJudged(jobId: string): Promise<boolean> {
    return this.parts.productType !== 'sticker' || takesCutLineFromPdf(this.parts.workPath, jobId);
  }

  #job(jobId: string): Promise<JobRow | null> {
    return this.context.serviceMediator.request('DB.GET_JOB_DATA', { job_id: jobId });
  }

  #mark(jobId: string, mark: Mark): void {
    this.context.serviceMediator.notification('DB.UPDATE_JOB_VERIFY_STATUS', { job_id: jobId, ...mark });
  }

  #refreshList(flags: { svgConvertComplete?: boolean } = {}): void {
    refreshList(this.context.serviceMediator, this.parts.productType, flags);
  }
}

export function refreshList(
  bus: ServiceMediator,
  productType: WaitingParts['productType'],
  flags: { svgConvertComplete?: boolean } = {},
): void {
  if (productType === 'sticker') {
    bus.notification('HOTFOLDER.GET_STICKER_QUEUED_LIST', { receive: 'HOTFOLDER.RECEIVE_STICKER_QUEUED_LIST' });
  } else {
    bus.notification('HOTFOLDER.GET_QUEUED_LIST', { receive: 'HOTFOLDER.RECEIVE_QUEUED_LIST', ...flags });
  }
}

/** What the part list shows when the engine gave up. */
function failureText(lastError: string): string {
  if (/WinError 1455|페이징 파일/.test(lastError)) {
    return '시스템 메모리가 부족하여 PDF 변환에 실패했습니다. 다른 프로그램을 종료한 후 다시 시도해 주세요.';
  }
  return lastError ? `PDF→SVG 변환 실패: ${lastError}` : 'PDF→SVG 변환 중 오류가 발생했습니다.';
}
