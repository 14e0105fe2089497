import { filtersOf } from '../inspect/unpack.ts';
import * as mupdf from '../pdf/mupdf.ts';
import { entriesOf } from '../pdf/objects.ts';
import type { LaterContents } from '../rewrite/Revisions.ts';
import { convertPicture } from './processColors.ts';
import { isIndexed, type SpotSpace } from './SpotSpace.ts';

/** What is told about a picture that has to stay as it is. */
export type Refuse = (reason: string) => never;

/**
 * Gives a picture in spot colours process colours. One in a single ink keeps its data and gets a table of colours, which
 * leaves it as small as it was.
 */
export function convertImage(
  pdf: mupdf.PDFDocument,
  image: mupdf.PDFObject,
  space: SpotSpace,
  later: LaterContents,
  refuse: Refuse,
): void {
  if (image.get('SMask', 'Matte').isArray()) refuse('가장자리 색이 미리 섞인 이미지에 쓰임');
  const bits = image.get('BitsPerComponent').asNumber();
  const isPlain = bits > 0 && bits <= 8 && !filtersOf(image).some((filter) => /^(DCT|JPX)/.test(filter));
  const original = image.get('ColorSpace');
  if (isIndexed(original)) {
    const highest = original.get(2).asNumber();
    image.put('ColorSpace', colorTable(pdf, space.tints.subarray(0, (highest + 1) * 4)));
  } else if (space.amounts === 1 && isPlain) {
    const highest = 2 ** bits - 1;
    const [first = 0, last = 1] = entriesOf(image.get('Decode')).map((entry) => entry.asNumber());
    const tints = Array.from({ length: highest + 1 }, (_, sample) => {
      const tint = first + (sample / highest) * (last - first);
      return [Math.round(Math.min(1, Math.max(0, tint)) * 255)];
    });
    image.put('ColorSpace', colorTable(pdf, space.convert(tints)));
    image.delete('Decode');
  } else {
    if (image.get('Mask').isArray()) refuse('색으로 가린 이미지에 쓰임');
    const picture = pdf.loadImage(image);
    const isTable = space.amounts === 1;
    later.set(image.asIndirect(), () => convertPicture(picture, isTable ? undefined : mupdf.ColorSpace.DeviceCMYK));
    image.put('ColorSpace', isTable ? colorTable(pdf, space.tints) : pdf.newName('DeviceCMYK'));
    image.put('BitsPerComponent', 8);
    image.delete('Decode');
  }
}

/** `colors`: four bytes each. */
const colorTable = (pdf: mupdf.PDFDocument, colors: Uint8Array) =>
  pdf.addObject(['Indexed', 'DeviceCMYK', colors.length / 4 - 1, pdf.newByteString(colors)]);
