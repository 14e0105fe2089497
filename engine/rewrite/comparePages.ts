import * as mupdf from '../pdf/mupdf.ts';
import { withPdf } from '../pdf/openPdf.ts';
import type { Revised } from './Revisions.ts';

/** How far two pictures of a page lie apart. Values go from 0 to 255, as those of the colours do. */
export interface PageDifference {
  /** Counted from 1. */
  page: number;
  mean: number;
  /** Within the areas that were given for this page. */
  areaMean: number;
  /** The greatest of all pixels. */
  most: number;
  /** Pixels that differ by more than 64, in per cent. */
  over: number;
}

export interface Comparing {
  /** Rectangles in the page's own coordinates that are measured by themselves. */
  areasOf?(page: number): mupdf.Rect[];
}

/** The same for every page: a sticker gets a finer picture than a poster. */
const PIXELS = 1_200_000;
const FINEST = 8;
const GREAT_DIFFERENCE = 64;

/** Draws pages, counted from 1, of both files as they leave a printer, with everything up to the edge of the medium. */
export function comparePages(
  { former, revised }: Revised,
  pages: Iterable<number>,
  onPage: (difference: PageDifference) => void,
  { areasOf }: Comparing = {},
): void {
  withPdf(former, (before) =>
    withPdf(revised, (after) => {
      for (const page of pages) {
        const pictures = [new PagePicture(before, page), new PagePicture(after, page)] as const;
        onPage({ page, ...difference(...pictures, areasOf?.(page) ?? []) });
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
  readonly #picture: mupdf.Pixmap;
  /** From the page's own coordinates to pixels. */
  readonly #matrix: mupdf.Matrix;

  constructor(pdf: mupdf.PDFDocument, number: number) {
    const page = pdf.loadPage(number - 1);
    const [left, top, right, bottom] = page.getBounds('MediaBox');
    const scale = Math.min(FINEST, Math.sqrt(PIXELS / ((right - left) * (bottom - top))));
    const toPixels = mupdf.Matrix.scale(scale, scale);
    this.#picture = page.toPixmap(toPixels, mupdf.ColorSpace.DeviceRGB, false, true, 'Print', 'MediaBox');
    const corner = mupdf.Matrix.translate(-this.#picture.getX(), -this.#picture.getY());
    this.#matrix = mupdf.Matrix.concat(mupdf.Matrix.concat(page.getTransform(), toPixels), corner);
    page.destroy();
  }

  get width(): number {
    return this.#picture.getWidth();
  }

  /** Valid until the library needs more memory. */
  get pixels(): Buffer {
    const { buffer, byteOffset, length } = this.#picture.getPixels();
    return Buffer.from(buffer, byteOffset, length);
  }

  /** The rows and columns that an area of the page covers. */
  cover(area: mupdf.Rect): mupdf.Rect {
    const [left, top, right, bottom] = mupdf.Rect.transform(area, this.#matrix);
    const [width, height] = [this.#picture.getWidth(), this.#picture.getHeight()];
    return [
      Math.max(0, Math.floor(left)),
      Math.max(0, Math.floor(top)),
      Math.min(width, Math.ceil(right)),
      Math.min(height, Math.ceil(bottom)),
    ];
  }

  destroy(): void {
    this.#picture.destroy();
  }
}

const CHANNELS = 3;
const ALIKE = { mean: 0, areaMean: 0, most: 0, over: 0 };
const NOTHING_ALIKE = { mean: 255, areaMean: 255, most: 255, over: 100 };

function difference(before: PagePicture, after: PagePicture, areas: mupdf.Rect[]): Omit<PageDifference, 'page'> {
  const { width } = before;
  const [one, other] = [before.pixels, after.pixels];
  if (after.width !== width || other.length !== one.length) return NOTHING_ALIKE;
  if (one.equals(other)) return ALIKE;
  const measure = (area: mupdf.Rect) => measureWithin(area, width, one, other);
  const page = measure([0, 0, width, one.length / CHANNELS / width]);
  const parts = areas.map((area) => measure(before.cover(area)));
  const total = (key: 'sum' | 'count') => parts.reduce((sum, part) => sum + part[key], 0);
  return {
    mean: page.sum / page.count / CHANNELS,
    areaMean: total('sum') / Math.max(1, total('count')) / CHANNELS,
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
      if (greatest > GREAT_DIFFERENCE) over++;
    }
  }
  return { sum, most, over, count: Math.max(0, right - left) * Math.max(0, bottom - top) };
}
