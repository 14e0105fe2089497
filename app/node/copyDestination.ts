import { stat } from 'node:fs/promises';
import { isAbsolute } from 'node:path';
import type { CopyDestStatus } from '../shared/channels/index.ts';
import { askFolder } from './askFolder.ts';
import { makeFolder } from './files.ts';

/** Whether finished files can be copied to that folder. */
export async function checkCopyDest(path: string): Promise<CopyDestStatus> {
  const folder = path.trim();
  if (!isAbsolute(folder)) return { status: 'not_absolute' };
  try {
    const entry = await askFolder(folder, () => stat(folder));
    return { status: entry.isDirectory() ? 'ok' : 'not_dir' };
  } catch (error) {
    return codeOf(error) === 'ENOENT' ? { status: 'missing' } : { status: 'error', error: copyErrorCode(error) };
  }
}

/** Makes the folder with its parents. Only the user's wish does that: a missing share must not be replaced silently. */
export async function createCopyDest(path: string): Promise<CopyDestStatus> {
  const folder = path.trim();
  if (!isAbsolute(folder)) return { status: 'not_absolute' };
  try {
    await askFolder(folder, () => makeFolder(folder));
  } catch (error) {
    return { status: 'error', error: copyErrorCode(error) };
  }
  return checkCopyDest(folder);
}

const ERROR_CODES: Readonly<Record<string, string>> = {
  ETIMEDOUT: 'access_timeout',
  ENOENT: 'not_found',
  ENOTDIR: 'not_dir',
  EACCES: 'no_permission',
  EPERM: 'no_permission',
  ENOSPC: 'no_space',
  EBUSY: 'busy',
};

/** A short code without path or name, fit for records and for the screens' texts. */
export function copyErrorCode(error: unknown): string {
  const code = codeOf(error);
  if (!code) return 'unknown';
  return ERROR_CODES[code] ?? code.toLowerCase().slice(0, 30);
}

function codeOf(error: unknown): string {
  return String((error as { code?: unknown } | null)?.code ?? '');
}
