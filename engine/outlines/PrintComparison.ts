import { SecondDocument, type SecondPicture } from '../pdf/pdfium.ts';
import type { Revised } from '../rewrite/Revisions.ts';

/** Dots per inch: enough to miss a full stop. */
const RESOLUTION = 150;
/**
 * The library moves letters onto whole pixels, but not paths of the same shape. Pages that differ are drawn so much finer
 * once more, and compared by the average.
 */
const FINER = 4;

/** The pixels of one strip, as it is drawn; larger pages are compared in several. */
const STRIP = 8_000_000;
/** A poster gets a coarser picture. */
const MOST_PIXELS = 32 * STRIP;

/** Between two documents that are drawn by a reader other than the one that made the second of them. */
export class PrintComparison {
  readonly #former: SecondDocument;
  readonly #revised: SecondDocument;

  constructor({ former, revised }: Revised) {
    this.#former = new SecondDocument(former);
    this.#revised = new SecondDocument(revised);
  }

  /** Whether a page, counted from 1, prints alike. A close look takes ten times as long. */
  isAlike(page: number, isClose: boolean): boolean {
    const [width, height] = this.#former.sizeOf(page - 1);
    if (this.#revised.sizeOf(page - 1).join() !== [width, height].join()) return false;
    const finer = isClose ? FINER : 1;
    const scale = Math.min((RESOLUTION / 72) * finer, Math.sqrt(MOST_PIXELS / (width * height)));
    const rows = Math.ceil(height * scale);
    const step = BLOCK * finer * Math.max(1, Math.floor(STRIP / (width * scale * BLOCK * finer)));
    for (let top = 0; top < rows; top += step) {
      const strip = { scale, top, height: Math.min(rows - top, step) };
      const before = this.#former.draw(page - 1, strip, (picture) => reduce(picture, finer));
      const after = this.#revised.draw(page - 1, strip, (picture) => reduce(picture, finer));
      if (!arePicturesAlike(before, after)) return false;
    }
    return true;
  }

  close(): void {
    this.#former.close();
    this.#revised.close();
  }
}

const CHANNELS = 4;

/** A copy: the library draws the next picture in the same place. */
function reduce({ width, height, pixels }: SecondPicture, by: number): SecondPicture {
  if (by === 1) return { width, height, pixels: Buffer.from(pixels) };
  const [columns, rows] = [Math.floor(width / by), Math.floor(height / by)];
  const reduced = Buffer.alloc(columns * rows * CHANNELS);
  const sums = new Uint16Array(columns * CHANNELS);
  for (let row = 0; row < rows; row++) {
    sums.fill(0);
    for (let line = row * by; line < (row + 1) * by; line++) {
      let from = line * width * CHANNELS;
      for (let to = 0; to < sums.length; to += CHANNELS) {
        for (let column = 0; column < by; column++, from += CHANNELS) {
          sums[to]! += pixels[from]!;
          sums[to + 1]! += pixels[from + 1]!;
          sums[to + 2]! += pixels[from + 2]!;
        }
      }
    }
    const start = row * sums.length;
    for (let at = 0; at < sums.length; at++) reduced[start + at] = sums[at]! / (by * by);
  }
  return { width: columns, height: rows, pixels: reduced };
}

/**
 * Letters and paths of the same shape are smoothed in different ways: an edge may move by a pixel and be lighter. That
 * much is allowed, measured against how far ink and paper lie apart at the place.
 */
const MOST_OF_CONTRAST = 0.7;
const LEAST_DIFFERENCE = 20;
/** In pixels. What pales as a whole shows in the average of such squares. */
const BLOCK = 32;
const MOST_IN_BLOCK = 16;

export function arePicturesAlike(before: SecondPicture, after: SecondPicture): boolean {
  const { width, height, pixels: one } = before;
  const other = after.pixels;
  const sums = new Int32Array(Math.ceil(width / BLOCK));
  for (let y = 0; y < height; y++) {
    const isInside = y > 0 && y < height - 1;
    for (let x = 0, at = y * width * CHANNELS; x < width; x++, at += CHANNELS) {
      for (let channel = at; channel < at + 3; channel++) {
        const difference = one[channel]! - other[channel]!;
        if (difference === 0) continue;
        sums[Math.floor(x / BLOCK)]! += difference;
        if (Math.abs(difference) < LEAST_DIFFERENCE || !isInside || x === 0 || x === width - 1) continue;
        if (areApart(one, other, channel, width * CHANNELS)) return false;
      }
    }
    if (y % BLOCK !== BLOCK - 1) continue;
    if (sums.some((sum) => Math.abs(sum) > MOST_IN_BLOCK * BLOCK * BLOCK * 3)) return false;
    sums.fill(0);
  }
  return true;
}

/** Whether one picture has something there that the other has nowhere near. */
function areApart(one: Uint8Array, other: Uint8Array, at: number, row: number): boolean {
  const [darkest, lightest] = rangeAround(one, at, row, 1);
  const [otherDarkest, otherLightest] = rangeAround(other, at, row, 1);
  const farthest = Math.max(
    otherDarkest - one[at]!,
    one[at]! - otherLightest,
    darkest - other[at]!,
    other[at]! - lightest,
  );
  if (farthest <= LEAST_DIFFERENCE) return false;
  const [ink, paper] = rangeAround(one, at, row, 3);
  const [otherInk, otherPaper] = rangeAround(other, at, row, 3);
  return farthest > (Math.max(paper, otherPaper) - Math.min(ink, otherInk)) * MOST_OF_CONTRAST;
}

function rangeAround(picture: Uint8Array, at: number, row: number, reach: number): [darkest: number, lightest: number] {
  let [darkest, lightest] = [255, 0];
  for (let line = -reach; line <= reach; line++) {
    const middle = at + line * row;
    for (let place = middle - reach * CHANNELS; place <= middle + reach * CHANNELS; place += CHANNELS) {
      const value = picture[place];
      if (value === undefined) continue; // Above the first line or below the last.
      if (value < darkest) darkest = value;
      if (value > lightest) lightest = value;
    }
  }
  return [darkest, lightest];
}
