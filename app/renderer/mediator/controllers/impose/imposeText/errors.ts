import type { PresetError } from '../../../../../shared/impose/presetErrors.ts';
import { t } from '../../../../i18nRenderer.ts';

/** Says each thing once, however many fields it is about. */
export function errorsText(errors: readonly PresetError[]): string {
  return [...new Set(errors.map(({ code }) => t(`impose.err.${code}`)))].join(' · ');
}
