import { outlineSeparateOf } from '../../../../../shared/intake/outlineCopies.ts';
import { customerIntakeFields } from '../../../../../shared/settings/customerIntake.ts';
import { type FormOf, flag, formContent, parsedForm, valuesOf } from '../../../../../shared/settings/fields.ts';
import type { CustomerIntakeRecord } from '../../../../../shared/settingsRecords.ts';
import { fieldIds } from '../../../../widgets/settingsFields.ts';
import type { IccSelection } from '../../common/profileChoice.ts';

const { directFolderName, outlineGateWorkers, ...shownFields } = customerIntakeFields;
const fields = { ...shownFields, outlineSeparate: flag(false) };

/** What the window shows of the record. */
export type IntakeForm = FormOf<typeof fields>;

export const FIELD_IDS = fieldIds(fields, 'stgIntake', {
  originalsMode: 'stgIntakeOriginals',
  discardRetentionDays: 'stgIntakeRetentionDays',
});

/** The switches of the tab "Fix", by its two groups. */
export const FIXES = {
  structure: ['structurefix', 'cropmarks', 'annotsFlatten', 'type3Outline', 'hiddenLayerRemove'],
  fontColor: ['fontfix', 'spot2cmyk', 'type3Rgb'],
} as const satisfies Record<string, readonly (keyof IntakeForm)[]>;

export function formOf(record: CustomerIntakeRecord | null): IntakeForm {
  const values = valuesOf(customerIntakeFields, record);
  return formContent(fields, { ...values, outlineSeparate: outlineSeparateOf(values) });
}

/** The paths as they will be saved. */
export function foldersOf(form: IntakeForm) {
  const { savePath, printCopyPath, imposePath, outlinePath } = parsedForm(fields, form);
  return { savePath, printCopyPath, imposePath, outlinePath };
}

/** The record to save: what the window shows, over whatever others have written into the stored one. */
export function recordOf(
  form: IntakeForm,
  stored: CustomerIntakeRecord | null,
  profile: Partial<IccSelection>,
): CustomerIntakeRecord {
  const typed = parsedForm(fields, form);
  const { discardRetentionDays } = holdsOriginals(form) ? typed : valuesOf(customerIntakeFields, stored);
  return {
    ...stored,
    ...typed,
    ...profile,
    discardRetentionDays,
    type: 'customer_intake',
    savedAt: new Date().toISOString(),
  };
}

/** Whether discarded originals are kept for some days, which is when the days count. */
export function holdsOriginals({ originalsMode, discardRetention }: IntakeForm): boolean {
  return originalsMode === 'discard' && discardRetention;
}

export function isValidRetentionDays(typed: string): boolean {
  return /^\d{1,2}$/.test(typed.trim()) && Number(typed) >= 1 && Number(typed) <= 30;
}
