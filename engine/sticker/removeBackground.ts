import sharp from 'sharp';
import type { PicturesToCutOut } from '../../app/shared/sticker/stickerCommands.ts';
import { type BackgroundModel, SIDE } from './BackgroundModel.ts';
import { flatGround } from './flatGround.ts';
import { flood } from './flood.ts';
import type { Picture } from './readPicture.ts';

export type BackgroundRules = Pick<
  PicturesToCutOut,
  'skip_rembg_alpha_percent' | 'color_gate_thresh' | 'color_gate_high'
>;

/** Makes the background transparent; a picture that has none stays as it is. */
export async function removeBackground(
  picture: Picture,
  loadModel: () => Promise<BackgroundModel>,
  rules: BackgroundRules,
): Promise<void> {
  const skipFrom = rules.skip_rembg_alpha_percent;
  if (skipFrom > 0 && (isCutOut(picture) || transparentPercent(picture) >= skipFrom)) return;
  const { pixels, width, height } = picture;
  const subject = await (await loadModel()).findSubject(picture);
  decide(subject, rules.color_gate_thresh, rules.color_gate_high);
  const opacity = await sharp(subject, { raw: { width: SIDE, height: SIDE, channels: 1 } })
    .resize(width, height, { fit: 'fill', kernel: 'cubic' })
    .toColourspace('b-w')
    .raw()
    .toBuffer();
  // The model looks for a subject, and takes for background what a drawing has around it: its white, its text.
  const isGround = flatGround(picture, (at) => opacity[at]! < 128);
  for (let at = 0; at < opacity.length; at++) {
    if (isGround && !isGround(at)) continue;
    const alpha = at * 4 + 3;
    pixels[alpha] = Math.round((pixels[alpha]! * opacity[at]!) / 255);
  }
}

/** A label with round corners is hardly transparent at all. */
function isCutOut({ pixels, width, height }: Picture): boolean {
  const corners = [0, width - 1, width * (height - 1), width * height - 1];
  return corners.every((at) => pixels[at * 4 + 3]! < 128);
}

function transparentPercent({ pixels }: Picture): number {
  let transparent = 0;
  for (let at = 3; at < pixels.length; at += 4) if (pixels[at]! < 128) transparent++;
  return (transparent * 400) / pixels.length;
}

/**
 * What the model holds for possible only counts where it leads to something certain, as hair leads to a head: shadows
 * and dirt by themselves go. The values are those of the square, from 0 to 255; ink is there or not, so that only the
 * edge stays soft and not a whole area of which the model was in two minds.
 */
function decide(subject: Uint8Array, possible: number, certain: number): void {
  const sure = Array.from(subject.keys()).filter((at) => subject[at]! >= certain);
  const belongs = flood({ width: SIDE, height: SIDE }, sure, (at) => subject[at]! >= possible);
  const range = Math.max(1, certain - possible);
  for (let at = 0; at < subject.length; at++) {
    subject[at] = belongs[at] ? Math.min(255, ((subject[at]! - possible) * 255) / range) : 0;
  }
}
