import type { EngineMessage, EnginePayload } from '../../app/shared/engineCommands.ts';
import { endAtOnce } from '../endProgram.ts';
import { BackgroundModel } from './BackgroundModel.ts';
import { makeJob } from './makeJob.ts';

export type StickerPayload = EnginePayload<
  'sticker_full_pipeline' | 'remove_background_image_bulk' | 'creating_cutting_line'
>;
export interface StickerTask {
  payload: StickerPayload;
  jobId: string;
  /** The fast form of the model's library has crashed. */
  hasSlowModel: boolean;
}
export type StickerAnswer = { message: EngineMessage } | { isDone: true };

/** A process of its own for pictures: see `inOwnProcess`. */
const answer = (what: StickerAnswer) => void process.send?.(what);
let model: Promise<BackgroundModel> | undefined;

process.on('disconnect', endAtOnce);
process.on('message', async ({ payload, jobId, hasSlowModel }: StickerTask) => {
  await makeJob(payload, jobId, {
    loadModel: () => (model ??= BackgroundModel.load({ isSlow: hasSlowModel })),
    send: (message) => answer({ message: { job_id: jobId, ...message } }),
  });
  answer({ isDone: true });
});
