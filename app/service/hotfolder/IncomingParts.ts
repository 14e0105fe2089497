import type { WatcherJobEvent } from '../../shared/jobs.ts';
import type { Service } from '../base/Service.ts';
import { type WorkFolder, workFolderPath } from '../settings/workFolders.ts';
import { pictureStates } from '../sticker/pictureStates.ts';
import type { WatcherDuties } from './HotFolderWatcher.ts';
import { mendMarks } from './mendMarks.ts';
import { missingThumbnails } from './missingThumbnails.ts';
import type { ThumbnailQueue } from './ThumbnailQueue.ts';
import { hasUnfinishedParts } from './unfinishedParts.ts';
import { unregisteredParts } from './unregisteredParts.ts';

/** Thumbnails that are still missing so long after a burst are asked for again. */
const THUMB_CHECK_DELAY_MS = 5000;

/** Registers keyring or sticker parts as they come in, and has them prepared for nesting burst by burst. */
export class IncomingParts implements WatcherDuties {
  readonly #workPath: string;
  /** PDFs came in since the parts were last prepared. */
  #pdfsWait = false;
  #checkScheduled = false;

  constructor(
    private readonly productType: 'keyring' | 'sticker',
    workFolder: WorkFolder,
    private readonly service: Pick<Service, 'mediator' | 'logger'>,
    private readonly thumbnails: ThumbnailQueue,
  ) {
    this.#workPath = workFolderPath(workFolder);
  }

  onJob(event: WatcherJobEvent): void {
    const { mediator } = this.service;
    mediator.notification('DB.INSERT_ADD_JOB_TO_DB', event);
    if (isPdf(event)) {
      this.#pdfsWait = true;
      this.thumbnails.addArrival(event);
    }
    mediator.notification('HOTFOLDER.GET_QUEUED', event);
  }

  onBurstEnd(): void {
    const { mediator } = this.service;
    const parts = { workPath: this.#workPath, productType: this.productType };
    // The keyring screen waits for the end of this run, also when the files of the burst were taken away again.
    if (this.#pdfsWait || this.productType === 'keyring') mediator.notification('PDF.PDF_TO_SVG', parts);
    mediator.notification('IMAGE.REMOVE_BACKGROUND_IMAGE', parts);
    if (this.productType === 'sticker') {
      mediator.notification('HOTFOLDER.GET_STICKER_QUEUED_LIST', { receive: 'HOTFOLDER.RECEIVE_STICKER_QUEUED_LIST' });
    }
    this.#pdfsWait = false;
    this.#scheduleCheck();
  }

  /** Goes on where an earlier run of the application was ended in the middle of its work. */
  async finishEarlier(): Promise<void> {
    const { mediator, logger } = this.service;
    const isKnown = async (job_id: string) => (await mediator.request('DB.GET_JOB_DATA', { job_id })) !== null;
    for (const event of await unregisteredParts(this.#workPath, isKnown)) this.onJob(event);
    await mendMarks(this.#workPath, mediator);
    const parts = { workPath: this.#workPath, productType: this.productType };
    const pictures = [...(await pictureStates(this.#workPath, mediator)).values()];
    if (pictures.some((state) => state !== 'done' && state !== 'failed')) {
      mediator.notification('IMAGE.REMOVE_BACKGROUND_IMAGE', parts);
    }
    if (!(await hasUnfinishedParts(this.#workPath, mediator))) return;
    logger.log(`[HotFolder] Earlier ${this.productType} parts are finished`);
    mediator.notification('PDF.PDF_TO_SVG', parts);
    await this.drawMissingThumbnails();
  }

  /** Answers how many were missing. */
  async drawMissingThumbnails(): Promise<number> {
    const missing = await missingThumbnails(this.#workPath, (jobId) => this.thumbnails.isPending(jobId));
    const queued = missing.filter((thumbnail) => this.thumbnails.add(thumbnail));
    if (missing.length > 0) {
      this.service.logger.log(`[PdfThumb] ${missing.length} ${this.productType} missing, ${queued.length} queued`);
    }
    return missing.length;
  }

  #scheduleCheck(): void {
    if (this.#checkScheduled) return;
    this.#checkScheduled = true;
    setTimeout(() => {
      this.#checkScheduled = false;
      void this.drawMissingThumbnails();
    }, THUMB_CHECK_DELAY_MS);
  }
}

const isPdf = ({ payload: { source_type, pdf } }: WatcherJobEvent) => (source_type ? source_type === 'pdf' : !!pdf);
