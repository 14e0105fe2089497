import { rm } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { readText, replaceFile } from '../../node/files.ts';
import type { NestingConfirmation } from '../../shared/nest/nestingResult.ts';
import { whenWithinReach } from './lateDeliveries.ts';
import { CONFIRMATION } from './runFolder.ts';
import { claimDelivery, deliver, isOut, type SheetDelivery, withdraw } from './sheetDelivery.ts';

/** An accepted sheet that has its number. */
export interface Confirmed {
  confirmation: NestingConfirmation;
  delivery: SheetDelivery;
  /** ISO time. */
  since: string;
}

/** As it lies in the run folder. The sheet has no number before the output folder has answered. */
export type ConfirmationNote = Pick<Confirmed, 'confirmation'> | (Confirmed & { comesOut?: true });

export const isNumbered = (note: ConfirmationNote): note is Confirmed => 'delivery' in note;

export async function readNote(run: string): Promise<ConfirmationNote | null> {
  const note = await readText(join(run, CONFIRMATION));
  return note === null ? null : JSON.parse(note);
}

export async function writeNote(run: string, note: ConfirmationNote): Promise<void> {
  await replaceFile(join(run, CONFIRMATION), JSON.stringify(note));
}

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

async function hasComeOut(delivery: SheetDelivery): Promise<boolean> {
  await whenWithinReach(dirname(delivery.folder));
  return isOut(delivery);
}
