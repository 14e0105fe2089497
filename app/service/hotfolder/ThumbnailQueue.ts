import { join } from 'node:path';
import { fileExists } from '../../node/files.ts';
import type { EngineMessage, EnginePayload } from '../../shared/engineCommands.ts';
import { messageOf } from '../../shared/errors.ts';
import type { WatcherJobEvent } from '../../shared/jobs.ts';
import { answerWithin } from '../../shared/timeLimit.ts';
import type { Service } from '../base/Service.ts';
import { EngineEnded } from '../engine/EngineEnded.ts';
import { getDaemon, RequestExpired } from '../engine/pythonDaemon.ts';
import { spawnPython } from '../engine/spawnPython.ts';
import { type DrawnPage, drawnAs, type Thumbnail, ThumbnailVerdicts } from './ThumbnailVerdicts.ts';

const BATCH_SIZE = 10;
const WIDTH = 200;

const THUMB_JOB_TIMEOUT_MS = 30_000;
const THUMB_MIN_TIMEOUT_MS = 120_000;
/** How long the queue waits for a batch that passed its limit and that the engine still works on. */
const THUMB_LATE_WAIT_MS = 600_000;

/**
 * Draws the thumbnails of all hot folders, ten in one engine request, one request at a time. What a failed request
 * left unreported is tried once more, one by one and each in a process of its own, after everything that waits.
 */
export class ThumbnailQueue {
  readonly #waiting: Thumbnail[] = [];
  readonly #retries: Thumbnail[] = [];
  /** The jobs that wait, are being drawn, or will be tried again. */
  readonly #pending = new Set<string>();
  readonly #verdicts: ThumbnailVerdicts;
  #working: Promise<void> | null = null;

  constructor(private readonly service: Pick<Service, 'mediator' | 'logger'>) {
    this.#verdicts = new ThumbnailVerdicts(service);
  }

  /** False when the job is pending already. */
  add(thumbnail: Thumbnail): boolean {
    if (this.#pending.has(thumbnail.jobId)) return false;
    this.#pending.add(thumbnail.jobId);
    this.#verdicts.expect(thumbnail.jobId);
    this.#waiting.push(thumbnail);
    this.#working ??= this.#work();
    return true;
  }

  /** A part without a PDF gets its thumbnail elsewhere. */
  addArrival({ payload: { job_id, pdf, root_path } }: WatcherJobEvent): void {
    if (!pdf || !root_path) return;
    this.add({ jobId: job_id, pdfPath: pdf, outputPath: join(root_path, 'derived', 'thumbs', `${job_id}.png`) });
  }

  isPending(jobId: string): boolean {
    return this.#pending.has(jobId);
  }

  /** Resolves when nothing waits and nothing is being drawn. */
  async idle(): Promise<void> {
    while (this.#working) await this.#working;
  }

  async #work(): Promise<void> {
    while (this.#waiting.length > 0 || this.#retries.length > 0) {
      if (this.#waiting.length > 0) await this.#drawBatch(this.#waiting.splice(0, BATCH_SIZE));
      else while (this.#retries.length > 0) await this.#retry(this.#retries.shift()!);
    }
    this.#pending.clear(); // Whoever was forgotten on the way can be asked for again.
    this.#working = null;
  }

  async #drawBatch(batch: Thumbnail[]): Promise<void> {
    const { failure, unreported } = await this.#draw(batch, 'PdfThumb');
    if (!failure || this.#isClosing(failure)) return;
    const [only] = unreported;
    if (only && unreported.length === 1 && failure instanceof RequestExpired) await this.#settle(only, failure);
    else this.#retries.push(...unreported);

    // The engine takes one request at a time: another one would only wait behind this one.
    if (failure instanceof RequestExpired) {
      await answerWithin(THUMB_LATE_WAIT_MS, failure.lateDone).catch(() => undefined);
    }
  }

  async #retry(thumbnail: Thumbnail): Promise<void> {
    if (await fileExists(thumbnail.outputPath)) return this.#succeed(thumbnail.jobId); // It was reported late.
    const { failure, unreported } = await this.#draw([thumbnail], 'PdfThumb-Retry');
    if (failure && !this.#isClosing(failure) && unreported.length > 0) await this.#settle(thumbnail, failure);
  }

  /** The application has ended its engine: the next start draws what is left. */
  #isClosing(failure: unknown): boolean {
    if (!(failure instanceof EngineEnded && failure.onPurpose)) return false;
    this.#waiting.length = this.#retries.length = 0;
    return true;
  }

  async #draw(
    batch: Thumbnail[],
    label: 'PdfThumb' | 'PdfThumb-Retry',
  ): Promise<{ failure: unknown; unreported: Thumbnail[] }> {
    const unreported = new Map(batch.map((thumbnail) => [thumbnail.jobId, thumbnail]));
    const beingNoted: Promise<void>[] = [];
    const onMessage = ({ job_id = '', ok, error, ...page }: EngineMessage) => {
      const thumbnail = unreported.get(job_id);
      if (!thumbnail || ok === undefined) return;
      unreported.delete(job_id);
      this.#pending.delete(job_id);
      if (ok) beingNoted.push(this.#verdicts.succeedWith(page as DrawnPage, thumbnail));
      else this.#verdicts.fail(thumbnail, error);
    };
    const onLateMessage = ({ job_id, ok, ...page }: EngineMessage) => {
      const thumbnail = batch.find(({ jobId }) => jobId === job_id);
      if (thumbnail && ok) void this.#verdicts.succeedLate(page as DrawnPage, thumbnail);
    };
    const request = {
      payload: payloadOf(batch),
      timeout: Math.max(THUMB_MIN_TIMEOUT_MS, batch.length * THUMB_JOB_TIMEOUT_MS),
      onMessage,
    };

    let failure: unknown = null;
    try {
      const daemon = label === 'PdfThumb' ? getDaemon() : null;
      if (daemon?.isReady) await daemon.send({ ...request, onLateMessage }).promise;
      else await spawnPython({ ...request, label }).promise;
    } catch (error) {
      failure = error;
      this.service.logger.warn(`[${label}] ${unreported.size} of ${batch.length} unreported: ${messageOf(error)}`);
    }
    await Promise.all(beingNoted);
    return { failure, unreported: [...unreported.values()] };
  }

  #succeed(jobId: string): void {
    this.#pending.delete(jobId);
    this.#verdicts.succeed(jobId);
  }

  async #settle(thumbnail: Thumbnail, failure: unknown): Promise<void> {
    await this.#verdicts.settle(thumbnail, failure);
    this.#pending.delete(thumbnail.jobId);
  }
}

function payloadOf(batch: Thumbnail[]): EnginePayload<'pdf_thumb'> {
  const jobs = batch.map(({ jobId, pdfPath, outputPath }) => ({
    job_id: jobId,
    pdf_path: pdfPath,
    output_path: drawnAs(outputPath),
  }));
  return { type: 'pdf_thumb', jobs, width: WIDTH };
}
