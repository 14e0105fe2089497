/*
 * Runs a single job of a command: it takes the background off a picture, makes the sticker from
 * the result, or does one after the other. The two steps share no data in memory; the first writes
 * the file that `cutOutPicture` names and the second reads it. Each step runs inside `outcomeOf`,
 * which turns a throw into fields of the message, so a failed step is still reported through
 * `send`.
 */
import { readdirSync } from 'node:fs';
import { join } from 'node:path';
import { messageOf } from '../../app/shared/errors.ts';
import type { Send } from '../messages.ts';
import type { BackgroundModel } from './BackgroundModel.ts';
import { cutOutPicture, makeSticker, type StickerOptions } from './makeSticker.ts';
import { readPicture, writePicture } from './readPicture.ts';
import { type BackgroundRules, removeBackground } from './removeBackground.ts';
import type { StickerPayload } from './sticker.child.ts';

/** Not what an engine that was ended left of `original.pdf`. */
const PICTURE = /^original\.(png|jpe?g|webp|tiff?|bmp)$/i;

export interface JobSurroundings {
  loadModel(): Promise<BackgroundModel>;
  send: Send;
}

/** Carries out a command for one of its jobs and tells how that went. */
export async function makeJob(payload: StickerPayload, jobId: string, { loadModel, send }: JobSurroundings) {
  // Nothing runs yet. `creating_cutting_line` never calls this, so there the cast does no harm and
  // no model is loaded.
  const cutOut = () => takeBackgroundOff(payload.hotfolder, jobId, payload as BackgroundRules, loadModel);
  switch (payload.type) {
    case 'remove_background_image_bulk':
      // The outcome is spread last, so the `ok: false` of a failure replaces the `ok: true`; an
      // undefined outcome adds nothing.
      return send({ ok: true, ...(await outcomeOf(cutOut)) });
    case 'creating_cutting_line': {
      const options: StickerOptions = {
        cutLine: payload.option,
        kissCut: { enabled: false },
        pressProfilePath: payload.iccFilePath,
        rgbProfilePath: payload.sRGBPath,
      };
      return send({ ok: true, ...(await outcomeOf(() => makeSticker(payload.hotfolder, jobId, options))) });
    }
    case 'sticker_full_pipeline': {
      const options: StickerOptions = {
        cutLine: payload.cutline_option,
        kissCut: payload.kiss_cut_option,
        pressProfilePath: payload.iccFilePath,
        rgbProfilePath: payload.sRGBPath,
      };
      // `takeBackgroundOff` resolves to undefined, so an object here can only be a failure.
      const cutOutcome = await outcomeOf(cutOut);
      const isModel = cutOutcome && 'error_type' in cutOutcome && cutOutcome.error_type === 'model_failed';
      send({ phase: 'rembg', ok: true, ...cutOutcome, ...(isModel && { model: payload.model }) });
      if (cutOutcome) return; // A second message would count the job twice.
      send({ phase: 'cutline', ok: true, ...(await outcomeOf(() => makeSticker(payload.hotfolder, jobId, options))) });
    }
  }
}

class StickerError extends Error {
  constructor(
    readonly kind: 'image_error' | 'model_failed',
    cause: unknown,
  ) {
    super(messageOf(cause));
  }
}

/**
 * Throws again from within `catch`, so the promise stays rejected but now says which step failed.
 */
const failingAs = (kind: StickerError['kind']) => (cause: unknown) => {
  throw new StickerError(kind, cause);
};

async function takeBackgroundOff(
  workFolder: string,
  jobId: string,
  rules: BackgroundRules,
  loadModel: () => Promise<BackgroundModel>,
): Promise<undefined> {
  const folder = join(workFolder, 'queued', jobId);
  const original = readdirSync(folder).find((name) => PICTURE.test(name));
  // A plain error: its text has no `ERR_` prefix, so the message carries an empty `error` and no
  // `error_type`.
  if (!original) throw new Error('The job has no picture');
  const picture = await readPicture(join(folder, original)).catch(failingAs('image_error'));
  await removeBackground(picture, loadModel, rules).catch(failingAs('model_failed'));
  // What `removeBackground` returns is not used: the same picture object that it was given is
  // written.
  await writePicture(picture, cutOutPicture(workFolder, jobId));
}

/** What a step adds to its message, or what made it fail. */
async function outcomeOf(step: () => Promise<object | undefined>): Promise<object | undefined> {
  try {
    return await step();
  } catch (error) {
    const text = messageOf(error);
    console.error(text);
    // Codes have their texts in the part lists; what else went wrong says nothing to a shop.
    const fault = { ok: false, error: text.startsWith('ERR_') ? text : '' };
    // A `StickerError` keeps its full text even without the prefix, along with its kind.
    return error instanceof StickerError ? { ...fault, error: text, error_type: error.kind } : fault;
  }
}
