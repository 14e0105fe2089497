import { readdir, rm } from 'node:fs/promises';
import { basename, join } from 'node:path';
import { fileExists } from '../../node/files.ts';
import { jobFiles, queuedJobIds } from './jobFolders.ts';

/**
 * Removes the folders whose parts were deleted from the list or are on finished sheets. A folder that cannot go yet, since
 * somebody has a file of it open, goes the next time. The note of its end is the last to go: without it, the rest would be
 * taken for a new part.
 */
export async function removeEndedJobs(workPath: string, isNeeded: (jobId: string) => boolean): Promise<void> {
  for (const jobId of await queuedJobIds(workPath)) {
    const { folder, ended } = jobFiles(workPath, jobId);
    // Only now: a sheet may have been accepted, and its part deleted, since this began.
    if (!(await fileExists(ended)) || isNeeded(jobId)) continue;
    try {
      const others = (await readdir(folder)).filter((name) => name !== basename(ended));
      for (const name of others) await rm(join(folder, name), { recursive: true, force: true, maxRetries: 3 });
      await rm(folder, { recursive: true });
    } catch {} // See above.
  }
}
