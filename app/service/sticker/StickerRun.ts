/*
 * Sends the pictures of a work folder through the engine in batches and turns the replies into job
 * marks, progress messages and finished stickers. A picture can be reported twice, first without
 * its background and then with its cut line, and it stays open until a failure or the cut line
 * settles it. The open pictures decide what a batch still has to ask for and what is marked as
 * broken off at the end. Finishing a sticker overlaps with the engine's work, and the run waits
 * for it before it ends.
 */
import type { EnginePayload } from '../../shared/engineCommands.ts';
import type { StickerProgress } from '../../shared/mediator/events.ts';
import type { StickerReply } from '../../shared/sticker/stickerCommands.ts';
import type { Service } from '../base/Service.ts';
import { serviceMediator } from '../base/ServiceMediator.ts';
import { serviceRegistry } from '../base/ServiceRegistry.ts';
import { runEngineForEach } from '../engine/runEngine.ts';
import { resolveVerifiedProfile } from '../icc/outputProfiles.ts';
import type { StickerDelivery } from './StickerDelivery.ts';
import { settlePictures } from './settlePictures.ts';
import { backgroundOptions, type StickerOptions, stickerOptions } from './stickerOptions.ts';

/**
 * Given with each engine request, so it applies to a batch and not to the whole run.
 */
const REQUEST_LIMIT_MS = 600_000;
const LIST_REFRESH_MS = 5000;

type Request = Omit<EnginePayload<'sticker_full_pipeline'>, 'jobs'>;
/**
 * Picks the reply variant by phase and outcome, so the handlers below can read the fields of their
 * own case without checks.
 */
type Reply<Phase extends StickerReply['phase'], Ok extends boolean> = Extract<StickerReply, { phase: Phase; ok: Ok }>;

/** One run over the pictures of a work folder: each becomes a sticker, or the list says why it did not. */
export class StickerRun {
  /** The pictures of which the engine has not said yet what became of them. */
  readonly #open: Set<string>;
  /**
   * A set, so a picture whose background is reported twice counts once in the progress.
   */
  readonly #withoutBackground = new Set<string>();
  /**
   * The reply handler does not wait for these; run does.
   */
  readonly #beingFinished: Promise<void>[] = [];
  /**
   * Pictures that can still become stickers: a failure lowers this number and leaves the finished
   * count alone.
   */
  #total: number;
  #finished = 0;
  #hasToldOfModel = false;
  /**
   * Set in run before the first engine request; the reply handlers rely on it.
   */
  #options!: StickerOptions;

  constructor(
    private readonly workPath: string,
    private readonly jobIds: readonly string[],
    private readonly delivery: StickerDelivery,
    private readonly service: Pick<Service, 'mediator' | 'logger'>,
  ) {
    this.#open = new Set(jobIds);
    this.#total = jobIds.length;
  }

  /** Fails only when the application has ended the engine. */
  async run(): Promise<void> {
    this.#tell({ status: 'start', total: this.#total });
    const settings = serviceRegistry.get('settings')?.loadSettings('sticker_nesting_options');
    // Settings that are missing or cannot be read arrive here as null and do not stop the run.
    this.#options = stickerOptions((await settings?.catch(() => null)) ?? null);
    const request = await this.#request();
    try {
      // With 7 pictures and 3 at once, the batches start at 0, 3 and 6, and the last holds one
      // picture.
      for (let first = 0; first < this.jobIds.length; first += this.#options.atOnce) {
        const pictures = this.jobIds.slice(first, first + this.#options.atOnce);
        await settlePictures(
          () => pictures.filter((jobId) => this.#open.has(jobId)),
          (jobIds) => this.#runEngine(request, jobIds),
          this.service.logger,
        );
      }
    } finally {
      // Also when the engine was ended: stickers already being finished get their record before
      // the error goes on.
      await Promise.all(this.#beingFinished);
    }
    // An error from the loop passes this line by, so pictures left open by an ended engine get no
    // failure mark.
    if (this.#open.size > 0) this.#leaveToNextRun();
  }

  /** No engine got these pictures done: nobody shall wait for them. */
  #leaveToNextRun(): void {
    this.service.logger.warn(`[Sticker] ${this.#open.size} pictures have to wait for the next run`);
    for (const jobId of this.#open) this.#mark(jobId, 'fail', 'ERR_BROKEN_OFF');
    this.#refreshList();
    // Told without comparing the counters, as the open pictures are still in the total: with 5
    // pictures, 3 finished and 2 open, 3 would never reach 5.
    this.#tell({ status: 'complete' });
  }

  async #request(): Promise<Request> {
    const profile = await resolveVerifiedProfile('freecut');
    return {
      type: 'sticker_full_pipeline',
      hotfolder: this.workPath,
      cutline_option: this.#options.cutLine,
      kiss_cut_option: this.#options.kissCut,
      ...(profile && { iccFilePath: profile.path }),
      sRGBPath: serviceMediator.iccPath('sRGB2014.icc'),
      ...backgroundOptions(),
      model: this.#options.model,
    };
  }

  async #runEngine(request: Request, jobIds: readonly string[]): Promise<void> {
    const payload = { ...request, jobs: jobIds.map((job_id) => ({ job_id })) };
    await runEngineForEach({ payload, timeout: REQUEST_LIMIT_MS, label: 'Sticker Pipeline' }, (message) => {
      if (message.job_id) this.#onReply(message as StickerReply);
    });
  }

  #onReply(reply: StickerReply): void {
    // A removed background leaves the picture open because its cut line is still to come. Every
    // other reply is final, and a second final one finds the id gone and changes no counter.
    if (reply.phase === 'rembg' && reply.ok) this.#onBackgroundOff(reply.job_id);
    else if (!this.#open.delete(reply.job_id)) return;
    else if (reply.ok) this.#beingFinished.push(this.#finish(reply));
    else this.#onFailure(reply);
  }

  #onBackgroundOff(jobId: string): void {
    this.#withoutBackground.add(jobId);
    this.#tellProgress('rembg');
    // The reason of an earlier failure goes first: with it, this step on record would stand for a lost cut line.
    this.#mark(jobId, '', '');
    this.service.mediator.notification('DB.COMPLETE_IMAGE_REMBG', { job_id: jobId });
  }

  #onFailure(reply: Reply<'rembg' | 'cutline', false>): void {
    this.#total -= 1;
    // The mark goes out before the list is asked for, since the list takes the reason from the
    // job's row.
    this.#mark(reply.job_id, 'fail', reasonOf(reply));
    this.#refreshList();
    // One notice per run, however many pictures the model fails on; each still gets its own
    // reason.
    if (reply.phase === 'rembg' && reply.error_type === 'model_failed' && !this.#hasToldOfModel) {
      this.#hasToldOfModel = true;
      const model = reply.model || this.#options.model;
      this.service.mediator.notification('BackgroundModelFailed', { model });
    }
    // The last open picture may be the one that fails: of 3 with 2 finished, the total drops to 2
    // and the run is complete. If all fail, 0 meets 0.
    if (this.#finished >= this.#total) this.#tell({ status: 'complete' });
  }

  async #finish({ job_id: jobId, dpi_warning, pdf_size_mm }: Reply<'cutline', true>): Promise<void> {
    if (dpi_warning) this.#mark(jobId, 'dpi_warning', dpi_warning);
    const { cutLine, kissCut } = this.#options;
    // Without a size from the engine both stay undefined, and the record is given no pdf_size.
    const [widthMm, heightMm] = pdf_size_mm ?? [];
    await this.delivery.note(this.workPath, jobId, {
      cutlineOffset: cutLine.offset_mm,
      kissCutOffset: kissCut.enabled ? kissCut.offset_mm : null,
      ...(widthMm !== undefined && heightMm !== undefined && { pdf_size: { widthMm, heightMm } }),
    });
    // Counted after the wait for the record; the total is read only now, as a failure may have
    // lowered it meanwhile.
    this.#finished += 1;
    this.#tellProgress('cutline');
    this.delivery.send(this.workPath, jobId);
    // Sending does not wait for the thumbnail, so a list read at once could still lack it.
    if (this.#finished >= this.#total) setTimeout(() => this.#refreshList(), LIST_REFRESH_MS);
  }

  /**
   * An empty status clears an earlier mark. The last argument carries the text that the sticker
   * list shows as the reason.
   */
  #mark(job_id: string, verify_status: '' | 'fail' | 'dpi_warning', options_json: string): void {
    this.service.mediator.notification('DB.UPDATE_JOB_VERIFY_STATUS', { job_id, verify_status, options_json });
  }

  #tellProgress(phase: 'rembg' | 'cutline'): void {
    const [total, cutlineDone, rembgDone] = [this.#total, this.#finished, this.#withoutBackground.size];
    // The last sticker is told as complete and not as progress: of 4, the third gives 3 of 4 and
    // the fourth ends it.
    if (cutlineDone >= total) this.#tell({ status: 'complete' });
    else this.#tell({ status: 'progress', phase, rembgDone, cutlineDone, total });
  }

  #tell(progress: StickerProgress): void {
    this.service.mediator.notification('IMAGE.STICKER_PROCESSING_PROGRESS', progress);
  }

  #refreshList(): void {
    this.service.mediator.notification('HOTFOLDER.GET_STICKER_QUEUED_LIST', {
      receive: 'HOTFOLDER.RECEIVE_STICKER_QUEUED_LIST',
    });
  }
}

/** The sticker list has the words to it, in the language of the moment. */
function reasonOf(reply: Reply<'rembg' | 'cutline', false>): string {
  if (reply.phase === 'cutline') return reply.error || 'ERR_CUTLINE_NOT_DRAWN';
  // The model follows the bar; when the reply names none, the bar stays with nothing after it.
  if (reply.error_type === 'model_failed') return `ERR_BACKGROUND_MODEL|${reply.model ?? ''}`;
  if (reply.error_type === 'image_error') return 'ERR_PICTURE_DAMAGED';
  return reply.error || 'ERR_BACKGROUND';
}
