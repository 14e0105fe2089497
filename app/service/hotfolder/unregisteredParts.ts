import { fileExists } from '../../node/files.ts';
import type { WatcherJobEvent } from '../../shared/jobs.ts';
import { jobFiles, queuedJobIds, readTicket } from './jobFolders.ts';

/**
 * Queued parts that the database does not know, as their watcher reports them: when they came, the application was
 * killed or the database was locked, or it has been replaced since.
 */
export async function unregisteredParts(
  workPath: string,
  isKnown: (jobId: string) => boolean | Promise<boolean>,
): Promise<WatcherJobEvent[]> {
  const unregistered: WatcherJobEvent[] = [];
  for (const job_id of await queuedJobIds(workPath)) {
    if (await isKnown(job_id)) continue;
    const { folder, ticket, original, ended } = jobFiles(workPath, job_id);
    if (await fileExists(ended)) continue; // Asked first: such a folder is being removed, its note at last.
    const record = readTicket(ticket);
    if (!record) continue;
    const { original_name, source_type } = record;
    const pdf = source_type === 'pdf' && { pdf: original };
    unregistered.push({
      event: 'queued',
      payload: { job_id, original_name, source_type, ticket, queued_dir: folder, root_path: folder, ...pdf },
    });
  }
  return unregistered;
}
