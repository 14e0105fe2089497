import { oneOf } from '../../../../shared/oneOf.ts';
import type { Rgb } from '../../../../shared/settingsRecords.ts';
import type { TextKey } from '../../../i18nRenderer.ts';
import type { NestingForm } from './nestingForm.ts';

/** 0.001 inch: laser drivers take thicker lines for areas to engrave. */
const LASER_VECTOR_MAX_MM = 0.0254;

/** The laser options of the settings window, as they are typed in at the moment. */
export interface CutOptions {
  readonly isQk: boolean;
  readonly widthMode: 'hairline' | 'custom' | 'original';
  /** NaN when the field holds no number. */
  readonly widthMm: number;
  /** Null while one of the three fields is no whole number from 0 to 255. */
  readonly rgb: Rgb | null;
  readonly markMode: 'none' | 'outline' | 'trotec';
  readonly markRgb: Rgb | null;
}

export function readCutOptions(form: NestingForm): CutOptions {
  return {
    isQk: form.cutMode === 'qk',
    widthMode: oneOf(['hairline', 'custom', 'original'], form.cutWidthMode, 'hairline'),
    widthMm: Number.parseFloat(form.cutWidthMm),
    rgb: readColour(form.cutR, form.cutG, form.cutB),
    markMode: oneOf(['none', 'outline', 'trotec'], form.cutPdfMarkMode, 'none'),
    markRgb: readColour(form.cutMarkR, form.cutMarkG, form.cutMarkB),
  };
}

/** The laser would cut the marks: the text that says why, or null. */
export function cutMarkConflict({ rgb, markMode, markRgb }: CutOptions): TextKey | null {
  if (!rgb) return null;
  if (markMode === 'outline' && markRgb && isSameColour(rgb, markRgb)) return 'settings.cutPdfMarkConflictOutline';
  // These marks are always black.
  return markMode === 'trotec' && isSameColour(rgb, { r: 0, g: 0, b: 0 }) ? 'settings.cutPdfMarkConflictTrotec' : null;
}

/** What keeps the laser options from being saved, and the field to mend it in. */
export function cutProblem(cut: CutOptions): { text: TextKey; field: keyof NestingForm } | null {
  if (!cut.isQk) return null;
  if (!cut.rgb) return { text: 'settings.cutRgbInvalid', field: 'cutR' };
  if (cut.widthMode === 'custom' && !(cut.widthMm > 0))
    return { text: 'settings.cutWidthInvalid', field: 'cutWidthMm' };
  if (cut.markMode === 'outline' && !cut.markRgb) return { text: 'settings.cutRgbInvalid', field: 'cutMarkR' };
  const conflict = cutMarkConflict(cut);
  return conflict ? { text: conflict, field: cut.markMode === 'outline' ? 'cutMarkR' : 'cutR' } : null;
}

/** What the Cutline tab warns of while the user types. */
export function cutWarnings(cut: CutOptions) {
  const { isQk, widthMode, widthMm, markMode } = cut;
  const isThick = isQk && widthMode === 'custom' && widthMm > LASER_VECTOR_MAX_MM;
  const isMarkInvalid = markMode === 'outline' && !cut.markRgb;
  return {
    width: isThick || (isQk && widthMode === 'original'),
    colour: isQk && !cut.rgb,
    /** A text key, or null. */
    mark: isQk ? (isMarkInvalid ? 'settings.cutRgbInvalid' : cutMarkConflict(cut)) : null,
    markWidth: isThick && markMode === 'outline',
    markUse: isQk && markMode !== 'none',
  };
}

export function isSameColour(a: Rgb, b: Rgb): boolean {
  return a.r === b.r && a.g === b.g && a.b === b.b;
}

function readColour(...fields: [r: string, g: string, b: string]): Rgb | null {
  const texts = fields.map((field) => field.trim());
  const [r = 0, g = 0, b = 0] = texts.map(Number);
  return texts.every((text) => /^\d{1,3}$/.test(text)) && Math.max(r, g, b) <= 255 ? { r, g, b } : null;
}
