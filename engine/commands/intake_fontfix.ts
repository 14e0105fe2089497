/*
 * Lets fixPdf run fixFonts on the revisions; its result overrides the zero counts, which stay
 * where it gives none.
 */
import { fixFonts } from '../fonts/fixFonts.ts';
import { fixPdf } from '../rewrite/fixPdf.ts';
import type { Command } from '../runCommand.ts';

const NOTHING_DONE = {
  counts: { pc: 0, liberation: 0, noto: 0, type_fix: 0, unfixed: 0 },
  substituted: false,
  dicts: [],
};

export const run: Command<'intake_fontfix'> = async (payload, send) => ({
  ...NOTHING_DONE,
  ...fixPdf(payload, send, (revisions) => fixFonts(revisions, payload)),
});
