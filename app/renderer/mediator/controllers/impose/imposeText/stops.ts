/*
 * Words a stop of the engine as a heading, a detail and the options that can resolve it. The
 * stop's code picks the branch, and its values fill in the numbers. Stops over page sizes offer
 * what the engine lists, a sheet that is too small offers at most turning it, and the rest have no
 * options.
 */
import type { ImposeStop } from '../../../../../shared/impose/imposeCommand.ts';
import { t, textOfCode } from '../../../../i18nRenderer.ts';
import { mm } from './numbers.ts';
import { pageSizeText } from './sizes.ts';
import type { Wording } from './warnings.ts';

export interface StopWording extends Wording {
  hint?: string;
  options: { id: ImposeStop['options'][number]; label: string; recommended: boolean }[];
}

/** `base` names the size of the book, as "A5 148 × 210"; without it the stop's own numbers do. */
export function stopText(stop: ImposeStop, base = ''): StopWording {
  const { code, options } = stop;
  const values = stop.values as Record<string, number>;
  switch (code) {
    case 'mixed_landscape':
    case 'mixed_smaller':
    case 'mixed_larger': {
      const [cellw, cellh] = [mm(values['base_w']), mm(values['base_h'])];
      const size = pageSizeText(values['w']!, values['h']!);
      // The order of the engine's options matters: the first is marked as recommended, except
      // where it is 'skip'. Without `base`, the cell's own size is named instead.
      return {
        head: t('impose.stop.pageHead', { page: stop.page, size }),
        detail: t(`impose.stop.${code}`, { cellw, cellh, base: base || `${cellw} × ${cellh}` }),
        options: options.map((id, at) => ({
          id,
          label: choiceText(id, base),
          recommended: at === 0 && id !== 'skip',
        })),
      };
    }
    // Turning the sheet is offered only if the engine lists it; the hint then gives the turned
    // size, else general advice. It is not marked as recommended.
    case 'sheet_too_small': {
      const isTurnable = options.includes('rotate_sheet');
      const [w, h] = [mm(values['rotated_w']), mm(values['rotated_h'])];
      return {
        head: t('impose.stop.sheet_too_smallHead'),
        detail: t('impose.stop.sheet_too_small', {
          needw: mm(values['need_w']),
          needh: mm(values['need_h']),
          availw: mm(values['avail_w']),
          availh: mm(values['avail_h']),
        }),
        hint: isTurnable ? t('impose.stop.sheetRotateFits', { w, h }) : t('impose.stop.sheetHint'),
        options: isTurnable ? [{ id: 'rotate_sheet', label: choiceText('rotate_sheet'), recommended: false }] : [],
      };
    }
    case 'open_failed':
      // A reason without a text of its own is worded as a damaged file.
      return {
        head: t('impose.stop.open_failedHead'),
        detail: textOfCode(`impose.stop.reason.${stop.values['reason']}`, t('impose.stop.reason.damaged')),
        options: [],
      };
    case 'no_pages':
      return { head: t('impose.stop.no_pagesHead'), detail: t('impose.stop.no_pages'), options: [] };
    default:
      // An unknown code is shown as it is, so the stop stays visible.
      return { head: code, detail: '', options: [] };
  }
}

export function choiceText(id: ImposeStop['options'][number], base = ''): string {
  // Only 'scale_up' has a wording that names the target size, and only if `base` is given.
  return id === 'scale_up' && base ? t('impose.choice.scale_upTo', { base }) : t(`impose.choice.${id}`);
}
