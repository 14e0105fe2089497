import { existsSync, readdirSync } from 'node:fs';
import { join } from 'node:path';
import type { Database } from '../../node/Database.ts';
import { noteEnd } from '../hotfolder/jobFolders.ts';
import { workFolderPath } from '../settings/workFolders.ts';

/**
 * Earlier versions deleted a sheet's row and left its folder without a note. Of the folders without a row, those on
 * which work had begun are taken for such.
 */
export function noteEarlierDeletions(db: Database): void {
  const queued = join(workFolderPath('hotfolderSheet'), 'queued');
  if (!existsSync(queued)) return;
  const known = new Set(db.prepareColumn<[], string>('SELECT job_id FROM sheet_jobs').all());
  for (const jobId of readdirSync(queued)) {
    const folder = join(queued, jobId);
    if (!known.has(jobId) && existsSync(join(folder, 'derived'))) noteEnd(folder);
  }
}
