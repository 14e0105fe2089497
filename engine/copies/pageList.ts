/*
 * Turns lists of page numbers into short range text, paired with how many pages were listed.
 */
import type { CountedPages } from '../../app/shared/intake/copyCommands.ts';

/** `1-6,8`, from page numbers in ascending order. */
export function pageList(pages: readonly number[]): string {
  const ranges: [first: number, last: number][] = [];
  for (const page of pages) {
    const last = ranges.at(-1);
    // Grows the open range in place: 1, 2, 3, 5 turns [1, 1] into [1, 3], then 5 opens [5, 5].
    if (last?.[1] === page - 1) last[1] = page;
    else ranges.push([page, page]);
  }
  return ranges.map(([first, last]) => (first === last ? `${first}` : `${first}-${last}`)).join(',');
}

export const counted = (pages: readonly number[]): CountedPages => ({ pages: pageList(pages), count: pages.length });
