import { existsSync } from 'node:fs';
import { copyFile, open, rm } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { whenWithinReach } from '../../node/askFolder.ts';
import { fileExists, renameWhenFree } from '../../node/files.ts';
import type { NestingConfirmation } from '../../shared/nest/nestingResult.ts';
import { PRODUCTION_PDF_NAME } from '../sticker/stickerProduction.ts';
import { type Confirmed, isNumbered, readNote, type SheetDelivery, writeNote } from './confirmationNote.ts';
import { FailureToTell } from './FailureToTell.ts';
import { isSticker } from './jobSettings.ts';
import { CUT_PDF_NAME, claimOutputFolder, outputBase, outputPdfNames } from './outputNames.ts';
import { readPdfFailure } from './pdfFailure.ts';
import { CONFIRMATION } from './runFolder.ts';

/** Brings the noted sheet into the output folder; it goes on where an earlier try has ended. */
export async function bringOut(workFolder: string, run: string): Promise<Confirmed> {
  const accepted = (await readNote(run))!;
  const sheet = isNumbered(accepted) ? accepted : await number(accepted.confirmation, workFolder);
  if ('comesOut' in sheet && (await hasComeOut(sheet.delivery))) return sheet;
  const { confirmation, delivery, since } = sheet;
  const confirmed = { confirmation, delivery, since };
  await writeNote(run, confirmed).catch(async (error) => {
    if (!isNumbered(accepted)) await withdraw(delivery); // Nobody would know of its number.
    throw error;
  });
  await deliver(delivery, () => writeNote(run, { ...confirmed, comesOut: true }));
  return confirmed;
}

/** All files or none: without them nothing may be recorded and no part may leave the queue, now or later. */
export async function giveUp(run: string): Promise<void> {
  const accepted = await readNote(run);
  // A virus scanner may hold it. If it stayed, the sheet would come out after the next start, beside another with its parts.
  await rm(join(run, CONFIRMATION), { force: true, recursive: true, maxRetries: 5 });
  // On a drive that is away, files stay that nobody prints: they have no names yet.
  if (accepted && isNumbered(accepted)) await withdraw(accepted.delivery).catch(() => {});
}

async function number(confirmation: NestingConfirmation, workFolder: string): Promise<Confirmed> {
  const delivery = await claimDelivery(confirmation, workFolder);
  return { confirmation, delivery, since: new Date().toISOString() };
}

/**
 * Whether a sheet that was coming out when the application ended has done so; somebody may have taken its files since. As
 * long as its folder is away nobody knows, and its parts have to wait.
 */
async function hasComeOut({ folder, print }: SheetDelivery): Promise<boolean> {
  await whenWithinReach(dirname(folder));
  return !(await fileExists(partOf(print.to)));
}

/** Takes the next number of the day for a sheet. */
async function claimDelivery(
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
async function deliver({ print, cut }: SheetDelivery, comesOut: () => Promise<void>): Promise<void> {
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

async function withdraw({ folder }: SheetDelivery): Promise<void> {
  await rm(folder, { recursive: true, force: true });
}
