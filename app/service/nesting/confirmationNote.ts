import { join } from 'node:path';
import { readText, replaceFile } from '../../node/files.ts';
import type { NestingConfirmation } from '../../shared/nest/nestingResult.ts';
import { CONFIRMATION } from './runFolder.ts';

/** Which files of a job go where in the output folder. */
export interface SheetDelivery {
  /** The sheet's own folder; its name is the sheet's number. */
  folder: string;
  print: { from: string; to: string };
  cut: { from: string; to: string } | null;
}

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
