import type { StructureFixes, StructureProof } from '../../app/shared/intake/fixCommands.ts';
import { FixFailure } from '../rewrite/FixFailure.ts';

/** What a fix adds to the answer that may be left out by itself. */
export type MendedPart = Partial<Omit<StructureFixes, 'fixes' | 'verify'>> & { verify?: Partial<StructureProof> };

/** Why it was left out: one of the codes that the report has words for. */
export function failureOf<Code extends string>(error: unknown, codes: readonly Code[]): { code: Code | 'failed' } {
  const failure = error instanceof FixFailure ? error : undefined;
  const code = codes.find((code) => code === failure?.code);
  if (!failure) console.error(error);
  return { code: code ?? 'failed', ...failure?.details };
}
