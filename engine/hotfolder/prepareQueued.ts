import { jobsWithoutOutline, type QueuedJob } from './queuedJobs.ts';

const BETWEEN_LOOKS = 1000;

/**
 * Has the parts prepared that nesting still needs an outline of, each once: those that are ready now, and those that
 * come in while a slow one takes its time. None has to wait for it.
 */
export async function prepareQueued(
  workFolder: string,
  isReady: (job: QueuedJob) => boolean,
  prepare: (jobs: QueuedJob[]) => Promise<void>,
): Promise<void> {
  const begun = new Set<string>();
  const prepareNew = async () => {
    const jobs = jobsWithoutOutline(workFolder).filter((job) => !begun.has(job.id) && isReady(job));
    for (const { id } of jobs) begun.add(id);
    if (jobs.length) await prepare(jobs);
  };
  const runs = [prepareNew()];
  // A look that fails is made up for by the next one, or by the next run.
  const looks = setInterval(() => runs.push(prepareNew().catch(() => undefined)), BETWEEN_LOOKS);
  try {
    for (const run of runs) await run;
  } finally {
    clearInterval(looks);
  }
}
