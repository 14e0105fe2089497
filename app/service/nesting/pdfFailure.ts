import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { GroupedItems } from '../../shared/nest/groupedItems.ts';
import { replaceFile } from '../base/files.ts';

/**
 * Why a sheet has no PDF. It lies in the job's folder until somebody accepts the sheet all the same: one broken part
 * holds up all others, so the user must learn which one it is.
 */
const NOTE = 'nested.failed';

/** Names parts as the user knows them. */
export async function notePdfFailure(folder: string, reason: string, groupedItems: GroupedItems): Promise<void> {
  const told = Object.values(groupedItems)
    .flat()
    .reduce((text, item) => text.replaceAll(join(item.folderPath, 'original.pdf'), () => item.fileName), reason);
  await replaceFile(join(folder, NOTE), told).catch(() => undefined); // The sheet is then refused without a reason.
}

export function readPdfFailure(folder: string): Promise<string> {
  return readFile(join(folder, NOTE), 'utf8').catch(() => 'nested.pdf: missing');
}
