import { readdir, readFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { JobTicket, WatcherJobEvent } from '../../shared/jobs.ts';
import { fileExists } from '../base/files.ts';

/** The files of one part that waits in a work folder. What lies in `derived` is made from the original. */
export function jobFiles(workPath: string, jobId: string) {
  const folder = join(workPath, 'queued', jobId);
  const derived = join(folder, 'derived');
  return {
    folder,
    derived,
    ticket: join(folder, 'ticket.json'),
    original: join(folder, 'original.pdf'),
    thumb: join(derived, 'thumbs', `${jobId}.png`),
    /** Says why there will never be a thumbnail. */
    thumbFailure: join(derived, 'thumbs', `${jobId}.failed`),
    svg: join(derived, 'svg', `${jobId}.svg`),
    flattened: join(derived, 'svg', `${jobId}_flattened.svg`),
  };
}

/** None when the work folder cannot be read: no hot folder was ever set. */
export async function queuedJobIds(workPath: string): Promise<string[]> {
  const entries = await readdir(join(workPath, 'queued'), { withFileTypes: true }).catch(() => []);
  return entries.filter((entry) => entry.isDirectory()).map((entry) => entry.name);
}

/** Null as long as the watcher has not finished the folder, and when the file is damaged. */
export async function readTicket(path: string): Promise<JobTicket | null> {
  try {
    return JSON.parse(await readFile(path, 'utf8'));
  } catch {
    return null;
  }
}

/**
 * Parts that nobody has begun to prepare, as their watcher reports them. Whatever the application does with a part
 * leaves something in `derived`, so it may never have heard of these.
 */
export async function untouchedParts(workPath: string): Promise<WatcherJobEvent[]> {
  const untouched: WatcherJobEvent[] = [];
  for (const job_id of await queuedJobIds(workPath)) {
    const { folder, derived, ticket, original } = jobFiles(workPath, job_id);
    if (await fileExists(derived)) continue;
    const record = await readTicket(ticket);
    if (!record) continue;
    const { original_name, source_type } = record;
    const pdf = source_type === 'pdf' && { pdf: original };
    untouched.push({
      event: 'queued',
      payload: { job_id, original_name, source_type, ticket, queued_dir: folder, root_path: folder, ...pdf },
    });
  }
  return untouched;
}
