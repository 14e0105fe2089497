import { existsSync } from 'node:fs';
import { copyFile, rename, rm } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import type { NestingConfirmation } from '../../shared/nest/nestingResult.ts';
import { PRODUCTION_PDF_NAME } from '../sticker/stickerProduction.ts';
import { outputBase } from './finishJob.ts';
import { isSticker } from './jobSettings.ts';
import { CUT_PDF_NAME, claimOutputFolder, outputPdfNames } from './outputNames.ts';

/** Which files of a job go where in the output folder. */
export interface SheetDelivery {
  /** The sheet's own folder; its name is the sheet's number. */
  folder: string;
  print: { from: string; to: string };
  cut: { from: string; to: string } | null;
}

/** Takes the next number of the day for a sheet. */
export async function claimDelivery(
  { nestedPdfPath, productType = '', outputHint = null }: NestingConfirmation,
  workFolder: string,
): Promise<SheetDelivery> {
  if (!nestedPdfPath || !existsSync(nestedPdfPath)) throw new Error(`${nestedPdfPath || 'nested.pdf'}: missing`);
  const beside = (name: string) => join(dirname(nestedPdfPath), name);
  const hasCutPdf = existsSync(beside(CUT_PDF_NAME));
  const { folder, ...target } = await claimOutputFolder(outputBase(workFolder), outputHint);
  const names = outputPdfNames({ ...target, hasCutPdf, prefix: isSticker(productType) ? 's' : 'k' });
  const production = beside(PRODUCTION_PDF_NAME);
  return {
    folder,
    print: { from: existsSync(production) ? production : nestedPdfPath, to: join(folder, names.print) },
    cut: names.cut === null ? null : { from: beside(CUT_PDF_NAME), to: join(folder, names.cut) },
  };
}

/** Other programs may watch the output folder: a file gets its name when it is complete. */
export async function deliver({ print, cut }: SheetDelivery): Promise<void> {
  for (const { from, to } of cut ? [cut, print] : [print]) {
    if (existsSync(to)) continue; // Delivered before the application was ended.
    await copyFile(from, `${to}.part`);
    await rename(`${to}.part`, to);
  }
}

export async function withdraw({ folder }: SheetDelivery): Promise<void> {
  await rm(folder, { recursive: true, force: true });
}
