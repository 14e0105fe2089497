import type { ImposeJob } from '../../../../../../shared/impose/imposeJobs.ts';

/** How large the last run found the finished pages; nothing where it could not even open the file. */
export function foundBase({ result }: ImposeJob) {
  const isUnread = result?.stops.some(({ code }) => code === 'open_failed');
  return isUnread ? undefined : result?.detect.base;
}
