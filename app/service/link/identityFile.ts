import { mkdir } from 'node:fs/promises';
import { dirname } from 'node:path';
import { readText, renameWhenFree, replaceFile } from '../../node/files.ts';
import type { IdentityRecord } from '../../shared/mediator/events.ts';

/**
 * The identity that this computer has already; null when there is none. The web service knows the shop by it, so a
 * file that cannot be used is not lost: it stays beside the next one.
 */
export async function readIdentity(file: string): Promise<IdentityRecord | null> {
  try {
    const text = await readText(file);
    if (text === null) return null;
    const record = JSON.parse(text) as IdentityRecord | null;
    if (record?.qk_id && typeof record.qk_id === 'string') return record;
  } catch {
    // Damaged, or held for longer than anybody can wait.
  }
  await renameWhenFree(file, `${file}.unusable-${Date.now()}`);
  return null;
}

/** It holds the key to the shop's orders: nobody else may read it. */
export async function writeIdentity(file: string, record: IdentityRecord): Promise<void> {
  await mkdir(dirname(file), { recursive: true });
  await replaceFile(file, JSON.stringify(record, null, 2), { mode: 0o600 });
}
