import * as mupdf from '../pdf/mupdf.ts';

/**
 * Cyan, magenta, yellow and black, a byte each, of colours in any colour space that the document names. The library
 * converts pictures only, so the colours become one.
 */
export function toProcess(
  pdf: mupdf.PDFDocument,
  space: mupdf.PDFObject,
  colors: readonly (readonly number[])[],
  target = mupdf.ColorSpace.DeviceCMYK,
): Uint8Array {
  const picture = pdf.addRawStream(Uint8Array.from(colors.flat()), {
    Type: 'XObject',
    Subtype: 'Image',
    Width: colors.length,
    Height: 1,
    BitsPerComponent: 8,
    ColorSpace: space,
  });
  const image = pdf.loadImage(picture);
  try {
    return convertPicture(image, target);
  } finally {
    image.destroy();
    pdf.deleteObject(picture);
  }
}

/** A copy, since the library's memory moves when it grows. */
export function convertPicture(image: mupdf.Image, target?: mupdf.ColorSpace): Uint8Array {
  const own = image.toPixmap();
  const converted = target ? own.convertToColorSpace(target) : own;
  const pixels = converted.getPixels().slice();
  converted.destroy();
  if (target) own.destroy();
  return Uint8Array.from(pixels);
}

/** How far a byte can lie from the percentage that it was made of. */
const ROUNDING = 0.2;

/** From 0 to 1, as a content stream names it. Whole percentages come back as such. */
export function fromByte(byte: number): number {
  const percentage = byte / 2.55;
  const whole = Math.round(percentage);
  return Math.abs(percentage - whole) < ROUNDING ? whole / 100 : Number((byte / 255).toFixed(3));
}
