/*
 * Measures pages in millimetres and finds out whether a document mixes paper sizes. Measured pages
 * are first grouped by exactly equal size; the groups, largest first, are then merged into kinds
 * of paper with some tolerance, and more than one kind makes a finding. That order matters,
 * because the most common size becomes the measure for its neighbours.
 */
import type { Finding, PageBoxes, PageBoxGroup, PageSizes } from '../../app/shared/intake/inspectCommand.ts';
import { perMM } from '../../app/shared/units.ts';
import type * as mupdf from '../pdf/mupdf.ts';
import { rectangle } from '../pdf/objects.ts';

/** In millimetres, as shown: turned pages are measured upright. */
export interface PageSize {
  page: number;
  w: number;
  h: number;
  /** Of the trimmed page; else of the visible one. */
  trim: boolean;
}

export function measurePage(object: mupdf.PDFObject, page: number): PageSize {
  const media = rectangle(object.getInheritable('MediaBox')) ?? LETTER;
  const visible = within(rectangle(object.getInheritable('CropBox')), media);
  const trimmed = rectangle(object.get('TrimBox'));
  // The trimmed page is held against the media box, not against the visible part.
  const [left, bottom, right, top] = trimmed ? within(trimmed, media) : visible;
  // A unit of 0 would leave the page without any size, so 1 takes its place.
  const unit = object.get('UserUnit').asNumber() || 1;
  const [w, h] = [inMillimetres((right - left) * unit), inMillimetres((top - bottom) * unit)];
  // 90 and 270 give 1 and 3, which are odd; 180 gives 2. Compared with 0 because -90 leaves a
  // remainder of -1.
  const isTurned = Math.round(object.getInheritable('Rotate').asNumber() / 90) % 2 !== 0;
  return { page, w: isTurned ? h : w, h: isTurned ? w : h, trim: trimmed !== undefined };
}

/**
 * Rounded to tenths: 612 points become 215.9.
 */
export const inMillimetres = (points: number) => Math.round((points / perMM) * 10) / 10;

/** What readers take where nothing is said. */
const LETTER: mupdf.Rect = [0, 0, 612, 792];

/** The part of a box that lies in another one; all of that where they don't meet. */
function within(box: mupdf.Rect | undefined, outer: mupdf.Rect): mupdf.Rect {
  if (!box) return outer;
  // The lower left corner takes the larger values, the upper right one the smaller: [-10, 0, 600,
  // 800] in [0, 0, 612, 792] becomes [0, 0, 600, 792].
  const [left, bottom, right, top] = [0, 1, 2, 3].map((at) =>
    at < 2 ? Math.max(box[at]!, outer[at]!) : Math.min(box[at]!, outer[at]!),
  ) as mupdf.Rect;
  return right > left && top > bottom ? [left, bottom, right, top] : outer;
}

const MOST_GROUPS = 40;

export function groupPages(sizes: readonly PageSize[]): PageBoxes {
  const groups = new Map<string, PageBoxGroup>();
  for (const { page, w, h, trim } of sizes) {
    // Equal sizes stay apart when only one of them comes from a trim box.
    const key = `${w} ${h} ${trim}`;
    let group = groups.get(key);
    if (!group) groups.set(key, (group = { w, h, trim, count: 0, pages: [] }));
    group.count++;
    const last = group.pages.at(-1);
    // Pages are kept as runs, which needs them in ascending order: 1, 2, 3 and 5 become [1, 3] and
    // [5, 5].
    if (last?.[1] === page - 1) last[1] = page;
    else group.pages.push([page, page]);
  }
  const sorted = [...groups.values()].sort((a, b) => b.count - a.count);
  const rest = sorted.slice(MOST_GROUPS);
  const boxes = { pages: sizes.length, groups: sorted.slice(0, MOST_GROUPS), groups_truncated: rest.length > 0 };
  if (!rest.length) return boxes;
  // Short and long sides instead of width and height, so that upright and lying pages share one
  // range.
  const short = rest.map(({ w, h }) => Math.min(w, h));
  const long = rest.map(({ w, h }) => Math.max(w, h));
  return {
    ...boxes,
    rest: {
      count: rest.reduce((sum, { count }) => sum + count, 0),
      short_min: Math.min(...short),
      short_max: Math.max(...short),
      long_min: Math.min(...long),
      long_max: Math.max(...long),
      trim_any: rest.some(({ trim }) => trim),
    },
  };
}

/** Sheets of one paper differ by as much when they are scanned or come from several programs. */
const SAME_SIZE = 2;
const MOST_SIZES = 10;

export function countSizes({ groups }: PageBoxes): PageSizes {
  const kinds: PageSizes['top'] = [];
  for (const { w, h, count } of groups) {
    // Width and height are compared in order: 211 × 296 joins 210 × 297, but 297 × 210 is a kind
    // of its own.
    const same = kinds.find((kind) => Math.abs(kind[0] - w) <= SAME_SIZE && Math.abs(kind[1] - h) <= SAME_SIZE);
    if (same) same[2] += count;
    else kinds.push([Math.round(w), Math.round(h), count]);
  }
  // Merging can change which kind has the most pages, so the order of the groups no longer holds.
  kinds.sort((a, b) => b[2] - a[2]);
  return { kinds: kinds.length, top: kinds.slice(0, MOST_SIZES) };
}

export function checkSizes(sizes: PageSizes): Finding[] {
  return sizes.kinds > 1 ? [{ code: 'mixed_page_sizes', level: 'caution', ...sizes }] : [];
}
