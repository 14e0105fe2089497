import { mkdir, rm } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { isMissing } from '../../node/fileFaults.ts';
import { fileExists, renameWhenFree, replaceFile } from '../../node/files.ts';
import type { EngineCommands } from '../../shared/engineCommands.ts';
import { messageOf } from '../../shared/errors.ts';
import { isPdfFault } from '../../shared/partFaults.ts';
import type { Service } from '../base/Service.ts';
import { EngineEnded } from '../engine/EngineEnded.ts';
import { markOfCutLine } from '../svg/cutLineMarks.ts';
import { amendTicket } from './jobFolders.ts';

export interface Thumbnail {
  jobId: string;
  pdfPath: string;
  outputPath: string;
}

/** What the engine has found out while it drew one. */
export type DrawnPage = Pick<EngineCommands['pdf_thumb']['result'], 'fonts_missing'>;

/** Stands for whatever says nothing to a shop: the part lists know it, and the next start tries such a part again. */
const NO_REASON = 'PDF 변환 실패';

/**
 * Records how each thumbnail turned out. A failure leaves a marker file, so that nobody tries again for ever, and its
 * reason in the job database, so that the user sees it. The engine may still finish a thumbnail whose time was up:
 * a success always wins, whichever comes first.
 */
export class ThumbnailVerdicts {
  readonly #failures = new Map<string, { reason: string; markerWrite: Promise<void> }>();
  readonly #lateSuccesses = new Set<string>();

  constructor(private readonly service: Pick<Service, 'mediator' | 'logger'>) {}

  /** The thumbnail is drawn anew: an earlier success no longer counts. */
  expect(jobId: string): void {
    this.#lateSuccesses.delete(jobId);
  }

  /** The part lists warn of fonts that the PDF lacks, so these are on record before the thumbnail is there. */
  async succeedWith({ fonts_missing }: DrawnPage, thumbnail: Thumbnail): Promise<void> {
    const { jobId, pdfPath, outputPath } = thumbnail;
    try {
      await amendTicket(join(dirname(pdfPath), 'ticket.json'), { fonts_missing });
    } catch (error) {
      // If the part is being deleted or its record is damaged, nobody would read the warning.
      if (!isMissing(error) && !(error instanceof SyntaxError)) return this.fail(thumbnail, messageOf(error));
    }
    await renameWhenFree(drawnAs(outputPath), outputPath).catch(() => undefined);
    this.succeed(jobId);
  }

  succeed(jobId: string): void {
    this.service.mediator.notification('DB.COMPLETE_PDF_TO_PNG', { job_id: jobId });
  }

  fail(thumbnail: Thumbnail, error = ''): void {
    const { jobId } = thumbnail;
    const { mediator, logger } = this.service;
    logger.warn(`[PdfThumb] Job ${jobId} failed: ${error}`);
    const wasDeleted = error === 'ERR_PDF_NOT_FOUND';
    if (wasDeleted || this.#lateSuccesses.has(jobId)) return;
    const reason = isPdfFault(error) ? error : NO_REASON;
    const markerWrite = this.#writeMarker(thumbnail, reason);
    this.#failures.set(jobId, { reason, markerWrite });
    mediator.notification('DB.UPDATE_JOB_VERIFY_STATUS', {
      job_id: jobId,
      verify_status: 'fail',
      options_json: reason,
    });
    void markerWrite.then(() => this.#refreshLists());
  }

  /** Settles a thumbnail that the engine never reported, by how its run failed. */
  async settle(thumbnail: Thumbnail, failure: unknown): Promise<void> {
    if (await fileExists(thumbnail.outputPath)) return this.succeed(thumbnail.jobId);
    if (await fileExists(markerOf(thumbnail))) return;
    const brokeEngine = failure instanceof EngineEnded || /timeout/.test(messageOf(failure));
    if (brokeEngine) this.fail(thumbnail, 'ERR_PDF_TOO_COMPLEX');
    // An engine that could not even be started has not seen the file.
  }

  /** The engine has finished a thumbnail after its time was up. */
  async succeedLate(page: DrawnPage, thumbnail: Thumbnail): Promise<void> {
    const { jobId } = thumbnail;
    this.#lateSuccesses.add(jobId);
    try {
      await this.#withdrawFailure(thumbnail);
      await this.succeedWith(page, thumbnail);
      this.#refreshLists();
    } catch (error) {
      this.service.logger.warn(`[PdfThumb] The late thumbnail of job ${jobId} was not recorded: ${messageOf(error)}`);
    }
  }

  async #withdrawFailure(thumbnail: Thumbnail): Promise<void> {
    const { jobId } = thumbnail;
    const failure = this.#failures.get(jobId);
    if (!failure) return;
    this.#failures.delete(jobId);
    await failure.markerWrite; // It would make the marker again.
    await rm(markerOf(thumbnail), { force: true });

    const { mediator } = this.service;
    const job = await mediator.request('DB.GET_JOB_DATA', { job_id: jobId });
    const isStillOurs = job?.verify_status === 'fail' && job.options_json === failure.reason;
    if (!isStillOurs) return;
    const cutLine = join(dirname(thumbnail.outputPath), '..', 'svg', `${jobId}.svg`);
    mediator.notification('DB.UPDATE_JOB_VERIFY_STATUS', { job_id: jobId, ...(await markOfCutLine(cutLine)) });
  }

  async #writeMarker(thumbnail: Thumbnail, reason: string): Promise<void> {
    try {
      await mkdir(dirname(thumbnail.outputPath), { recursive: true });
      await replaceFile(markerOf(thumbnail), reason);
    } catch (error) {
      this.service.logger.warn(`[PdfThumb] Job ${thumbnail.jobId} has no failure marker: ${messageOf(error)}`);
    }
  }

  #refreshLists(): void {
    const { mediator } = this.service;
    mediator.notification('HOTFOLDER.GET_QUEUED_LIST', { receive: 'HOTFOLDER.RECEIVE_QUEUED_LIST' });
    mediator.notification('HOTFOLDER.GET_SHEET_QUEUED_LIST', { receive: 'HOTFOLDER.RECEIVE_SHEET_QUEUED_LIST' });
  }
}

/** Where the engine draws a thumbnail. It gets its name later: the next start draws each one that is missing. */
export const drawnAs = (outputPath: string) => `${outputPath}.new`;

const markerOf = ({ outputPath }: Thumbnail) => outputPath.replace(/\.png$/, '.failed');
