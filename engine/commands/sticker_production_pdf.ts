/*
 * Turns a nested sheet into one with separate layers for marks, cuts and print. rewriteSheet reads
 * the input and hands over its image and cut lines; the lines are sorted by kind, the marks taken
 * out of the image, and layStickerSheet lays it all out again.
 */
import { cutKinds } from '../nesting/cutKinds.ts';
import { rewriteSheet } from '../nesting/rewriteSheet.ts';
import { layStickerSheet, stickerCutNames } from '../nesting/stickerProduction.ts';
import { editContent } from '../pdf/contentStream.ts';
import { type Drawing, NOTHING } from '../pdf/drawing.ts';
import { REGISTER_MARKS } from '../pdf/registerMarks.ts';
import type { Command } from '../runCommand.ts';

export const run: Command<'sticker_production_pdf'> = async (payload) => {
  const { input, output, output_profile, srgb_profile_path, title } = payload;
  const cutNames = (remembered: string[]) => [...stickerCutNames(payload), ...remembered];
  rewriteSheet(
    { input, output, cutNames, rgbProfilePath: srgb_profile_path },
    ({ height, image, cutLines }, layers) => ({
      drawings: layStickerSheet(
        layers,
        { height, cuts: cutKinds(cutLines, payload), ...splitOffMarks(image) },
        payload,
      ),
      layers: layers.properties({ areInside: true }),
      press: output_profile,
      title,
    }),
  );
  return { output };
};

/**
 * The marks are a form of their own, so taking them out means removing its call and its resource
 * from the image. Without such a form the image passes unchanged.
 */
function splitOffMarks({ content, resources }: Drawing): { image: Drawing; marks: Drawing } {
  const { [REGISTER_MARKS]: marks, ...others } = resources.XObject ?? {};
  if (!marks) return { image: { content, resources }, marks: NOTHING };
  // Latin-1 maps each byte to one character, so binary data in the content survives both
  // conversions.
  const image = editContent(Buffer.from(content, 'latin1'), ({ operator, operands }) =>
    operator === 'Do' && operands[0] === `/${REGISTER_MARKS}` ? '' : undefined,
  );
  return {
    image: { content: Buffer.from(image).toString('latin1'), resources: { ...resources, XObject: others } },
    marks: { content: `/${REGISTER_MARKS} Do\n`, resources: { XObject: { [REGISTER_MARKS]: marks } } },
  };
}
