/*
 * Condenses lists of page numbers into readable ranges. Values that are not finite numbers are
 * dropped first, then the rest is worded as a range or as the whole book.
 */
import type { ImposeLayout } from '../../../../../shared/impose/imposeCommand.ts';
import { numberIn } from '../../../../../shared/impose/readValues.ts';
import { t } from '../../../../i18nRenderer.ts';

type Pages = readonly unknown[] | null | undefined;

/** "1–3, 5" */
export function rangeText(pages: Pages): string {
  // Duplicates go and the order is numeric, so each page either extends the last run or opens a
  // new one: 5, 2, 1, 3, 2 gives [1, 3] and [5, 5], hence "1–3, 5".
  const runs: [first: number, last: number][] = [];
  for (const page of [...new Set(numbersIn(pages))].sort((one, other) => one - other)) {
    const run = runs.at(-1);
    if (run && page === run[1] + 1) run[1] = page;
    else runs.push([page, page]);
  }
  return runs.map(([first, last]) => (first === last ? first : `${first}–${last}`)).join(', ');
}

/** "p. 1–3, 5", or "all pages" when they are as many as the book has. */
export function pagesText(pages: Pages, total?: number): string {
  const { length } = numbersIn(pages);
  if (!length) return '';
  return total && length >= total ? t('impose.allPages') : t('impose.pageRange', { range: rangeText(pages) });
}

/** What both sides of a sheet show. */
export function sheetPagesText(layout: ImposeLayout | null, sheet: number): string {
  // Several faces may carry the same sheet index; cells without a page add nothing.
  const faces = layout?.sheets.filter(({ index }) => index === sheet) ?? [];
  return pagesText(faces.flatMap(({ cells }) => cells.flatMap(({ page }) => page ?? [])));
}

const numbersIn = (pages: Pages) => (pages ?? []).map(numberIn).filter(Number.isFinite);
