import type { PageSizeChange } from '../../app/shared/intake/copyCommands.ts';
import { type StandardSize, standardSizes } from '../../app/shared/standardSizes.ts';
import { perMM } from '../../app/shared/units.ts';
import type { Rect } from '../pdf/mupdf.ts';

/** All in millimetres. Programs round sizes to whole points. */
const SAME = 0.5;
/** What a size may differ by when it was meant to be a standard one. */
const NEAR = 3;
/** Around a page, both edges together: 1, 2, 3 and 5 mm are in use. */
const BLEEDS = [2, 4, 6, 10];

export interface PageBoxes {
  /** What readers show. */
  visible: Rect;
  /** Where the finished page is cut, if the file says so. */
  trim?: Rect | undefined;
  /** Points per unit of the boxes. */
  unit: number;
  /** Whether the page says its size in one way only. */
  isInOrder: boolean;
}

export interface PageFit {
  /** The size that the page has in the copy; none where it stays as it is. */
  size?: string;
  change?: PageSizeChange;
  /** The part of the page that is left, in its own coordinates. */
  area: Rect;
  /** By how much that grows. */
  scale: number;
  keptFor?: 'book_with_bleed';
}

/** Only pages that were nearly of a standard size change; a business card stays one. */
export function fitPage({ visible, trim, unit, isInOrder }: PageBoxes): PageFit {
  const perMillimetre = perMM / unit;
  const sizeOf = ([left, bottom, right, top]: Rect) =>
    [(right - left) / perMillimetre, (top - bottom) / perMillimetre] as const;
  const stays: PageFit = { area: visible, scale: 1 };
  const size = sizeOf(visible);

  const exact = nearest(size, SAME);
  if (exact) return { ...stays, size: exact.key, ...(!isInOrder && { change: 'normalized' }) };

  const isCut = trim && sizeOf(trim).some((side, at) => side < size[at]! - SAME);
  const inside = isCut ? nearest(sizeOf(trim), SAME) : withBleed(size);
  if (inside?.isBook) return { ...stays, keptFor: 'book_with_bleed' };
  if (inside) {
    const area = middle(isCut ? trim : visible, inside.width * perMillimetre, inside.height * perMillimetre);
    return { size: inside.key, change: 'trimmed', area, scale: 1 };
  }

  const near = isCut ? undefined : nearest(size, NEAR);
  if (!near) return stays;
  // Both sides by the same factor, and no white edge: rather less than 2 mm fall away.
  const scale = Math.max(near.width / size[0], near.height / size[1]);
  const area = middle(visible, (near.width * perMillimetre) / scale, (near.height * perMillimetre) / scale);
  return { size: near.key, change: 'fitted', area, scale };
}

type Size = readonly [width: number, height: number];

function nearest([width, height]: Size, tolerance: number): StandardSize | undefined {
  return least(standardSizes(), (size) => {
    const sides = [Math.abs(width - size.width), Math.abs(height - size.height)];
    return Math.max(...sides) <= tolerance ? sides[0]! + sides[1]! : undefined;
  });
}

/** A standard size with the same edge all around. */
function withBleed([width, height]: Size): StandardSize | undefined {
  return least(standardSizes(), (size) => {
    const [x, y] = [width - size.width, height - size.height];
    return BLEEDS.some((bleed) => Math.max(Math.abs(x - bleed), Math.abs(y - bleed)) <= SAME) ? x : undefined;
  });
}

export function least<Value>(
  values: Iterable<Value>,
  measure: (value: Value) => number | undefined,
): Value | undefined {
  let [best, smallest] = [undefined as Value | undefined, Number.POSITIVE_INFINITY];
  for (const value of values) {
    const measured = measure(value) ?? Number.POSITIVE_INFINITY;
    if (measured < smallest) [best, smallest] = [value, measured];
  }
  return best;
}

function middle([left, bottom, right, top]: Rect, width: number, height: number): Rect {
  const [x, y] = [(left + right - width) / 2, (bottom + top - height) / 2];
  return [x, y, x + width, y + height];
}
