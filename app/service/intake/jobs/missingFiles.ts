/*
 * Compares the paths that job summaries name with what is on the disk now, and writes the
 * differences into those summaries. For each job with a summary the marks are worked out first and
 * then assigned over it, so callers must pass summaries that may be changed. All jobs of one call
 * share the same folder listings, and the next call reads them afresh.
 */
import { readdir } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import { askFolder } from '../../../node/askFolder.ts';
import type { JobSummary } from '../../../shared/intake/intakeJobs.ts';
import type { IntakeResultJob } from '../../../shared/intake/intakeResults.ts';
import type { PlacementSummary } from '../../../shared/intake/placement.ts';
import { INSPECT_REPORT_NAME } from '../report/inspectReport.ts';

/** Marks in the summaries what the jobs have made and somebody has deleted or moved since. */
export async function annotateResultFiles(jobs: readonly IntakeResultJob[], folder: string): Promise<void> {
  const isThere = createCheck();
  const isGone = async (path: unknown) => !(await isThere(path));
  for (const job of jobs) if (job.summary) Object.assign(job.summary, await marksOf(job, job.summary));

  async function marksOf({ kind, path }: IntakeResultJob, summary: JobSummary): Promise<object> {
    const { status, final, fixedPath, outPath } = summary;
    const placement = summary['placement'] as PlacementSummary | undefined;
    switch (kind) {
      case 'inspect': {
        let reportPath = null;
        // The job's own report comes first and the folder's is the fallback. When neither exists
        // the path is set to null, so a dead one is never passed on.
        for (const report of [summary['reportPath'], join(folder, INSPECT_REPORT_NAME)]) {
          if (await isThere(report)) reportPath ??= report;
        }
        const isFinalGone = final?.path && (await isGone(final.path));
        // Marks a copy of the nested object: assigning it replaces the old one instead of changing
        // it.
        return { reportPath, ...(isFinalGone && { final: { ...final, missing: true } }) };
      }
      case 'fontfix':
        return (status === 'created' || status === 'partial') && fixedPath && (await isGone(fixedPath))
          ? { fixedMissing: true }
          : {};
      case 'structfix':
      case 'spot2cmyk':
        return status === 'created' && outPath && (await isGone(outPath)) ? { outMissing: true } : {};
      case 'download': {
        // Only a file that was really moved can be missed: one that failed to be placed, was
        // deleted or has an action from STAYS gets no mark.
        const wasMoved = placement?.ok && !placement.deleted && !STAYS.includes(placement.action);
        return wasMoved && path && (await isGone(path)) ? { placement: { ...placement, missing: true } } : {};
      }
      default:
        return {};
    }
  }
}

const STAYS: readonly PlacementSummary['action'][] = ['stay', 'copy_to_originals'];

/** Reads each folder once: a thousand files lie in very few. */
function createCheck(): (path: unknown) => Promise<boolean> {
  const folders = new Map<string, Promise<Set<string>>>();
  return async (path) => {
    // Anything but a path counts as not there, and so as gone; that is why the callers make sure
    // of a path before they ask.
    if (typeof path !== 'string' || !path) return false;
    const folder = dirname(path);
    // The promise is kept rather than its result, so calls at the same time share one read. A
    // folder that can't be read counts as empty, and everything in it as missing.
    const names =
      folders.get(folder) ??
      askFolder(folder, () => readdir(folder)).then(
        (found) => new Set(found.map((name) => name.normalize())),
        () => new Set<string>(),
      );
    folders.set(folder, names);
    // Both sides are normalized, because a disk may hold Hangul names in decomposed form that look
    // the same but don't compare as equal.
    return (await names).has(basename(path).normalize());
  };
}
