import { loadWithFields } from '../pdf/formFields.ts';
import * as mupdf from '../pdf/mupdf.ts';
import { entriesOf } from '../pdf/objects.ts';
import { withPdf } from '../pdf/openPdf.ts';
import { giveAppearances, isSignature } from '../pdf/printedPage.ts';
import { showOverprint } from '../pdf/showOverprint.ts';
import type { Revised } from './Revisions.ts';

/** How far two pictures of a page lie apart. Values go from 0 to 255, as those of the colours do. */
export interface PageDifference {
  /** Counted from 1. */
  page: number;
  mean: number;
  /** Within the areas that were given for this page: the greatest of all groups. */
  areaMean: number;
  /** The greatest of all pixels. */
  most: number;
  /** Pixels that differ greatly, in per cent. */
  over: number;
}

interface Comparing {
  /** Rectangles in the page's own coordinates; those of each group are measured by themselves. */
  areasOf?(page: number): mupdf.Rect[][];
  /**
   * Draws so much finer and takes the average. The library moves letters onto the next whole pixel, but not drawings
   * of the same shape.
   */
  finer?: number;
  /** Draws in process inks and mixes what overprints with what lies below, as a proof of the print shows it. */
  asProof?: boolean;
  /** From which difference on a pixel counts as `over`. */
  great?: number;
}

/** The same for every page: a sticker gets a finer picture than a poster. */
const PIXELS = 1_200_000;
const FINEST = 8;
const GREAT_DIFFERENCE = 64;
/** In degrees. */
const ASKEW = 0.1;

/** Draws pages, counted from 1, of both files as they leave a printer, with everything up to the edge of the medium. */
export function comparePages(
  { former, revised }: Revised,
  pages: Iterable<number>,
  onPage: (difference: PageDifference) => void,
  { areasOf, finer = 1, asProof = false, great = GREAT_DIFFERENCE }: Comparing = {},
): void {
  withPdf(former, (before) =>
    withPdf(revised, (after) => {
      for (const page of pages) {
        const draw = (pdf: mupdf.PDFDocument) => new PagePicture(pdf, page, finer, asProof);
        const pictures = [draw(before), draw(after)] as const;
        onPage({ page, ...difference(...pictures, areasOf?.(page) ?? [], great) });
        for (const picture of pictures) picture.destroy();
      }
    }),
  );
}

/** Pages of a document, counted from 1, that speak for those that nobody meant to change. */
export function samplePages(count: number, most = 24): number[] {
  const size = Math.min(count, most);
  return Array.from({ length: size }, (_, at) => 1 + Math.round((at * (count - 1)) / Math.max(1, size - 1)));
}

class PagePicture {
  readonly width: number;
  readonly height: number;
  readonly #picture: mupdf.Pixmap;
  readonly #finer: number;
  /** From the page's own coordinates to pixels. */
  readonly #matrix: mupdf.Matrix;

  constructor(pdf: mupdf.PDFDocument, number: number, finer: number, isProof: boolean) {
    const object = pdf.findPage(number - 1);
    object.put('CropBox', object.getInheritable('MediaBox')); // Presses print what readers cut off.
    if (isProof) showOverprint(object, true);
    // The library would put a sign of its own on what is still to be signed.
    for (const field of entriesOf(object.get('Annots')).filter(isSignature)) field.put('FT', 'Tx');
    giveAppearances(pdf, number - 1);
    const page = loadWithFields(pdf, number - 1);
    const [left, top, right, bottom] = page.getBounds();
    // A page that is drawn finer becomes smaller in turn, or it would take too long.
    const scale = Math.min(FINEST, Math.sqrt((PIXELS * finer) / ((right - left) * (bottom - top))));
    const toPixels = mupdf.Matrix.concat(mupdf.Matrix.scale(scale, scale), mupdf.Matrix.rotate(finer > 1 ? ASKEW : 0));
    const { DeviceRGB, DeviceCMYK } = mupdf.ColorSpace;
    const picture = page.toPixmap(toPixels, isProof ? DeviceCMYK : DeviceRGB, false, true, 'Print');
    this.#picture = isProof ? picture.convertToColorSpace(DeviceRGB) : picture;
    if (isProof) picture.destroy();
    this.#finer = finer;
    this.width = Math.floor(this.#picture.getWidth() / finer);
    this.height = Math.floor(this.#picture.getHeight() / finer);
    const corner = mupdf.Matrix.translate(-this.#picture.getX(), -this.#picture.getY());
    const toPicture = mupdf.Matrix.concat(mupdf.Matrix.concat(page.getTransform(), toPixels), corner);
    this.#matrix = mupdf.Matrix.concat(toPicture, mupdf.Matrix.scale(1 / finer, 1 / finer));
    page.destroy();
  }

  /** Valid until the library needs more memory. */
  pixels(): Buffer {
    const { buffer, byteOffset, length } = this.#picture.getPixels();
    const pixels = Buffer.from(buffer, byteOffset, length);
    return this.#finer === 1 ? pixels : this.#average(pixels);
  }

  /** The columns and rows that an area of the page covers. */
  cover(area: mupdf.Rect): mupdf.Rect {
    const [left, top, right, bottom] = mupdf.Rect.transform(area, this.#matrix);
    return [
      Math.max(0, Math.floor(left)),
      Math.max(0, Math.floor(top)),
      Math.min(this.width, Math.ceil(right)),
      Math.min(this.height, Math.ceil(bottom)),
    ];
  }

  destroy(): void {
    this.#picture.destroy();
  }

  #average(pixels: Buffer): Buffer {
    const finer = this.#finer;
    const rowLength = this.#picture.getStride();
    const sums = new Uint16Array(this.width * CHANNELS);
    const average = Buffer.allocUnsafe(sums.length * this.height);
    for (let row = 0; row < this.height; row++) {
      sums.fill(0);
      for (let line = row * finer; line < (row + 1) * finer; line++) {
        let from = line * rowLength;
        for (let to = 0; to < sums.length; to += CHANNELS) {
          for (let column = 0; column < finer; column++, from += CHANNELS) {
            sums[to]! += pixels[from]!;
            sums[to + 1]! += pixels[from + 1]!;
            sums[to + 2]! += pixels[from + 2]!;
          }
        }
      }
      const start = row * sums.length;
      for (let at = 0; at < sums.length; at++) average[start + at] = sums[at]! / (finer * finer);
    }
    return average;
  }
}

const CHANNELS = 3;
const ALIKE = { mean: 0, areaMean: 0, most: 0, over: 0 };
const NOTHING_ALIKE = { mean: 255, areaMean: 255, most: 255, over: 100 };

function difference(
  before: PagePicture,
  after: PagePicture,
  areas: mupdf.Rect[][],
  great: number,
): Omit<PageDifference, 'page'> {
  const { width, height } = before;
  if (after.width !== width || after.height !== height) return NOTHING_ALIKE;
  const [one, other] = [before.pixels(), after.pixels()];
  if (one.equals(other)) return ALIKE;
  const measure = (area: mupdf.Rect) => measureWithin(area, width, one, other, great);
  const page = measure([0, 0, width, height]);
  const areaMeans = areas.map((group) => {
    const parts = group.map((area) => measure(before.cover(area)));
    const total = (key: 'sum' | 'count') => parts.reduce((sum, part) => sum + part[key], 0);
    return total('sum') / Math.max(1, total('count')) / CHANNELS;
  });
  return {
    mean: page.sum / page.count / CHANNELS,
    areaMean: Math.max(0, ...areaMeans),
    most: page.most,
    over: (100 * page.over) / page.count,
  };
}

/** `over` counts the pixels that differ greatly. */
function measureWithin(
  [left, top, right, bottom]: mupdf.Rect,
  width: number,
  one: Buffer,
  other: Buffer,
  great: number,
): Record<'sum' | 'count' | 'most' | 'over', number> {
  let [sum, most, over] = [0, 0, 0];
  for (let row = top; row < bottom; row++) {
    const end = (row * width + right) * CHANNELS;
    for (let at = (row * width + left) * CHANNELS; at < end; at += CHANNELS) {
      const red = Math.abs(one[at]! - other[at]!);
      const green = Math.abs(one[at + 1]! - other[at + 1]!);
      const blue = Math.abs(one[at + 2]! - other[at + 2]!);
      const greatest = Math.max(red, green, blue);
      sum += red + green + blue;
      if (greatest > most) most = greatest;
      if (greatest > great) over++;
    }
  }
  return { sum, most, over, count: Math.max(0, right - left) * Math.max(0, bottom - top) };
}
