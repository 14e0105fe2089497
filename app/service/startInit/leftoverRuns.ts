import { readdir, rm, stat } from 'node:fs/promises';
import { join } from 'node:path';
import { holdsAcceptedSheet } from '../nesting/runFolder.ts';
import { type WorkFolder, workFolderPath } from '../settings/workFolders.ts';

/**
 * Removes the folders of nesting runs that were never confirmed. Runs that this process has already begun are
 * younger than it, and stay.
 */
export async function removeLeftoverRuns(folder: WorkFolder, startedAt = performance.timeOrigin): Promise<void> {
  const nesting = join(workFolderPath(folder), 'processing', 'nesting');
  for (const entry of await entriesOf(nesting)) {
    const run = join(nesting, entry.name);
    const isOver = entry.isDirectory() && !holdsAcceptedSheet(run) && (await stat(run)).mtimeMs < startedAt;
    if (isOver) await rm(run, { recursive: true });
  }
}

async function entriesOf(folder: string) {
  try {
    return await readdir(folder, { withFileTypes: true });
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'ENOENT') return [];
    throw error;
  }
}
