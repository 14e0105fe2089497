import { existsSync } from 'node:fs';
import { inTurns } from '../../node/inTurns.ts';
import type { JobRow, JobTicket } from '../../shared/jobs.ts';
import type { ServiceMediator } from '../base/ServiceMediator.ts';
import { jobFiles, queuedJobIds, readTicket } from '../hotfolder/jobFolders.ts';

/**
 * What is left to do for a picture that waits: "new" has neither its PDF nor a reason why not, "broken off" was given up
 * for no fault of its own, "failed" kept its background and may lose it another time, "undelivered" has a PDF that is
 * still to be copied to the output folder.
 */
export type PictureState = 'new' | 'broken off' | 'failed' | 'undelivered' | 'done';

/** The pictures of a work folder by their job ids. */
export async function pictureStates(workPath: string, bus: ServiceMediator): Promise<Map<string, PictureState>> {
  const states = new Map<string, PictureState>();
  const otherWork = inTurns();
  for (const jobId of await queuedJobIds(workPath)) {
    await otherWork();
    const { ticket, ended, original } = jobFiles(workPath, jobId);
    const record = readTicket(ticket);
    if (record?.source_type !== 'image' || existsSync(ended)) continue;
    const job = await bus.request('DB.GET_JOB_DATA', { job_id: jobId }).catch(() => null);
    states.set(jobId, stateOf(record, job, existsSync(original)));
  }
  return states;
}

/** The PDF is there a moment before the application hears of it, and the record has its sizes only after that. */
function stateOf(ticket: JobTicket, job: JobRow | null, hasPdf: boolean): PictureState {
  const isMade = hasPdf && ticket.kissCutOffset !== undefined;
  if (isMade) return job?.output_path === '' ? 'undelivered' : 'done';
  if (job?.verify_status !== 'fail') return 'new';
  if (job.options_json === 'ERR_BROKEN_OFF') return 'broken off';
  return job.is_rembg ? 'done' : 'failed'; // A cut line that cannot be drawn never will be.
}
