/*
 * Words the choice a user has when the pages of a file and the cell of a preset differ in size.
 * The values of a warning are read once through a cast, then turned into a heading, comparison
 * lines and three options: keep the original size, centre, or scale to fit. `isSizeWarning` has to
 * be asked first, since the other functions take the values for granted. The same difference text
 * serves the comparison and the notes of the options.
 */
import { SIZE_MATCH_TOL_MM } from '../../../../../shared/impose/bookSizes.ts';
import { type ImposeWarning, SIZE_CHOICES, type SizeChoice } from '../../../../../shared/impose/imposeCommand.ts';
import type { ImposePreset } from '../../../../../shared/impose/preset.ts';
import { numberIn } from '../../../../../shared/impose/readValues.ts';
import { t } from '../../../../i18nRenderer.ts';
import { mm, mm2, sizeText } from './numbers.ts';
import { sizeName } from './sizes.ts';

const SIZE_CODES = ['detect_fallback', 'size_mismatch'];

/** What the engine tells of pages whose size only the user can settle. */
interface SizeValues {
  preset_w: number;
  preset_h: number;
  w: number;
  h: number;
  /** The page less the preset's cell. */
  dw: number;
  /**
   * Positive where the page is larger and gets cut, negative where white is left.
   */
  dh: number;
  scan: boolean;
  same_shape: boolean;
  preset_size: string | null;
  shape_pct: number;
  /**
   * Percentages: 100 leaves the size as it is.
   */
  fit_pct: number;
  recommended: SizeChoice;
  choice?: SizeChoice;
  original: {
    need_w: number;
    need_h: number;
    sheet_w: number;
    sheet_h: number;
    fits: boolean;
    fits_rotated: boolean;
  };
}

export interface SizeOption {
  id: SizeChoice;
  label: string;
  notes: string[];
  recommended: boolean;
  selected: boolean;
  disabled: boolean;
}

export interface SizeChoiceView {
  head: string;
  lines: string[];
  options: SizeOption[];
  choice: SizeChoice | null;
  /**
   * True only while the warning asks for a choice and no known one has been made.
   */
  needsChoice: boolean;
}

/** Results of earlier engines don't say what there is to choose from. */
export function isSizeWarning({ code, values }: ImposeWarning): boolean {
  // Both the code and a finite `preset_w` are needed; otherwise the texts below would have no
  // sizes to compare.
  return SIZE_CODES.includes(code) && Number.isFinite(numberIn(values?.['preset_w']));
}

/** `otherFit` is a preset on whose sheet the pages have room as large as they are; null: there is none. */
export function sizeChoiceView(warning: ImposeWarning, otherFit?: ImposePreset | null): SizeChoiceView {
  const values = sizeValuesOf(warning);
  const { scan, preset_w, preset_h, w, h, dw, dh, fit_pct, recommended } = values;
  // A choice that is not in SIZE_CHOICES counts as none, so the user is asked again if the warning
  // needs one.
  const choice = SIZE_CHOICES.find((known) => known === values.choice) ?? null;
  // The pages fit neither upright nor turned; values without `original` count as such, too.
  const isDeadEnd = !values.original?.fits && !values.original?.fits_rotated;
  // A `fit_pct` of 0 or none counts as 100. Above 1 the option is worded as enlarging, otherwise
  // as reducing.
  const growth = (fit_pct || 100) / 100;
  // What is still cut or white after scaling. A page of 100×150 at 120 % becomes 120×180; on a
  // cell of 120×190 that leaves 0 across and -10 down.
  const left = sizeDiffText(w * growth - preset_w, h * growth - preset_h, scan);

  // Empty notes are dropped here, so callers may pass ''. In a dead end 'original' is disabled,
  // unless it is the choice already made: that one stays enabled.
  const option = (id: SizeChoice, label: string, ...notes: string[]): SizeOption => ({
    id,
    label,
    notes: notes.filter(Boolean),
    recommended: recommended === id,
    selected: choice === id,
    disabled: id === 'original' && isDeadEnd && choice !== id,
  });
  return {
    head: headOf(warning),
    lines: [
      t('impose.fit.compare', {
        preset: sizeText(preset_w, preset_h),
        file: sizeText(w, h),
        diff: sizeDiffText(dw, dh, scan),
      }),
      ...(values.same_shape ? [sameShapeText(values)] : []),
    ],
    options: [
      option(
        'original',
        t('impose.fit.opt.original'),
        originalNote(values),
        isDeadEnd && otherFit !== undefined ? otherFitNote(otherFit) : '',
      ),
      option('center', t('impose.fit.opt.center'), sizeDiffText(dw, dh, scan)),
      option(
        'fit',
        t(growth > 1 ? 'impose.fit.opt.fitUp' : 'impose.fit.opt.fitDown', { pct: mm(growth * 100) }),
        values.same_shape ? t('impose.fit.note.fitFull') : left,
      ),
    ],
    choice,
    needsChoice: warning.needs_choice === true && !choice,
  };
}

/** Why a job can't be exported yet; `more` others wait for a choice, too. */
export function needsChoiceToast(warning: ImposeWarning, fileName: string, more: number): string {
  const { w, h, preset_w, preset_h } = sizeValuesOf(warning);
  const sizes = { file: sizeText(w, h), preset: sizeText(preset_w, preset_h) };
  const reason = t('impose.export.needsChoiceToast', sizes);
  return more > 0 ? `${t('impose.export.needsChoiceMore', { name: fileName, count: more })} ${reason}` : reason;
}

/** What is cut off where a page is larger than its place, and what stays white where it is smaller. */
export function sizeDiffText(dw: number, dh: number, isScan = false): string {
  // The page sits in the middle, so each side gets half of the difference: 6 mm across are 3 mm
  // left and 3 mm right.
  const values = {
    what: t(isScan ? 'impose.fit.what.edge' : 'impose.fit.what.content'),
    lr: mm2(Math.abs(dw) / 2),
    tb: mm2(Math.abs(dh) / 2),
  };
  const [acrossIs, downIs] = [dw, dh].map((difference) => {
    // Differences within the tolerance are not mentioned; if neither direction exceeds it, the
    // whole text is empty.
    if (Math.abs(difference) <= SIZE_MATCH_TOL_MM) return null;
    return difference > 0 ? 'cut' : 'margin';
  });
  // One text covers both directions if they are cut alike or white alike. Otherwise each gets its
  // own part: 6 across and -4 down, both beyond the tolerance, give 'cutLr' with 3 and 'marginTb'
  // with 2.
  if (acrossIs && acrossIs === downIs) return t(`impose.fit.${acrossIs}Both`, values);
  const across = acrossIs ? [`${acrossIs}Lr` as const] : [];
  const down = downIs ? [`${downIs}Tb` as const] : [];
  const parts = [...across, ...down].sort(); // What is cut comes first.
  return parts.map((part) => t(`impose.fit.${part}`, values)).join(', ');
}

const sizeValuesOf = ({ values }: ImposeWarning) => values as unknown as SizeValues;

function headOf(warning: ImposeWarning): string {
  if (warning.code === 'size_mismatch') return t('impose.warn.size_mismatch');
  return t(sizeValuesOf(warning).scan ? 'impose.fit.headScan' : 'impose.warn.detect_fallback');
}

function sameShapeText({ preset_size, shape_pct }: SizeValues): string {
  // Without a named preset size a general word takes its place, and the particle below is chosen
  // for that word.
  const name = sizeName(preset_size) || t('impose.fit.presetSize');
  const verb = t(shape_pct >= 100 ? 'impose.fit.enlarged' : 'impose.fit.reduced');
  return t(`impose.fit.sameShape${objectParticleKey(name)}`, { name, verb, pct: mm(shape_pct) });
}

function originalNote({ original }: SizeValues): string {
  // Upright wins over turned; the numbers of the sheet are told only when neither fits.
  if (original?.fits) return t('impose.fit.note.originalFits');
  if (original?.fits_rotated) return t('impose.fit.note.originalRotate');
  return t('impose.fit.note.originalStop', {
    needw: mm(original?.need_w),
    needh: mm(original?.need_h),
    sheetw: mm(original?.sheet_w),
    sheeth: mm(original?.sheet_h),
  });
}

function otherFitNote(preset: ImposePreset | null): string {
  if (!preset) return t('impose.fit.note.originalNone');
  const { name, sheet } = preset;
  return t('impose.fit.note.originalOther', { name, w: mm(sheet.w), h: mm(sheet.h) });
}

/** Korean says 을 after a consonant and 를 after a vowel; digits and Latin letters count as they are spoken. */
export function objectParticleKey(word: string): 'Eul' | 'Reul' {
  const last = word.trim().at(-1) ?? '';
  const isSyllable = last >= '가' && last <= '힣';
  // Hangul syllables start at 0xAC00 in blocks of 28, one for each final consonant, the first
  // being none. 책 has remainder 1 and takes 을, 지 has 0 and takes 를. Other endings go by the list:
  // "B6" gives 'Eul', "A5" gives 'Reul', as does an empty word.
  const endsInConsonant = isSyllable ? (last.charCodeAt(0) - 0xac00) % 28 !== 0 : /[013678lmnr]/i.test(last);
  return endsInConsonant ? 'Eul' : 'Reul';
}
