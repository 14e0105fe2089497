import { mkdir, readFile } from 'node:fs/promises';
import { dirname } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import type { IdentityRecord } from '../../shared/mediator/events.ts';
import { renameWhenFree, replaceFile } from '../base/files.ts';

/**
 * The identity that this computer has already; null when there is none. The web service knows the shop by it, so a
 * file that cannot be used is not lost: it stays beside the next one.
 */
export async function readIdentity(file: string): Promise<IdentityRecord | null> {
  try {
    const record = JSON.parse(await readWhenFree(file)) as IdentityRecord | null;
    if (record?.qk_id && typeof record.qk_id === 'string') return record;
  } catch (error) {
    if (isMissing(error)) return null;
  }
  await renameWhenFree(file, `${file}.unusable-${Date.now()}`);
  return null;
}

/** It holds the key to the shop's orders: nobody else may read it. */
export async function writeIdentity(file: string, record: IdentityRecord): Promise<void> {
  await mkdir(dirname(file), { recursive: true });
  await replaceFile(file, JSON.stringify(record, null, 2), { mode: 0o600 });
}

/** A virus scanner may hold the file for a moment, or the system have too many others open. */
async function readWhenFree(file: string): Promise<string> {
  for (let wait = 20; ; wait *= 2) {
    try {
      return await readFile(file, 'utf8');
    } catch (error) {
      if (wait > 1000 || isMissing(error)) throw error;
      await pause(wait);
    }
  }
}

function isMissing(error: unknown): boolean {
  return (error as NodeJS.ErrnoException).code === 'ENOENT';
}
