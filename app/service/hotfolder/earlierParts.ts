import type { WatcherJobEvent } from '../../shared/jobs.ts';
import type { ServiceMediator } from '../base/ServiceMediator.ts';
import { fileExists } from '../startInit/queuedParts.ts';
import { takesCutLineFromPdf } from '../svg/cutLineMarks.ts';
import { arrivalOf, jobFiles, queuedJobIds, readTicket } from './jobFolders.ts';

/** What a run of the application that ended in the middle of its work left in a work folder. */
export interface EarlierParts {
  /** Files that were taken in without anybody hearing of it, as the watcher would report them. */
  unregistered: WatcherJobEvent[];
  /** Some PDF lacks its thumbnail or its outline, and nothing says that it can have none. */
  unfinished: boolean;
}

export async function findEarlierParts(workPath: string, bus: ServiceMediator): Promise<EarlierParts> {
  const found: EarlierParts = { unregistered: [], unfinished: false };
  for (const jobId of await queuedJobIds(workPath)) {
    const ticket = await readTicket(jobFiles(workPath, jobId).ticket);
    if (!ticket) continue;
    const job = await bus.request('DB.GET_JOB_DATA', { job_id: jobId });
    if (!job) found.unregistered.push(arrivalOf(workPath, jobId, ticket));
    found.unfinished ||= ticket.source_type === 'pdf' && (await isUnfinished(workPath, jobId, job?.verify_status));
  }
  return found;
}

async function isUnfinished(workPath: string, jobId: string, mark: string | null | undefined): Promise<boolean> {
  const { thumb, thumbFailure, flattened } = jobFiles(workPath, jobId);
  if (!(await fileExists(thumb)) && !(await fileExists(thumbFailure))) return true;
  return mark !== 'fail' && !(await fileExists(flattened)) && takesCutLineFromPdf(workPath, jobId);
}
