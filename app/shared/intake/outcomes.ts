import type { JobSummary } from './intakeJobs.ts';
import type { ResultState } from './intakeResults.ts';

type Outcome = JobSummary | null | undefined;

export function isUnderWay(state: ResultState): boolean {
  return state === 'queued' || state === 'running';
}

/** The verdict on a file: an archive has one of its own. */
export function levelOf(inspect: Outcome, unzip: Outcome): string | undefined {
  return inspect?.level || unzip?.level;
}

/** Whether inspection made the copy with all fixes; one that was there before doesn't count. */
export function madeFinalCopy(inspect: Outcome): boolean {
  return Boolean(inspect?.final && !inspect.final.exists);
}
