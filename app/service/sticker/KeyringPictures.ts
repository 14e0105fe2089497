/*
 * Prepares keyring pictures by having the engine take their backgrounds off together and then draw
 * the cut lines one picture at a time. The replies to the first step decide which ids go on to the
 * second, and each finished cut line is handed to the delivery. A picture that fails in either
 * step drops out while the others go on, but an engine ended on purpose breaks off the rest.
 */
import { messageOf } from '../../shared/errors.ts';
import { defaultCutLineOption } from '../../shared/mediator/defaultOptions.ts';
import type { Service } from '../base/Service.ts';
import { serviceMediator } from '../base/ServiceMediator.ts';
import { EngineEnded } from '../engine/EngineEnded.ts';
import { runEngine, runEngineForEach } from '../engine/runEngine.ts';
import { resolveVerifiedProfile } from '../icc/outputProfiles.ts';
import type { StickerDelivery } from './StickerDelivery.ts';
import { settlePictures } from './settlePictures.ts';
import { backgroundOptions } from './stickerOptions.ts';

const BACKGROUNDS_LIMIT_MS = 300_000;
const CUT_LINE_LIMIT_MS = 180_000;

/** Pictures for keyrings get the same cut line as stickers, in two steps and with the standard options. */
export class KeyringPictures {
  constructor(
    private readonly delivery: StickerDelivery,
    private readonly service: Pick<Service, 'mediator' | 'logger'>,
  ) {}

  async prepare(jobIds: readonly string[], workPath: string): Promise<void> {
    // Ids without a reply yet. They are passed on as a function, so each call gives those still
    // open at that moment.
    const open = new Set(jobIds);
    const withoutBackground: string[] = [];
    const takeBackgroundsOff = (left: string[]) => {
      const jobs = left.map((job_id) => ({ job_id }));
      const step = {
        payload: {
          type: 'remove_background_image_bulk' as const,
          hotfolder: workPath,
          jobs,
          ...backgroundOptions(),
        },
        timeout: BACKGROUNDS_LIMIT_MS,
        label: 'Image Rembg',
      };
      return runEngineForEach(step, ({ ok, job_id }) => {
        // The order of the tests matters: a failed reply also closes its picture, and a repeated
        // or unknown id is stopped by the delete, so no picture gets two cut lines.
        if (!job_id || !open.delete(job_id) || !ok) return;
        withoutBackground.push(job_id);
        this.service.mediator.notification('DB.COMPLETE_IMAGE_REMBG', { job_id });
      });
    };
    await settlePictures(() => [...open], takeBackgroundsOff, this.service.logger);
    for (const jobId of withoutBackground) await this.drawCutLine(jobId, workPath);
  }

  async drawCutLine(jobId: string | undefined, workPath: string): Promise<void> {
    if (!jobId) return this.service.logger.warn('[Sticker] No picture was named that needs a cut line');
    const option = defaultCutLineOption();
    const profile = await resolveVerifiedProfile('keyring');
    try {
      await runEngine({
        payload: {
          type: 'creating_cutting_line',
          hotfolder: workPath,
          option,
          ...(profile && { iccFilePath: profile.path }),
          sRGBPath: serviceMediator.iccPath('sRGB2014.icc'),
          jobs: [{ job_id: jobId }],
        },
        timeout: CUT_LINE_LIMIT_MS,
        label: 'Image Cutline',
      });
      // Has to be done before sending: it may set the output path to empty, which would wipe the
      // path that the copy reports.
      await this.delivery.note(workPath, jobId, { cutlineOffset: option.offset_mm, kissCutOffset: null });
      this.delivery.send(workPath, jobId);
    } catch (error) {
      // Thrown on so that the loop in prepare stops too; other errors cost just this one picture.
      if (error instanceof EngineEnded && error.onPurpose) throw error;
      this.service.logger.warn(`[Sticker] ${jobId} has no cut line: ${messageOf(error)}`);
    }
  }
}
