import { join } from 'node:path';
import { readText, replaceFile } from '../../node/files.ts';
import type { GroupedItems } from '../../shared/nest/groupedItems.ts';

/**
 * Why a sheet has no PDF. It lies in the job's folder until somebody accepts the sheet all the same: one broken part
 * holds up all others, so the user must learn which one it is.
 */
const NOTE = 'nested.failed';

export async function notePdfFailure(folder: string, reason: string, groupedItems: GroupedItems): Promise<void> {
  const parts = Object.values(groupedItems).flat();
  const told = withPartNames(
    reason,
    parts.map(({ folderPath, fileName }) => [join(folderPath, 'original.pdf'), fileName]),
  );
  await replaceFile(join(folder, NOTE), told).catch(() => undefined); // The sheet is then refused without a reason.
}

/** The engine names parts by their paths, the user by the names of the files that came in. */
export function withPartNames(reason: string, parts: readonly (readonly [path: string, name: string])[]): string {
  return parts.reduce((text, [path, name]) => text.replaceAll(path, () => name), reason);
}

export async function readPdfFailure(folder: string): Promise<string> {
  const reason = await readText(join(folder, NOTE)).catch(() => null);
  return reason ?? 'nested.pdf: missing';
}
