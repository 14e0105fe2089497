import type { MarkPosition } from '../../../../shared/engineCommands.ts';
import { CORNER_MARKS } from '../../../../shared/nest/registerMarks.ts';
import { type FormOf, parsedForm, storedContent } from '../../../../shared/settings/fields.ts';
import { sheetFields } from '../../../../shared/settings/sheetNesting.ts';
import type { HotFolderSetting, SheetNestingOptionsRecord } from '../../../../shared/settingsRecords.ts';

/** The fields of the settings window as they stand there: a number is the text that the user typed. */
export interface SheetForm extends FormOf<typeof sheetFields>, Record<MarkPosition, boolean> {
  hotFolderPath: string;
  outputPath: string;
}

export const MARK_POSITIONS = ['tl', 'tc', 'tr', 'lc', 'rc', 'bl', 'bc', 'br'] as const;

const ALWAYS_SHOWN = ['registerMarkEnabled', 'autoDownloadPdf', 'whiteUnderEnabled'] as const;

/** What no record holds is left out: its field keeps what it shows. */
export function formOf(
  hotFolder: HotFolderSetting | null,
  options: SheetNestingOptionsRecord | null,
): Partial<SheetForm> {
  const stored = options ?? {};
  const positions = stored.registerMarkPositions ?? CORNER_MARKS;
  return {
    ...(hotFolder?.hotFolderPath && { hotFolderPath: hotFolder.hotFolderPath }),
    ...(stored.outputPath && { outputPath: stored.outputPath }),
    ...storedContent(sheetFields, options, ALWAYS_SHOWN),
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
