/** What became of a submission, as the screens of this application get it. Only numbers of it go further. */
import type { IntakeJob, IntakeJobState } from './intakeJobs.ts';
import type { IntakeRemoteRow } from './remoteRows.ts';

export type IntakeResultSummary = Omit<IntakeRemoteRow, 'submit_id' | 'key'>;

export interface IntakeResultDetail {
  /** Where it is known from: results are kept for half a year, the lines of a folder's report for good. */
  source: 'record' | 'folder-index' | 'none';
  folder: string;
  jobs: IntakeResultJob[];
  /** Only of a submission that the shop asked for again. */
  reaccept: { notice_id: number; requested_at: string | null } | null;
}

/** Drawn as a job of the tracker. */
export interface IntakeResultJob extends Omit<IntakeJob, 'state' | 'progress' | 'origName'> {
  state: ResultState;
  progress: ResultProgress | null;
}

/** Interrupted: the application ended before the job did. */
export type ResultState = IntakeJobState | 'interrupted';

export interface ResultProgress {
  done?: number;
  total?: number;
  /** An outline copy is checked again after its pages were mended. */
  round?: number;
  /** Pages among them that were compared once more in a finer picture. */
  hires?: number;
}
