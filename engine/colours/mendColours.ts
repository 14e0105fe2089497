/*
 * Runs the conversion of spot colours and then that of letters on the same revisions, and merges
 * both results into one outcome. A failure of the spot colours is held back as a value, so the
 * letters still get their turn.
 */
import type { FixOutcome } from '../../app/shared/intake/fixCommands.ts';
import type { ColourFixes, Type3RgbOptions } from '../../app/shared/intake/spot2cmykCommand.ts';
import { FixFailure } from '../rewrite/FixFailure.ts';
import type { Revisions } from '../rewrite/Revisions.ts';
import { convertLetters } from './convertLetters.ts';
import { convertSpots, type SpotFixes } from './convertSpots.ts';

type Mended = Partial<ColourFixes> & Pick<FixOutcome, 'status' | 'code' | 'reason'>;

/** Each of the two is left out by itself where it would change the picture. */
export function mendColours(
  revisions: Revisions,
  { spot, type3_rgb: letters }: { spot: boolean; type3_rgb?: Type3RgbOptions },
): Mended {
  revisions.progress('open');
  const { failure, ...spots } = spot ? tryToConvert(revisions) : {};
  const type3_rgb = letters && convertLetters(revisions, letters);
  const answer = { spot_on: spot, ...spots, ...(type3_rgb && { type3_rgb }) };
  // One success is enough for 'created'. If the spot colours fail but letters are applied, the
  // code is left out while the reason is still told.
  const isChanged = spots.converted?.length || type3_rgb?.status === 'applied';
  const status = isChanged ? 'created' : failure ? 'failed' : 'none';
  return { status, ...(failure && !isChanged && { code: failure.code }), reason: failure?.reason, ...answer };
}

function tryToConvert(revisions: Revisions): Partial<SpotFixes> & { failure?: FixFailure } {
  try {
    return convertSpots(revisions);
  } catch (error) {
    // A timeout or an unexpected error ends the whole command, before the letters are begun.
    if (!(error instanceof FixFailure) || error.code === 'timeout') throw error;
    return { failure: error };
  }
}
