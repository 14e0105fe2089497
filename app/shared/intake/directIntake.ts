/** Files that the user puts into customer intake by hand, a batch at a time. */
import type { IntakeRef } from './intakeJobs.ts';
import type { IntakeResultJob, IntakeResultSummary } from './intakeResults.ts';

const GIB = 1024 ** 3;

export const DIRECT_EXTS: readonly string[] = ['.pdf', '.ai', '.zip'];
export const DIRECT_MAX_FILES = 1000;
/** Customers can't upload larger ones either. */
export const DIRECT_MAX_FILE_BYTES = 5 * GIB;
/** More files than this are taken in only when the user says so once more. */
const CONFIRM_ABOVE_FILES = 100;

export function directNeedsConfirm(files: number): boolean {
  return files > CONFIRM_ABOVE_FILES;
}

/** Free bytes that a batch needs where it is saved: for the files, their fixed and outlined copies, and work in between. */
export function directDiskNeed(bytes: number): number {
  return 4 * bytes + GIB;
}

/** The same where the copies with outlined text are made, when that is another drive. */
export function directWorkDiskNeed(bytes: number): number {
  return bytes + GIB;
}

/** Whether two paths lie on one drive or network share; true when that can't be told. */
export function sameDriveRoot(one: string, other: string): boolean {
  const [a, b] = [one, other].map((path) => {
    const root = /^(\\\\[^\\]+\\[^\\]+|[a-z]:)/i.exec(path.replaceAll('/', '\\'));
    return root?.[0].toLowerCase();
  });
  return !a || !b || a === b;
}

/** The folder that holds the batches of a day, when it gets its name. */
export function directFolderNameFor(language: string): string {
  if (/^ko/i.test(language)) return '직접 접수';
  return /^ja/i.test(language) ? '直接受付' : 'Direct intake';
}

/** Whether a file or record is of such a batch. */
export function isDirectIntake(
  intake: Pick<IntakeRef, 'source' | 'direct_id'> | null | undefined,
): intake is { source: 'direct'; direct_id: string } {
  return intake?.source === 'direct' && Boolean(intake.direct_id);
}

/** A size as the screens show it. */
export function bytesText(bytes: number): string {
  if (bytes >= GIB) return `${(bytes / GIB).toFixed(1)}GB`;
  if (bytes >= 1024 ** 2) return `${Math.round(bytes / 1024 ** 2)}MB`;
  return `${Math.max(1, Math.round(bytes / 1024))}KB`;
}

/** Ids of batches are random UUIDs; one that comes back from a page counts only in this form. */
export function isDirectId(value: unknown): value is string {
  return typeof value === 'string' && /^[0-9a-f]{8}(-[0-9a-f]{4}){3}-[0-9a-f]{12}$/i.test(value);
}

const KEY_PREFIX = 'direct:';

/** Key of the batch's result record. */
export function directResultKey(id: string): string {
  return KEY_PREFIX + id;
}

/** The batch behind such a key; null for any other value. */
export function directIdFromKey(key: unknown): string | null {
  if (typeof key !== 'string' || !key.startsWith(KEY_PREFIX)) return null;
  const id = key.slice(KEY_PREFIX.length);
  return isDirectId(id) ? id : null;
}

export function isLoggedInUser(user: Readonly<Record<string, unknown>> | null | undefined): boolean {
  return Boolean(user && (user['email'] || user['userEmail'] || user['name']));
}

/** Why files can't be put in now; null when they can. */
export function directIntakeBlock({ loggedIn }: { loggedIn: boolean }): 'login' | null {
  return loggedIn ? null : 'login';
}

/** Why a file was left out, in the order in which the screens name it. */
export const DIRECT_REJECT_CODES = [
  'format',
  'too_large',
  'folder',
  'missing',
  'not_file',
  'managed_folder',
  'no_path',
  'invalid',
] as const;

/** What the window gets after it handed in files. */
export interface DirectAddResult {
  /** Files taken into the batch. */
  accepted: number;
  /** Files left out, by reason. */
  rejected: Readonly<Record<string, number>>;
  error?: 'none' | 'folder' | 'too_many' | 'disk' | 'save_folder' | 'unavailable' | 'failed' | 'sender' | 'expired';
  blocked?: 'login';
  canceled?: boolean;
  /** The batch is large: it waits for `intake:direct:confirm` with the token. */
  needConfirm?: boolean;
  token?: string;
  count?: number;
  bytes?: number;
  /** With `too_many`: the most files of a batch. */
  max?: number;
  /** With `disk`: bytes needed and free, on the drive of the save folder or of the work folder. */
  need?: number;
  free?: number;
  where?: 'save' | 'work';
  /** With `save_folder`: why the batch can have no folder. */
  why?: string;
  folder?: string;
  id?: string;
}

/** One batch on the list of the last month. */
export interface DirectBatchRow extends IntakeResultSummary {
  id: string;
  /** In milliseconds since 1970. */
  at: number;
  /** How many were put in. */
  files: number;
  /** The same with those that came out of archives. */
  entries: number;
  folderExists: boolean;
}

/** Everything that is known of a batch. */
export interface DirectBatchDetail {
  source: 'record' | 'none';
  id: string;
  /** ISO time. */
  at: string | null;
  folder: string;
  jobs: IntakeResultJob[];
}
