import { messageOf } from '../../shared/errors.ts';
import type { ImageCheck, Payload, Responds } from '../../shared/mediator/events.ts';
import { SerialQueue } from '../../shared/serial.ts';
import { Service } from '../base/Service.ts';
import { EngineEnded } from '../engine/EngineEnded.ts';
import { workFolderPath } from '../settings/workFolders.ts';
import { imageCheck } from './imageFile.ts';
import { KeyringPictures } from './KeyringPictures.ts';
import { pictureStates } from './pictureStates.ts';
import { StickerDelivery } from './StickerDelivery.ts';
import { StickerRun } from './StickerRun.ts';

/** Turns the pictures that come into a hot folder into parts: without their background, and with a cut line. */
export class StickerService extends Service implements Responds<'RemoveBackgroundImage' | 'CheckImageFile'> {
  /** One run at a time: each needs more than a gigabyte of memory, and no two may work on the same picture. */
  readonly #runs = new SerialQueue();
  readonly #delivery = new StickerDelivery(this);
  readonly #keyrings = new KeyringPictures(this.#delivery, this);
  #isClosing = false;

  respondToRemoveBackgroundImage({ workPath, productType }: Payload<'RemoveBackgroundImage'>): Promise<void> {
    return this.#runs.run(async () => {
      if (this.#isClosing) return;
      try {
        await this.#prepare(workPath || workFolderPath('hotfolder'), productType);
      } catch (error) {
        // The next start goes on.
        if (error instanceof EngineEnded && error.onPurpose) this.#isClosing = true;
        else this.logger.error(`[Sticker] Pictures stay unfinished: ${messageOf(error)}`);
      }
    });
  }

  respondToCheckImageFile({ filePath }: { filePath?: string }): Promise<ImageCheck> {
    return this.checkImageFile(filePath);
  }

  async checkImageFile(filePath?: string): Promise<ImageCheck> {
    try {
      if (filePath) return await imageCheck(filePath);
    } catch (error) {
      this.logger.error(`[Sticker] A file could not be looked at: ${messageOf(error)}`);
    }
    return { isImage: false, mime: null, ext: null };
  }

  /** Draws the cut line of one picture for keyrings. */
  creatingCuttingLine(job: string | { job_id?: string }, workPath = workFolderPath('hotfolder')): Promise<void> {
    return this.#keyrings.drawCutLine(typeof job === 'string' ? job : job.job_id, workPath);
  }

  async #prepare(workPath: string, productType: Payload<'RemoveBackgroundImage'>['productType']): Promise<void> {
    const jobIds: string[] = [];
    for (const [jobId, state] of await pictureStates(workPath, this.mediator)) {
      if (state === 'undelivered') void this.#delivery.copy(workPath, jobId);
      else if (state !== 'done') jobIds.push(jobId);
      if (state === 'broken off') {
        // From now on the list counts it among those that are being prepared.
        this.mediator.notification('DB.UPDATE_JOB_VERIFY_STATUS', {
          job_id: jobId,
          verify_status: '',
          options_json: '',
        });
      }
    }
    if (productType !== 'sticker') await this.#keyrings.prepare(jobIds, workPath);
    else if (jobIds.length > 0) await new StickerRun(workPath, jobIds, this.#delivery, this).run();
    else this.mediator.notification('IMAGE.STICKER_PROCESSING_PROGRESS', { status: 'complete' });
  }
}
