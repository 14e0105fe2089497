import type { MarkPosition } from '../../../../shared/engineCommands.ts';
import { type FieldContent, type FormOf, formContent, parsedForm } from '../../../../shared/settings/fields.ts';
import { sheetFields } from '../../../../shared/settings/sheetNesting.ts';
import type { HotFolderSetting, SheetNestingOptionsRecord } from '../../../../shared/settingsRecords.ts';
import { CORNER_MARKS } from './sheetSettings.ts';

/** The fields of the settings window as they stand there: a number is the text that the user typed. */
export interface SheetForm extends FormOf<typeof sheetFields>, Record<MarkPosition, boolean> {
  hotFolderPath: string;
  outputPath: string;
}

export const MARK_POSITIONS = ['tl', 'tc', 'tr', 'lc', 'rc', 'bl', 'bc', 'br'] as const;

const ALWAYS_SHOWN = new Set(['registerMarkEnabled', 'autoDownloadPdf', 'whiteUnderEnabled']);

/** What no record holds is left out: its field keeps what it shows. */
export function formOf(
  hotFolder: HotFolderSetting | null,
  options: SheetNestingOptionsRecord | null,
): Partial<SheetForm> {
  const stored = options ?? {};
  const positions = stored.registerMarkPositions ?? CORNER_MARKS;
  const isShown = ([name]: [string, FieldContent]) => ALWAYS_SHOWN.has(name) || (stored[name] ?? '') !== '';
  return {
    ...(hotFolder?.hotFolderPath && { hotFolderPath: hotFolder.hotFolderPath }),
    ...(stored.outputPath && { outputPath: stored.outputPath }),
    ...Object.fromEntries(Object.entries(formContent(sheetFields, options)).filter(isShown)),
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
  const values = parsedForm(sheetFields, form);
  return {
    type: 'sheet_nesting_options',
    outputPath: form.outputPath.trim(),
    ...values,
    registerMarkPositions: Object.fromEntries(MARK_POSITIONS.map((position) => [position, form[position]])),
    whiteUnderEnabled: values.registerMarkEnabled && values.whiteUnderEnabled,
    savedAt: new Date().toISOString(),
  };
}
