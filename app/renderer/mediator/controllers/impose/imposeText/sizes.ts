import { findStandardSize, SIZE_MATCH_TOL_MM } from '../../../../../shared/impose/bookSizes.ts';
import type { Extent } from '../../../../../shared/impose/imposeCommand.ts';
import { PAPER_SIZES } from '../../../../../shared/impose/preset.ts';
import { t, textOfCode } from '../../../../i18nRenderer.ts';
import { mm, sizeText } from './numbers.ts';

/** Of a standard size by its key; one that has no name here keeps its key. */
export function sizeName(key: string | null | undefined): string {
  return key ? textOfCode(`impose.size.${key}`, key) : '';
}

/** "A5 148×210", "A4 landscape 297×210" or "200×280" */
export function sizeShort(w: number, h: number): string {
  return [namedSize(findStandardSize({ w, h })?.name, { w, h }), sizeText(w, h)].filter(Boolean).join(' ');
}

/** "A5 portrait 148 × 210" or "200 × 280" */
export function pageSizeText(w: number, h: number): string {
  return [standardName({ w, h }), `${mm(w)} × ${mm(h)}`].filter(Boolean).join(' ');
}

/** "A5 portrait"; nothing for a size that has no name. */
export function standardName(page: Extent): string {
  const key = findStandardSize(page)?.name;
  const isPortrait = page.h - page.w > SIZE_MATCH_TOL_MM;
  return key && isPortrait ? `${sizeName(key)} ${t('impose.orient.portrait')}` : namedSize(key, page);
}

/** "A5", or "A5 landscape" for a page that lies across. */
export function namedSize(key: string | null | undefined, page: Extent): string {
  return key && isLandscape(page) ? `${sizeName(key)} ${t('impose.orient.landscape')}` : sizeName(key);
}

/** Of a press sheet, whichever way it lies. */
export function paperName(w: number, h: number): string {
  const paper = PAPER_SIZES.find((size) => (size.w === w && size.h === h) || (size.w === h && size.h === w));
  return paper ? t(`impose.paper.${paper.key}`) : '';
}

const isLandscape = ({ w, h }: Extent) => w - h > SIZE_MATCH_TOL_MM;
