/** The paper that an order names, against the pages of its files. Sides are in millimetres, the short one first. */

import type { PageBoxes, PageSizes } from './inspectCommand.ts';
import type { OrderPaper } from './inspection.ts';

/**
 * Allowed on each side separately, in millimetres and inclusive: 268 to 272 passes for 270.
 */
const TOLERANCE = 2;
/** 3 mm on each edge. */
const BLEED = 6;
/** A4 and the Korean 8절 differ by 2 %, and the one still fits the other well. */
const RATIO_TOLERANCE = 0.03;
/**
 * Limits only the listed page numbers; `diffCount` still counts all pages that differ.
 */
const MOST_PAGES = 200;

const NAMED_SIZES: readonly [name: string, short: number, long: number][] = [
  ['A3', 297, 420],
  ['A4', 210, 297],
  ['A5', 148, 210],
  ['A6', 105, 148],
  ['B4', 257, 364],
  ['B5', 182, 257],
  ['B6', 128, 182],
  ['8절', 270, 390],
  ['16절', 195, 270],
];

type Size = readonly [short: number, long: number];

export interface OptionPaper {
  name: string;
  w: number;
  h: number;
}

/** What the text of a product option says of paper and sides; null for an empty one. */
export function parseProductOption(
  text: unknown,
): { raw: string; paper: OptionPaper | null; sides: OrderPaper['sides'] } | null {
  // Korean text can arrive with its syllables split into single letters; NFC joins them, without
  // which the patterns below would not match.
  const option = String(text ?? '')
    .normalize('NFC')
    .trim();
  if (!option) return null;
  const values = option.replace(/단면\s*\/\s*양면|양면\s*\/\s*단면/g, ''); // The name of the option, no choice.
  // Where both words are left, double-sided wins.
  const sides = values.includes('양면') ? 'double' : values.includes('단면') ? 'single' : null;
  return { raw: option.slice(0, 500), paper: paperIn(option), sides };
}

function paperIn(option: string): OptionPaper | null {
  // The unit must follow the second number, so "100x150" without "mm" is no size. The first match
  // counts.
  const size = /(\d+(?:\.\d+)?)\s*[xX×*]\s*(\d+(?:\.\d+)?)\s*mm/.exec(option);
  // Without a match both numbers are NaN, which the next line turns into null.
  const [short, long] = sorted(Number(size?.[1]), Number(size?.[2]));
  if (!size || !(short > 0)) return null;
  const before = option.slice(0, size.index);
  const bracket = before.lastIndexOf('(');
  // The name is taken only when the size stands in a bracket that is still open. "용지 :
  // 8절지(270x390mm)" gives "8절지", the text between the last colon, slash or bar and the bracket.
  const isInBrackets = bracket >= 0 && !before.includes(')', bracket);
  const name = isInBrackets ? (before.slice(0, bracket).split(/[:/|]/).at(-1)?.trim() ?? '') : '';
  // Spreading cuts by code points, so a character made of two code units is not torn apart.
  return { name: [...name].slice(0, 20).join(''), w: short, h: long };
}

export type PaperCheck =
  | { status: 'skip'; reason: 'no_paper' | 'no_pages' }
  | { status: 'same'; bleed: boolean }
  | {
      status: 'differ';
      /** The most frequent size that differs. */
      file: OptionPaper;
      /**
       * The percentage, rounded down, at which a page of `file` still fits the ordered paper on
       * both sides; above 100 it has to be enlarged.
       */
      scalePct: number;
      /**
       * Scaling alone can't fill the paper, as the proportions are more than 3 % apart.
       */
      ratioDiffers: boolean;
      partial: boolean;
      /** Empty when all differ, or when it is not known which. */
      pages: number[];
      diffCount: number;
      total: number;
      /**
       * How many groups of sizes differ; all sizes that were not listed singly count as one.
       */
      kinds: number;
    };

/**
 * Sorts the page groups into those that fit the paper and those that don't. When all fit the
 * result is 'same', otherwise the most frequent differing size stands for the rest. Groups without
 * a positive size are ignored, and if none is left there is nothing to compare.
 */
export function checkOrderPaper(paper: OptionPaper | null, boxes: PageBoxes | null | undefined): PaperCheck {
  if (!paper || !(paper.w > 0 && paper.h > 0)) return { status: 'skip', reason: 'no_paper' };
  const groups = (boxes?.groups ?? []).filter(({ w, h }) => w > 0 && h > 0);
  if (!boxes || groups.length === 0) return { status: 'skip', reason: 'no_pages' };

  const wanted = sorted(paper.w, paper.h);
  let bleed = false;
  // Also sets `bleed` as a side effect once a group fits only with it. For 270×390 a page may be
  // 268 to 272 wide, or 274 to 278 with bleed, so 273 fits neither. A trimmed page gets no such
  // allowance, since its size is already the final one.
  const fits = (sizes: readonly Size[], isTrimmed: boolean) => {
    if (sizes.every((size) => isAlike(size, wanted))) return true;
    const fitsWithBleed = !isTrimmed && sizes.every((size) => isAlike(size, [wanted[0] + BLEED, wanted[1] + BLEED]));
    bleed ||= fitsWithBleed;
    return fitsWithBleed;
  };

  const others = groups
    .filter(({ w, h, trim }) => !fits([sorted(w, h)], trim))
    .map(({ w, h, count, pages }) => ({ size: sorted(w, h), count, pages }));
  const { rest } = boxes;
  // Sizes beyond the listed groups are known only by their extremes. If the smallest and the
  // largest both fit the same target, so does everything between them; otherwise the largest
  // stands for all.
  if (rest && rest.count > 0) {
    const largest: Size = [rest.short_max, rest.long_max];
    const isSame = fits([[rest.short_min, rest.long_min], largest], rest.trim_any);
    if (!isSame) others.push({ size: largest, count: rest.count, pages: [] });
  }
  const [first, ...more] = others;
  if (!first) return { status: 'same', bleed };

  // On a tie the earlier group stays.
  const main = more.reduce((most, each) => (each.count > most.count ? each : most), first);
  const [short, long] = main.size;
  // The tighter side decides, so that nothing sticks out over the paper.
  const scale = Math.min(wanted[0] / short, wanted[1] / long);
  const diffCount = sum(others);
  const total = boxes.pages || sum(groups);
  const partial = diffCount < total;
  const [w, h] = [tenths(short), tenths(long)];
  return {
    status: 'differ',
    file: { w, h, name: namedSize(short, long) },
    scalePct: Math.floor(scale * 100),
    ratioDiffers: Math.abs(wanted[1] / wanted[0] / (long / short) - 1) > RATIO_TOLERANCE,
    partial,
    pages: partial && !boxes.groups_truncated ? pagesOf(others.flatMap(({ pages }) => pages)) : [],
    diffCount,
    total,
    kinds: others.length,
  };
}

/** Where an inspection only counted the sizes of pages. */
export function pageBoxesFromSizes(sizes: PageSizes | null | undefined): PageBoxes | null {
  // These sizes come without page numbers or trim information. Marking the groups as truncated
  // keeps `checkOrderPaper` from listing pages.
  const groups = (sizes?.top ?? [])
    .filter(([w, h]) => w > 0 && h > 0)
    .map(([w, h, count = 0]) => ({ w, h, trim: false, count, pages: [] }));
  return groups.length ? { pages: sum(groups), groups, groups_truncated: true } : null;
}

/**
 * Expands runs of first and last page, both included: [3, 4] and [9, 9] give 3, 4, 9. The limit
 * applies before sorting, so with too many pages the earlier runs are the ones listed.
 */
function pagesOf(runs: readonly (readonly [number, number])[]): number[] {
  const pages: number[] = [];
  for (const [first, last] of runs) {
    for (let page = first; page <= last && pages.length < MOST_PAGES; page++) pages.push(page);
  }
  return pages.sort((a, b) => a - b);
}

const sum = (groups: readonly { count: number }[]) => groups.reduce((total, { count }) => total + count, 0);
const sorted = (a: number, b: number): Size => (a <= b ? [a, b] : [b, a]);
const isAlike = (a: Size, b: Size) => Math.abs(a[0] - b[0]) <= TOLERANCE && Math.abs(a[1] - b[1]) <= TOLERANCE;
const tenths = (length: number) => Math.round(length * 10) / 10;

/** Its usual name, whichever way it lies; empty when it has none. */
function namedSize(w: number, h: number): string {
  return NAMED_SIZES.find(([, short, long]) => isAlike(sorted(w, h), [short, long]))?.[0] ?? '';
}

/** "8절지" is shown as "8절". */
export function paperDisplayName(name: string): string {
  // Drops only the last syllable; other names stay as they are.
  return name.endsWith('절지') ? name.slice(0, -1) : name;
}

/** A length in millimetres: "270", "210.5". */
export function mmLength(length: number): string {
  return String(tenths(Number(length) || 0));
}

/** "8절(270×390)" */
export function paperLabel({ name, w, h }: OptionPaper): string {
  const size = `${mmLength(w)}×${mmLength(h)}`;
  return name ? `${paperDisplayName(name)}(${size})` : size;
}

/** "8절 270×390 · 양면" */
export function paperInfoKo({ name, w, h }: OptionPaper, sides: OrderPaper['sides']): string {
  const size = `${mmLength(w)}×${mmLength(h)}`;
  const printed = { double: ' · 양면', single: ' · 단면' };
  return (name ? `${paperDisplayName(name)} ${size}` : size) + (sides ? printed[sides] : '');
}
