import { existsSync, writeFileSync } from 'node:fs';
import { readdir } from 'node:fs/promises';
import { join } from 'node:path';
import { readWhenFree, replaceFile } from '../../node/files.ts';
import { readTextNow } from '../../node/filesNow.ts';
import type { JobTicket } from '../../shared/jobs.ts';
import { KeyedQueue } from '../../shared/serial.ts';

/** The files of one part that waits in a work folder. What lies in `derived` is made from the original. */
export function jobFiles(workPath: string, jobId: string) {
  const folder = join(workPath, 'queued', jobId);
  const derived = join(folder, 'derived');
  return {
    folder,
    ticket: join(folder, 'ticket.json'),
    ended: join(folder, 'ended'),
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
export function readTicket(path: string): JobTicket | null {
  try {
    return JSON.parse(readTextNow(path) ?? 'null');
  } catch {
    return null;
  }
}

const amendments = new KeyedQueue();

/**
 * Adds to a part's record; it fails when there is none. Whatever changes a record goes this way, the engine's findings too:
 * two writers would undo each other's work.
 */
export function amendTicket(path: string, fields: Partial<JobTicket>): Promise<void> {
  return amendments.run(path, async () => {
    const text = (await readWhenFree(path)).toString();
    const amended = JSON.stringify({ ...JSON.parse(text), ...fields }, null, 2);
    if (amended !== text) await replaceFile(path, amended);
  });
}

/** Notes in a folder that may stay for a while that its part was deleted from the list or is on a finished sheet. */
export function noteEnd(folder: string): void {
  if (existsSync(folder)) writeFileSync(join(folder, 'ended'), '');
}
