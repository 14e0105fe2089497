/*
 * Works out which number text each page gets and where it stands on the sheet. The preset's
 * numbering rules become a map from page to text, with pages that carry no number left out; each
 * text is then anchored on an upright leaf and moved to the sheet together with that leaf.
 */
import type { Extent, ImposeEnginePreset } from '../../../app/shared/impose/imposeCommand.ts';
import { perMM } from '../../../app/shared/units.ts';
import type { PlacedText } from '../sheetPlan.ts';
import { type LeafSide, onSheet } from './printFaces.ts';

type Numbers = ImposeEnginePreset['numbers'];

/** What is printed on each page of the book; none where the preset leaves it out. */
export function numberPages(pageCount: number, numbers: Numbers): Map<number, string> {
  const excluded = readPageList(numbers.exclude, pageCount);
  const counted = new Map<number, number>();
  // With start_page 3, start 1 and 8 pages, page 3 gets 1 and page 8 gets 6.
  for (let [page, next] = [numbers.start_page, numbers.start]; page <= pageCount; page++) {
    // An excluded page still uses up a number unless exclude_from_count is set.
    if (!(numbers.exclude_from_count && excluded.has(page))) counted.set(page, next++);
  }
  // The last number given, not the page count. It is undefined only when no page is counted, and
  // then there are no texts.
  const total = [...counted.values()].at(-1);
  const texts = [...counted].map(([page, number]): [number, string] => [
    page,
    numbers.format.replaceAll('{page}', `${number}`).replaceAll('{total}', `${total}`),
  ]);
  return new Map(texts.filter(([page]) => !excluded.has(page)));
}

/** Such as "1, 3-4". */
function readPageList(text: string, pageCount: number): Set<number> {
  // A single "2" becomes [2, 2]. "5~4" stays [5, 4], and isIn puts the ends in order.
  const ranges = [...text.matchAll(/(\d+)(?:[-~–](\d+))?/g)].map(([, from, to = from]) => [Number(from), Number(to)]);
  const isIn = (page: number) => ranges.some((ends) => page >= Math.min(...ends) && page <= Math.max(...ends));
  return new Set(Array.from({ length: pageCount }, (_, at) => at + 1).filter(isIn));
}

/** How tall digits are, by the size of the text. */
export const DIGIT_HEIGHT = 0.73;

/** The distances count from the trim line, on the leaf as it is read. */
export function placeNumber(text: string, side: LeafSide, cell: Extent, numbers: Numbers): PlacedText {
  const [edge, place] = numbers.position.split('-') as ['top' | 'bottom', 'center' | 'outside' | 'inside'];
  const [marginX, marginY] = [numbers.margin_x ?? numbers.margin, numbers.margin_y ?? numbers.margin];
  const align = place === 'center' ? 'center' : (place === 'outside') === (side.spine === 'l') ? 'right' : 'left';
  // A point without size; y is the foot of the digits, so numbers at the top move down by the
  // digit height.
  const anchor = {
    x: { left: marginX, center: cell.w / 2, right: cell.w - marginX }[align],
    y: edge === 'bottom' ? cell.h - marginY : marginY + (numbers.size / perMM) * DIGIT_HEIGHT,
    w: 0,
    h: 0,
  };
  const { x, y } = onSheet(side, anchor);
  return { text, x, y, align, rotate: side.isTurned ? 180 : 0, size: numbers.size };
}
