import type { ImposeJobSummary } from '../../impose/imposeJobs.ts';

export interface ImposeEvents {
  /** After every change of a job: the whole list, newest first. */
  ImposeJobsChanged: { jobs: ImposeJobSummary[] };
}
