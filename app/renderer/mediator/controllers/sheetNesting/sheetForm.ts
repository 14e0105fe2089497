import type { MarkPosition } from '../../../../shared/engineCommands.ts';
import type { HotFolderSetting, SheetNestingOptionsRecord } from '../../../../shared/settingsRecords.ts';
import { lengthIn } from '../../../widgets/formValues.ts';
import { CORNER_MARKS } from './sheetSettings.ts';

/** The fields of the settings window as they stand there: a number is the text that the user typed. */
export interface SheetForm extends Record<MarkPosition, boolean> {
  hotFolderPath: string;
  outputPath: string;
  sheetWidth: string;
  sheetHeight: string;
  boxGap: string;
  sheetMargin: string;
  autoDownloadPdf: boolean;
  registerMarkEnabled: boolean;
  registerMark: string;
  registerMarkMargin: string;
  whiteUnderEnabled: boolean;
  whiteUnderSize: string;
  whiteUnderSpotName: string;
  whiteUnderOverprint: boolean;
}

export const MARK_POSITIONS = ['tl', 'tc', 'tr', 'lc', 'rc', 'bl', 'bc', 'br'] as const;

const NUMBERS = [
  'sheetWidth',
  'sheetHeight',
  'boxGap',
  'sheetMargin',
  'registerMark',
  'registerMarkMargin',
  'whiteUnderSize',
] as const;

/** A value that no record holds is left out: its field keeps what it shows. */
export function formOf(
  hotFolder: HotFolderSetting | null,
  options: SheetNestingOptionsRecord | null,
): Partial<SheetForm> {
  const stored = options ?? {};
  const positions = stored.registerMarkPositions ?? CORNER_MARKS;
  return {
    ...(hotFolder?.hotFolderPath && { hotFolderPath: hotFolder.hotFolderPath }),
    ...(stored.outputPath && { outputPath: stored.outputPath }),
    ...Object.fromEntries(
      NUMBERS.flatMap((name) => (stored[name] === undefined ? [] : [[name, String(stored[name])]])),
    ),
    ...(stored.whiteUnderSpotName && { whiteUnderSpotName: stored.whiteUnderSpotName }),
    ...(stored.whiteUnderOverprint !== undefined && { whiteUnderOverprint: stored.whiteUnderOverprint }),
    registerMarkEnabled: stored.registerMarkEnabled !== false,
    autoDownloadPdf: stored.autoDownloadPdf === true,
    whiteUnderEnabled: stored.whiteUnderEnabled === true,
    ...Object.fromEntries(MARK_POSITIONS.map((position) => [position, positions[position] === true])),
  };
}

export function hotFolderRecordOf({ hotFolderPath }: SheetForm): HotFolderSetting {
  return {
    type: 'hotfolder-sheet',
    hotFolderPath: hotFolderPath.trim(),
    enabled: true,
    autoStart: true,
    savedAt: new Date().toISOString(),
  };
}

export function sheetRecordOf(form: SheetForm): SheetNestingOptionsRecord {
  return {
    type: 'sheet_nesting_options',
    outputPath: form.outputPath.trim(),
    sheetWidth: Math.floor(lengthIn(form.sheetWidth, 0)) || 1250,
    sheetHeight: Math.floor(lengthIn(form.sheetHeight, 0)) || 2400,
    boxGap: lengthIn(form.boxGap, 3),
    sheetMargin: lengthIn(form.sheetMargin, 0),
    registerMarkEnabled: form.registerMarkEnabled,
    autoDownloadPdf: form.autoDownloadPdf,
    registerMark: lengthIn(form.registerMark, 5),
    registerMarkMargin: lengthIn(form.registerMarkMargin, 2.5),
    registerMarkPositions: Object.fromEntries(MARK_POSITIONS.map((position) => [position, form[position]])),
    whiteUnderEnabled: form.registerMarkEnabled && form.whiteUnderEnabled,
    whiteUnderSize: lengthIn(form.whiteUnderSize, 0) || 7,
    whiteUnderSpotName: form.whiteUnderSpotName.trim() || 'Spot1',
    whiteUnderOverprint: form.whiteUnderOverprint,
    savedAt: new Date().toISOString(),
  };
}
