/*
 * Measures the given PDFs, lets their pages decide the size, draws the sheet in memory and writes
 * it last, so an earlier failure leaves no file.
 */
import { existsSync } from 'node:fs';
import { writeIfFree } from '../../app/node/filesNow.ts';
import { chooseSize } from '../intake/coverSize.ts';
import { drawCoverSheet } from '../intake/drawCoverSheet.ts';
import { measurePdfs } from '../intake/measurePdfs.ts';
import type { Command } from '../runCommand.ts';

export const run: Command<'intake_doubira'> = async (order) => {
  if (existsSync(order.output)) return { skipped: true };
  const { size, source } = chooseSize(await measurePdfs(order.inputs));
  const sheet = drawCoverSheet({
    size,
    title: order.title,
    subtitle: order.subtitle,
    fontPath: order.font_path,
    boldFontPath: order.font_bold_path,
    producer: order.producer || 'Moxtrel Bridge',
  });
  // The name may have been taken while the sheet was drawn, so it's tested again.
  if (!writeIfFree(order.output, sheet)) return { skipped: true };
  return { page_size_pt: size, size_source: source };
};
