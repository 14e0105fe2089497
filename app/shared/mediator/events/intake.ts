import type { IntakeJobSnapshot } from '../../intake/intakeJobs.ts';
import type { OutlineStatus } from '../../intake/outlineCopies.ts';

/** Customers' files on their way into the shop. */
export interface IntakeEvents {
  /** Whatever changed in the jobs; large batches are told of in intervals. */
  IntakeJobStatus: IntakeJobSnapshot;
  /** What is known of a submission's files has changed. */
  IntakeResultChanged: { submit_id: string };
  /** The same for files that were put in by hand. */
  IntakeDirectChanged: { id: string; removed?: true };
  /** Copies with outlined text are made apart from the jobs. */
  IntakeOutlineStatus: OutlineStatus;
  /** Something the user has to know; the code has its text. */
  IntakeNotice: { code: string; [value: string]: unknown };
}
