/** The jobs of customer intake as rows of the results window: one for each file. */
import { type IntakeJobKind, JOB_KINDS } from '../../../../../shared/intake/intakeJobs.ts';
import type { IntakeResultJob } from '../../../../../shared/intake/intakeResults.ts';
import type { JobSummaries } from '../../../../../shared/intake/jobSummaries.ts';
import { levelOf } from '../../../../../shared/intake/outcomes.ts';

/** A job with the summary of its kind. */
export type FileJob<Kind extends IntakeJobKind = IntakeJobKind> = Omit<IntakeResultJob, 'kind' | 'summary'> & {
  kind: Kind;
  summary: Partial<JobSummaries[Kind]> | null;
};

export type FileJobs = { [Kind in IntakeJobKind]?: FileJob<Kind> };

export interface IntakeFileRow {
  /** All jobs of one file have it. */
  readonly key: string;
  readonly batchId: string;
  queuedAt: number;
  readonly jobs: FileJobs;
  /** The file came out of the archive above it. */
  child: boolean;
}

/** The newest batch first, in it what needs somebody most, and files from an archive below it. */
export function fileRows(jobs: readonly IntakeResultJob[]): IntakeFileRow[] {
  const rows = new Map<string, IntakeFileRow>();
  for (const job of jobs) {
    const { fileKey: key, batchId, queuedAt } = job;
    let row = rows.get(key);
    if (!row) rows.set(key, (row = { key, batchId, queuedAt, jobs: {}, child: false }));
    row.queuedAt = Math.min(row.queuedAt, queuedAt);
    (row.jobs as Record<string, IntakeResultJob>)[job.kind] = job;
  }
  const ranked = [...rows.values()].map((row) => ({ row, batch: batchNumber(row), severity: severityOf(row) }));
  ranked.sort((a, b) => b.batch - a.batch || b.severity - a.severity || a.row.queuedAt - b.row.queuedAt);
  return underArchives(ranked.map(({ row }) => row));
}

/** The file's jobs, in the order in which they are done. */
export function jobsOf({ jobs }: Pick<IntakeFileRow, 'jobs'>): FileJob[] {
  return JOB_KINDS.flatMap((kind) => (jobs[kind] as FileJob | undefined) ?? []);
}

export function rowLevel({ jobs }: Pick<IntakeFileRow, 'jobs'>): string | undefined {
  return levelOf(jobs.inspect?.summary, jobs.unzip?.summary);
}

function batchNumber({ batchId }: IntakeFileRow): number {
  return Number.parseInt(batchId.slice(1), 10) || 0;
}

function severityOf(row: IntakeFileRow): number {
  const level = rowLevel(row);
  if (level === 'danger' || row.jobs.download?.state === 'failed') return 3;
  if (level === 'caution' || jobsOf(row).some(({ state }) => state === 'failed')) return 2;
  return level ? 1 : 0;
}

function underArchives(rows: readonly IntakeFileRow[]): IntakeFileRow[] {
  const members = new Map<string, IntakeFileRow[]>();
  for (const row of rows) if (row.jobs.unzip) members.set(archiveKey(row.jobs.download ?? row.jobs.unzip), []);
  const top = rows.filter((row) => {
    const { download } = row.jobs;
    const archive = download?.summary?.fromArchive;
    const siblings = archive && members.get(archiveKey({ ...download, file: archive }));
    if (!siblings) return true;
    siblings.push(row);
    row.child = true;
    return false;
  });
  return top.flatMap((row) => {
    const { unzip, download = unzip } = row.jobs;
    return [row, ...((unzip && download && members.get(archiveKey(download))) || [])];
  });
}

function archiveKey({ batchId, folder, file }: { batchId: string; folder: string; file: string }): string {
  return [batchId, folder, file].join('\n');
}
