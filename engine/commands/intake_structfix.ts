import { mendStructure } from '../mend/mendStructure.ts';
import { fixPdf } from '../rewrite/fixPdf.ts';
import type { Command } from '../runCommand.ts';

export const run: Command<'intake_structfix'> = async (payload, send) => {
  const fixes = payload.fixes ?? [];
  return { fixes, actions: [], ...fixPdf(payload, send, (revisions) => mendStructure(revisions, fixes)) };
};
