/** Files that the user puts into customer intake by hand, a batch at a time. */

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

/** What the window gets after it handed in files. */
export interface DirectAddResult {
  /** Files taken into the batch. */
  accepted: number;
  /** Files left out, by reason. */
  rejected: Readonly<Record<string, number>>;
  error?: 'none' | 'folder' | 'too_many' | 'disk' | 'unavailable' | 'failed' | 'sender' | 'expired';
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
  folder?: string;
  id?: string;
}
