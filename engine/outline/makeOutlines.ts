/*
 * Picks the queued parts whose cut line exists on disk, gives each the shared settings and its own
 * two paths, and runs them as jobs on worker threads, sending one message per outcome.
 */
import { existsSync } from 'node:fs';
import { basename } from 'node:path';
import { prepareQueued } from '../hotfolder/prepareQueued.ts';
import type { QueuedJob } from '../hotfolder/queuedJobs.ts';
import { JobThreads } from '../jobThreads.ts';
import type { Send } from '../messages.ts';
import type { OutlineJob } from './makeOutline.ts';

const threads = new JobThreads<OutlineJob, void>('outline.worker', { worthAThread: 20 });

/** Makes the outline of every queued part whose cut line is there, and reports each file. */
export async function makeOutlines(
  workFolder: string,
  send: Send,
  settings: Omit<OutlineJob, 'cutLinePath' | 'outputPath'>,
): Promise<void> {
  const hasCutLine = ({ cutLine }: QueuedJob) => existsSync(cutLine);
  await prepareQueued(workFolder, hasCutLine, async (queued) => {
    const jobs = queued.map(({ cutLine, outline }) => ({ ...settings, cutLinePath: cutLine, outputPath: outline }));
    // An outcome with an error is sent as a message and not thrown. The name sent is that of the
    // cut line, not of the outline.
    await threads.run(jobs, ({ cutLinePath }, outcome) => {
      const filename = basename(cutLinePath);
      if ('error' in outcome) send({ filename, ok: false, error: outcome.error });
      else send({ filename, ok: true });
    });
  });
}
