import type { BoxNestOptions, PlacedSheetBox, SheetBox, SheetLayout } from '../../shared/channels/index.ts';
import type { RoundMark } from '../../shared/nest/registerMarks.ts';
import { copyId } from '../../shared/nest/sheetNesting.ts';
import { fillSheet } from './fillSheet.ts';
import { exact, MaxRects, type PackingOrder } from './MaxRects.ts';

/** Packs rectangular boxes onto as many sheets of a fixed size as they need. Lengths are millimetres. */
export function nestBoxes(
  boxes: readonly SheetBox[],
  sheetW: number,
  sheetH: number,
  {
    padding = 3,
    margin = 0,
    rotate = true,
    sort = true,
    mostSheets = Number.POSITIVE_INFINITY,
    mostCopies = Number.POSITIVE_INFINITY,
    taken = [],
    marks = [],
  }: BoxNestOptions = {},
): SheetLayout {
  const width = exact(sheetW - 2 * margin);
  const height = exact(sheetH - 2 * margin);
  const exceeds = (across: number, down: number) => exact(across) > width || exact(down) > height;
  const tooLarge = ({ w, h }: SheetBox) => exceeds(w, h) && (!rotate || exceeds(h, w));

  const unplaced: SheetBox[] = boxes.filter(tooLarge).map((box) => ({ ...box, reason: 'too_large' }));
  const fitting = boxes.filter((box) => !tooLarge(box));
  if (sort) fitting.sort((a, b) => Math.max(b.w, b.h) - Math.max(a.w, a.h));
  const mostOnSheet = ({ w, h }: SheetBox) =>
    Math.ceil(((width + padding) * (height + padding)) / ((w + padding) * (h + padding)));
  // A box that fills all wanted sheets alone would leave none of them to the others.
  const isEndless = (box: SheetBox) => (box.copies ?? 1) > Math.min(mostCopies, mostSheets * mostOnSheet(box));
  fitting.sort((a, b) => Number(isEndless(a)) - Number(isEndless(b)));
  const waiting = new WaitingBoxes(fitting, mostOnSheet);

  const marksInside = marks.map(({ centre: [x, y], radius }): RoundMark => {
    return { centre: [x - margin, y - margin], radius };
  });

  const pages: PlacedSheetBox[][] = [];
  let placedCount = 0;
  while (pages.length < mostSheets && placedCount < mostCopies) {
    // The last box of a row and of a column needs no gap behind it: the sheet is larger by that gap.
    const emptySheet = (order?: PackingOrder) => new MaxRects(width + padding, height + padding, padding, order);
    const page = fillSheet(waiting.forOneSheet(), emptySheet, { taken, marks: marksInside, rotate });
    if (page.length === 0) break;
    waiting.take(new Set(page.map(({ box }) => box)));
    placedCount += page.length;
    pages.push(page.map(({ placed }) => ({ ...placed, x: exact(placed.x + margin), y: exact(placed.y + margin) })));
  }
  for (const box of waiting.rest()) unplaced.push(box);

  return {
    pages,
    unplaced,
    stats: {
      totalBoxes: countCopies(boxes),
      placedCount,
      unplacedCount: countCopies(unplaced),
      pageCount: pages.length,
      fillRates: pages.map((page) => fillRate(page, sheetW * sheetH)),
    },
  };
}

function countCopies(boxes: readonly SheetBox[]): number {
  return boxes.reduce((count, { copies = 1 }) => count + copies, 0);
}

interface WaitingCopy {
  box: SheetBox;
  /** The place of all its copies in the order of packing. */
  place: number;
}

/** The copies of one size. */
interface Stock {
  mostOnSheet: number;
  offered: WaitingCopy[];
  later: Iterator<WaitingCopy>;
}

/** However many copies wait, a sheet is only offered those that it has area for, and only these are made. */
class WaitingBoxes {
  readonly #boxes: readonly SheetBox[];
  readonly #stocks: Stock[];
  /** Copies by the place of their box. */
  readonly #left: number[];

  constructor(boxes: readonly SheetBox[], mostOnSheet: (box: SheetBox) => number) {
    this.#boxes = boxes;
    this.#left = boxes.map(({ copies = 1 }) => copies);
    const places = new Map<string, number[]>();
    for (const [place, { w, h }] of boxes.entries()) {
      const alike = places.get(`${w} ${h}`);
      if (alike) alike.push(place);
      else places.set(`${w} ${h}`, [place]);
    }
    this.#stocks = Array.from(places.values(), (alike) => {
      return { mostOnSheet: mostOnSheet(boxes[alike[0]!]!), offered: [], later: copiesAt(alike, boxes) };
    });
  }

  forOneSheet(): SheetBox[] {
    for (const { offered, later, mostOnSheet } of this.#stocks) {
      while (offered.length < mostOnSheet) {
        const next = later.next();
        if (next.done) break;
        offered.push(next.value);
      }
    }
    // Sorting would take longer than packing.
    const inOrder = this.#boxes.map((): SheetBox[] => []);
    for (const { offered } of this.#stocks) for (const { place, box } of offered) inOrder[place]!.push(box);
    return inOrder.flat();
  }

  take(used: ReadonlySet<SheetBox>): void {
    for (const stock of this.#stocks) {
      const isUsed = ({ box }: WaitingCopy) => used.has(box);
      for (const { place } of stock.offered.filter(isUsed)) this.#left[place]! -= 1;
      stock.offered = stock.offered.filter((copy) => !isUsed(copy));
    }
  }

  rest(): SheetBox[] {
    return this.#boxes.flatMap((box, place) => {
      const copies = this.#left[place]!;
      if (copies === 0) return [];
      return box.copies === undefined ? [box] : [{ ...box, copies }];
    });
  }
}

function* copiesAt(places: readonly number[], boxes: readonly SheetBox[]): Generator<WaitingCopy, undefined> {
  for (const place of places) {
    const { copies, ...box } = boxes[place]!;
    if (copies === undefined) yield { box: boxes[place]!, place };
    else
      for (let copy = 1; copy <= copies; copy += 1) yield { box: { ...box, id: copyId(box.id, copy, copies) }, place };
  }
}

/** Per cent of the whole sheet, margins included, to one decimal. */
function fillRate(page: readonly PlacedSheetBox[], sheetArea: number): number {
  const used = page.reduce((area, { w, h }) => area + w * h, 0);
  return Math.round((used / sheetArea) * 1000) / 10;
}

/** The item records of a sheet PDF. */
export function toJobOutItems(page: readonly PlacedSheetBox[]) {
  return page.map(({ file, id, x, y, w, h, rotated }) => ({
    file: (file as string | undefined) || id,
    x: toHundredths(x),
    y: toHundredths(y),
    w,
    h,
    rot: rotated ? 90 : 0,
    anchor: 'TL',
  }));
}

function toHundredths(length: number): number {
  return Math.round(length * 100) / 100;
}

/** The size that a name such as "card_90.5mmx50mm.pdf" gives. */
export function parseSizeFromFilename(name: string): { w: number; h: number } | null {
  const found = /(\d+(?:\.\d+)?)mm[x×](\d+(?:\.\d+)?)mm/i.exec(name);
  return found ? { w: Number(found[1]), h: Number(found[2]) } : null;
}

/** One box for each file whose name gives its size. */
export function buildBoxesFromFilenames(names: readonly string[]): SheetBox[] {
  return names.flatMap((name) => {
    const size = parseSizeFromFilename(name);
    if (size) return [{ id: name, file: name, ...size }];
    console.warn(`[nestBoxes] No size in the file name: ${name}`);
    return [];
  });
}
