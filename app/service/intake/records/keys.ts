/** Names under which customer intake keeps what it knows. */
import { createHash } from 'node:crypto';
import { join, resolve } from 'node:path';
import { runtime } from '../../../node/runtime.ts';
import { directResultKey, isDirectIntake } from '../../../shared/intake/directIntake.ts';
import type { IntakeRef } from '../../../shared/intake/intakeJobs.ts';

/** Any text as part of a file name. */
export function intakeKey(value: unknown): string {
  const text = String(value ?? '') || 'intake';
  return text.replace(/[^\w-]/g, '_').slice(0, 80);
}

/** Of a file that has no id. Its name alone would not do: `intakeKey` leaves little of a Korean one. */
export function keyOfFacts(...facts: unknown[]): string {
  return createHash('sha256').update(JSON.stringify(facts)).digest('hex').slice(0, 32);
}

/** Of a submission's results. Without its id they go by their folder; null when there is neither. */
export function intakeResultKey(submitId: string | null | undefined, folder: string | null | undefined): string | null {
  if (submitId) return intakeKey(submitId);
  return folder ? `f_${shortHash(folder)}` : null;
}

/** Of the results of files that were put in by hand. */
export function directKey(batchId: string): string {
  return intakeKey(directResultKey(batchId));
}

/** Of the results that a file or a job is part of. */
export function refResultKey({ intake, folder }: { intake: IntakeRef | null; folder: string }): string | null {
  return isDirectIntake(intake) ? directKey(intake.direct_id) : intakeResultKey(intake?.submit_id, folder);
}

/** Of the inspection record of a file that comes out of an archive. */
export function archiveMemberRecordId(archive: {
  recordBase?: string | null;
  contentCode?: string | null;
  index?: number;
}): string {
  return `${intakeKey(archive.recordBase || archive.contentCode || 'zip')}~${archive.index || 0}`;
}

/** Of what inspection knows: never inside a customer's folder. */
export function intakeInspectDir(): string {
  return join(runtime().userDataDir, 'intake-inspect');
}

/** The report lines of a customer's folder. */
export function inspectFolderIndexPath(folder: string): string {
  return join(intakeInspectDir(), 'folders', `${shortHash(folder)}.json`);
}

/** Of a customer's folder, for others too: the name and number that the folder has don't show in it. */
export function folderKey(folder: string): string {
  return shortHash(resolve(folder).normalize('NFC').toLowerCase(), 24);
}

function shortHash(text: string, digits = 20): string {
  return createHash('sha1').update(text).digest('hex').slice(0, digits);
}
