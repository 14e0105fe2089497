import type { TextKey } from '../i18n/i18n.ts';
import { type Control, flag, number, text, type ValuesOf } from './fields.ts';

const length = (place: string, label: TextKey): Control => ({ place, label, min: '0', step: '0.5' });
const size = (label: TextKey): Control => ({ place: 'sheet', label, min: '1', step: '1' });

/** The settings of sheet nesting, which places whole pages, as far as they stand on their own; lengths in millimetres. */
export const sheetFields = {
  sheetWidth: number(1250, { whole: true, noZero: 'ever', control: size('sheetSettings.sheetWidth') }),
  sheetHeight: number(2400, { whole: true, noZero: 'ever', control: size('sheetSettings.sheetHeight') }),
  boxGap: number(3, { control: length('sheet', 'sheetSettings.boxGap') }),
  sheetMargin: number(0, { control: length('sheet', 'sheetSettings.sheetMargin') }),
  /** Fetch the files of web orders into the hot folder. */
  autoDownloadPdf: flag(false, { place: 'general', label: 'settings.autoDownloadPdf' }),

  registerMarkEnabled: flag(true),
  /** Diameter. */
  registerMark: number(5, { control: length('marks', 'sheetSettings.registerMark') }),
  registerMarkMargin: number(2.5, { control: length('marks', 'sheetSettings.registerMarkMargin') }),
  whiteUnderEnabled: flag(false),
  whiteUnderSize: number(7, { noZero: 'ever', control: length('white', 'sheetSettings.whiteUnderSize') }),
  whiteUnderSpotName: text('Spot1', { place: 'white', label: 'sheetSettings.whiteUnderSpotName' }),
  whiteUnderOverprint: flag(true, { place: 'white', label: 'sheetSettings.whiteUnderOverprint' }),
};

export type SheetOptions = ValuesOf<typeof sheetFields>;
