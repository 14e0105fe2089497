import { textOfCode } from '../../../i18nRenderer.ts';

/** Why a folder could not be used, or a file not be copied there. */
export function copyErrorText(code: string | undefined): string {
  return code ? textOfCode(`intakeJobs.copyErr.${code}`, code) : '?';
}
