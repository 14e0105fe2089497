import type { ImposeWarning, WarningLevel } from './imposeCommand.ts';

/** Levels of warnings that name none; whatever else there is has to be confirmed. */
export const INFO_CODES: readonly string[] = [
  'marks_no_room',
  'preset_size_mismatch',
  'saddle_too_many',
  'annotations_noprint',
  'creep_bleed',
];
export const CHOICE_CODES: readonly string[] = ['choice_applied', 'sheet_rotated', 'annots_merged'];

export function warningLevel(warning: Partial<ImposeWarning> | null | undefined): WarningLevel {
  const { level, code = '' } = warning ?? {};
  if (level === 'review' || level === 'info' || level === 'choice') return level;
  if (CHOICE_CODES.includes(code)) return 'choice';
  return INFO_CODES.includes(code) ? 'info' : 'review';
}

/** Somebody has to confirm a warning before the export. */
export function needsAck(warnings: readonly ImposeWarning[] | null | undefined): boolean {
  return (warnings ?? []).some((warning) => warningLevel(warning) === 'review');
}

/** Somebody has to choose what is done with the pages' size; confirming is not enough. */
export function needsChoice(warnings: readonly ImposeWarning[] | null | undefined): boolean {
  return (warnings ?? []).some(({ needs_choice, values }) => needs_choice === true && !values?.['choice']);
}
