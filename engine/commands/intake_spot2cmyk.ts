/*
 * Converts colours by letting `mendColours` work on the revisions that `fixPdf` hands it, and
 * answers with what `fixPdf` reports.
 */
import { mendColours } from '../colours/mendColours.ts';
import { fixPdf } from '../rewrite/fixPdf.ts';
import type { Command } from '../runCommand.ts';

export const run: Command<'intake_spot2cmyk'> = async (payload, send) => ({
  ...NOTHING,
  ...fixPdf(payload, send, (revisions) => mendColours(revisions, payload)),
});

/**
 * Spread first, so that an answer without these fields, as after a failure, still has empty ones.
 */
const NOTHING = { converted: [], excluded: [], skipped: [], images: 0, shadings: 0, warnings: [] };
