import { type KeyPart, t, textOfCode } from '../../../../i18nRenderer.ts';
import type { FileJob } from './fileRows.ts';

/** Critical, warning, for information, of no matter, a file that is gone, a step that failed. */
export type Tone = 'lv-danger' | 'lv-caution' | 'lv-info' | 'muted' | 'missing' | 'err';

/** One of the short texts that make up a file's result. */
export interface ResultPiece {
  readonly text: string;
  readonly tone?: Tone;
}

/** Whatever is no piece is left out. */
export type Pieces = readonly (ResultPiece | false | null | undefined | '' | 0)[];

export function only(pieces: Pieces): ResultPiece[] {
  return pieces.filter((piece) => typeof piece === 'object' && piece !== null);
}

export type ResultText = KeyPart<'intakeJobs.result.'>;

/** The text of a result, in its tone. Counts are put in as they are given. */
export function say(name: ResultText, values?: Readonly<Record<string, unknown>>, tone?: Tone): ResultPiece {
  return { text: t(`intakeJobs.result.${name}`, values), ...(tone && { tone }) };
}

/** "Check failed: Check did not finish (…)": what a failed step says of itself. */
export function failure({ summary }: Pick<FileJob, 'summary'>, name: ResultText): ResultPiece {
  const { code, reason } = (summary ?? {}) as { code?: string | null; reason?: string | null };
  const unknown = t('intakeJobs.code.unknown');
  const told = reasonText(reason ?? '');
  const why = code ? textOfCode(`intakeJobs.code.${code}`, unknown) + inBrackets(told) : told || unknown;
  return { text: t('intakeJobs.failedWith', { what: t(`intakeJobs.result.${name}`), reason: why }), tone: 'err' };
}

/** The system says "ENOTDIR: not a directory, mkdir '…'", or that code alone. Nobody is told a code without words. */
function reasonText(reason: string): string {
  const code = /^E[A-Z\d]+(?=:|$)/.exec(reason)?.[0];
  return textOfCode(`intakeJobs.code.${code ?? reason}`, code ? '' : reason);
}

/** Behind a text; nothing for nothing. */
export function inBrackets(text: string | null | undefined): string {
  return text ? ` (${text})` : '';
}
