import { existsSync } from 'node:fs';
import { copyFile, open, rm } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { fileExists, renameWhenFree } from '../../node/files.ts';
import type { NestingConfirmation } from '../../shared/nest/nestingResult.ts';
import { PRODUCTION_PDF_NAME } from '../sticker/stickerProduction.ts';
import { FailureToTell } from './FailureToTell.ts';
import { isSticker } from './jobSettings.ts';
import { CUT_PDF_NAME, claimOutputFolder, outputBase, outputPdfNames } from './outputNames.ts';
import { readPdfFailure } from './pdfFailure.ts';

/** Which files of a job go where in the output folder. */
export interface SheetDelivery {
  /** The sheet's own folder; its name is the sheet's number. */
  folder: string;
  print: { from: string; to: string };
  cut: { from: string; to: string } | null;
}

/** Takes the next number of the day for a sheet. */
export async function claimDelivery(
  { nestedPdfPath, pdfResult, productType = '', outputHint = null }: NestingConfirmation,
  workFolder: string,
): Promise<SheetDelivery> {
  // A run that went past its limit may still have left a PDF, but not a finished one.
  if (!nestedPdfPath || pdfResult === null || !existsSync(nestedPdfPath)) {
    throw new FailureToTell('The sheet has no PDF', await readPdfFailure(dirname(nestedPdfPath ?? '')));
  }
  const beside = (name: string) => join(dirname(nestedPdfPath), name);
  const hasCutPdf = existsSync(beside(CUT_PDF_NAME));
  const { folder, ...target } = await claimOutputFolder(await outputBase(workFolder, productType), outputHint);
  const names = outputPdfNames({ ...target, hasCutPdf, prefix: isSticker(productType) ? 's' : 'k' });
  const production = beside(PRODUCTION_PDF_NAME);
  return {
    folder,
    print: { from: existsSync(production) ? production : nestedPdfPath, to: join(folder, names.print) },
    cut: names.cut === null ? null : { from: beside(CUT_PDF_NAME), to: join(folder, names.cut) },
  };
}

/** Other programs may watch the output folder: the files get their names when all of them are complete. */
export async function deliver({ print, cut }: SheetDelivery, comesOut: () => Promise<void>): Promise<void> {
  const files: SheetDelivery['print'][] = [];
  for (const file of cut ? [cut, print] : [print]) {
    if (await fileExists(file.to)) continue; // Delivered before the application was ended.
    files.push(file);
    await copyFile(file.from, partOf(file.to));
    await writeToDisk(partOf(file.to));
  }
  await comesOut();
  for (const { to } of files) await renameWhenFree(partOf(to), to);
}

/**
 * Whether a sheet that was coming out when the application ended has done so; somebody may have taken its files since. To
 * be asked when its folder is within reach.
 */
export async function isOut({ print }: SheetDelivery): Promise<boolean> {
  return !(await fileExists(partOf(print.to)));
}

const partOf = (path: string) => `${path}.part`;

/** The parts leave the queue next: after a power cut there must be the sheet, or the parts. */
export async function writeToDisk(path: string): Promise<void> {
  const file = await open(path, 'r+');
  try {
    await file.sync();
  } finally {
    await file.close();
  }
}

export async function withdraw({ folder }: SheetDelivery): Promise<void> {
  await rm(folder, { recursive: true, force: true });
}
