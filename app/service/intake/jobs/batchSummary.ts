/*
 * Counts what a batch of jobs came to and collects the paths of the copies it made. The counts go
 * by file, after the jobs have been folded into one outcome for each file key. The lists of copies
 * go by job instead, so a file with both a final copy and a font copy adds two entries to them.
 */
import type { IntakeBatchSummary, IntakeJob, JobSummary } from '../../../shared/intake/intakeJobs.ts';
import { isUnderWay, levelOf, madeFinalCopy } from '../../../shared/intake/outcomes.ts';

interface FileOutcome {
  finished: boolean;
  failed: boolean;
  inspect: JobSummary | null;
  unzip: JobSummary | null;
}

/** What a batch came to, counted by file: all jobs with the same file key are one file. */
export function summarizeBatch(jobs: readonly IntakeJob[]): IntakeBatchSummary {
  const files = [...outcomesByFile(jobs).values()];
  // A file whose level is neither of the two asked for appears only in the total, done and failed
  // counts.
  const level = (wanted: string) => files.filter((file) => levelOf(file.inspect, file.unzip) === wanted).length;
  return {
    total: files.length,
    done: files.filter((file) => file.finished).length,
    failed: files.filter((file) => file.failed).length,
    danger: level('danger'),
    caution: level('caution'),
    fixedFiles: jobs.map(fixedCopy).filter(isPath),
    spotFiles: jobs.map(spotCopy).filter(isPath),
    structFiles: jobs.map(structCopy).filter(isPath),
    folders: [...new Set(jobs.map((job) => job.folder).filter(isPath))],
  };
}

function outcomesByFile(jobs: readonly IntakeJob[]): Map<string, FileOutcome> {
  const files = new Map<string, FileOutcome>();
  for (const { fileKey, kind, state, summary } of jobs) {
    let file = files.get(fileKey);
    // A file starts out as finished and loses that for good with the first job under way: a
    // download that is done and an inspection still running make it unfinished, in whichever order
    // they come.
    if (!file) files.set(fileKey, (file = { finished: true, failed: false, inspect: null, unzip: null }));
    if (isUnderWay(state)) file.finished = false;
    // Independent of being finished, so nothing keeps a file from counting as both done and
    // failed.
    if (state === 'failed') file.failed = true;
    // Of several jobs of the same kind the last in the list decides, even when its summary is
    // null.
    if (kind === 'inspect' || kind === 'unzip') file[kind] = summary;
  }
  return files;
}

function fixedCopy({ kind, summary }: IntakeJob): string | null | undefined {
  if (kind === 'inspect' && madeFinalCopy(summary)) return summary?.final?.path;
  const made = kind === 'fontfix' && (summary?.status === 'created' || summary?.status === 'partial');
  return made ? summary?.fixedPath : null;
}

function spotCopy({ kind, summary }: IntakeJob): string | null | undefined {
  // A conversion that went into the final copy may have no path of its own; then the list gets the
  // name of that copy instead.
  const made = kind === 'spot2cmyk' && summary?.status === 'created' && (summary.outPath || summary.inFinal);
  return made ? summary.outPath || summary.finalName : null;
}

function structCopy({ kind, summary }: IntakeJob): string | null | undefined {
  return kind === 'structfix' && summary?.status === 'created' ? summary.outPath : null;
}

function isPath(value: string | null | undefined): value is string {
  return Boolean(value);
}
