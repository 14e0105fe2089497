import type { IntakeJob, IntakeJobSnapshot } from '../../../../../shared/intake/intakeJobs.ts';

/**
 * The jobs to list, in the order in which they were first heard of. Those of the last ended batch stay until the user has
 * looked at them: the application forgets them after ten minutes. A file that had failed and comes once more counts anew.
 */
export function keepJobs(
  known: ReadonlyMap<string, IntakeJob>,
  { jobs, lastBatch }: Pick<IntakeJobSnapshot, 'jobs' | 'lastBatch'>,
  acknowledged: string | null,
): Map<string, IntakeJob> {
  const pinned = lastBatch && lastBatch.id !== acknowledged ? lastBatch.id : null;
  const now = new Map(jobs.map((job) => [job.id, job]));
  const comeAgain = new Set(jobs.flatMap(({ kind, contentCode }) => (kind === 'download' && contentCode) || []));
  const isKept = ({ id, batchId, contentCode }: IntakeJob) =>
    now.has(id) || (batchId === pinned && !comeAgain.has(contentCode ?? ''));
  const kept = new Map<string, IntakeJob>();
  for (const [id, job] of known) if (isKept(job)) kept.set(id, now.get(id) ?? job);
  for (const [id, job] of now) kept.set(id, job);
  return kept;
}
