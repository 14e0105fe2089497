import { type IntakeJob, type IntakeJobKind, type IntakeRef, JOB_KINDS } from '../../../shared/intake/intakeJobs.ts';
import type { IntakeResultJob } from '../../../shared/intake/intakeResults.ts';
import { isUnderWay } from '../../../shared/intake/outcomes.ts';
import {
  type IntakeResultRecord,
  type ResultFile,
  type ResultJob,
  type ResultJobs,
  storedKey,
} from './resultRecord.ts';

/** One file as it is shown. */
export interface IntakeResultEntry extends Pick<ResultFile, 'path' | 'fileKey' | 'jobs' | 'processed'> {
  name: string;
}

/** The files of a record with what the tracker knows of their jobs. All of it is a copy. */
export function entriesOf(
  record: Readonly<IntakeResultRecord> | null,
  live: readonly IntakeJob[],
  run: string,
): IntakeResultEntry[] {
  const entries: IntakeResultEntry[] = [];
  const byKey = new Map<string, IntakeResultEntry>();
  const byName = new Map<string, IntakeResultEntry>();
  const add = (entry: IntakeResultEntry) => {
    entries.push(entry);
    byKey.set(entry.fileKey, entry);
    return entry;
  };

  for (const [name, file] of Object.entries(record?.files ?? {})) byName.set(name, add(entryOf(name, file)));
  // Two files that are still being received can be called the same.
  for (const file of Object.values(record?.pending ?? {})) add(entryOf(file.name, file));
  for (const job of live) {
    const { kind, file: name, path } = job;
    const fileKey = storedKey(run, job);
    let entry = byKey.get(fileKey) ?? byName.get(name);
    if (!entry) byName.set(name, (entry = add({ name, path, fileKey, jobs: {} })));
    if (kind === 'download') entry.name = name;
    if (path && (kind === 'download' || !entry.path)) entry.path = path;
    const { state, phase, progress, queuedAt, startedAt, endedAt, summary } = job;
    entry.jobs[kind] = { state, summary: summary && { ...summary }, queuedAt, startedAt, endedAt, phase, progress };
  }
  return entries.filter(({ jobs }) => Object.keys(jobs).length > 0);
}

function entryOf(name: string, { path, fileKey, jobs, processed }: ResultFile): IntakeResultEntry {
  const copies = Object.entries(jobs).map(([kind, job]) => [
    kind,
    { ...job, summary: job.summary && { ...job.summary } },
  ]);
  return { name, path, fileKey, jobs: Object.fromEntries(copies), ...(processed && { processed }) };
}

/** Outline copies are made later, from a queue of their own: what has left it without an end was interrupted. */
export function settleOutlineEntries(
  entries: readonly IntakeResultEntry[],
  /** Names of the files that the queue holds; null when it isn't known yet. */
  queued: ReadonlySet<string> | null,
): IntakeResultEntry[] {
  return entries.map((entry) => {
    const { outline } = entry.jobs;
    if (!queued || !outline || !isUnderWay(outline.state) || queued.has(entry.name)) return entry;
    const interrupted: ResultJob = { ...outline, state: 'interrupted', phase: null, progress: null };
    return { ...entry, jobs: { ...entry.jobs, outline: interrupted } };
  });
}

/** The jobs that belong to the processing of a file: all but its outline copy, which may be made hours later. */
export function mainJobs({ outline: _, ...jobs }: ResultJobs): ResultJob[] {
  return Object.values(jobs);
}

export function entriesToJobs(
  entries: readonly IntakeResultEntry[],
  { key, folder, intake }: { key: string; folder: string; intake: IntakeRef | null },
): IntakeResultJob[] {
  const batchId = `r:${key}`;
  const jobOf = (kind: IntakeJobKind, { name, path, jobs }: IntakeResultEntry, fileKey: string): IntakeResultJob[] => {
    const job = jobs[kind];
    if (!job) return [];
    const { state, phase = null, progress = null, queuedAt, startedAt, endedAt, summary } = job;
    return [
      {
        id: `${fileKey}:${kind}`,
        batchId,
        fileKey,
        kind,
        file: name,
        folder,
        path,
        intake: kind === 'download' ? intake : null,
        contentCode: null,
        state,
        phase,
        progress,
        queuedAt: queuedAt ?? 0,
        startedAt,
        endedAt,
        summary: summary && { ...summary },
      },
    ];
  };
  return entries.flatMap((entry, index) => JOB_KINDS.flatMap((kind) => jobOf(kind, entry, `${batchId}:${index}`)));
}
