import { isUnderWay, levelOf, madeFinalCopy } from '../../../shared/intake/outcomes.ts';
import { type IntakeResultEntry, mainJobs } from '../jobs/resultEntries.ts';
import type { DirectBatch } from '../jobs/resultRecord.ts';

/** How a batch that was put in by hand went. Each file counts once among the results. */
export interface DirectBatchState {
  /** Nothing more will happen to its files but outline copies. */
  done: boolean;
  entries: number;
  danger: number;
  caution: number;
  ok: number;
  failed: number;
  interrupted: number;
  /** Files of which a new fixed copy was made. */
  fixed: number;
}

/** At the start of the application nothing is going on: a file that never was processed won't be. */
export function directBatchState(entries: readonly IntakeResultEntry[], startup = false): DirectBatchState {
  const batch = { done: true, entries: 0, danger: 0, caution: 0, ok: 0, failed: 0, interrupted: 0, fixed: 0 };
  for (const { jobs, processed } of entries) {
    const states = mainJobs(jobs).map((job) => job.state);
    if (states.length === 0) continue;
    const result = resultOf(jobs, states);
    batch.entries += 1;
    batch[result] += 1;
    if (madeFinalCopy(jobs.inspect?.summary)) batch.fixed += 1;
    const broken = result === 'failed' || result === 'interrupted';
    const isWaiting = !startup && !broken && !processed && jobs.download?.state === 'done';
    if (isWaiting || states.some(isUnderWay)) batch.done = false;
  }
  return batch;
}

/** By name. */
export function interruptedFiles(entries: readonly IntakeResultEntry[]): string[] {
  const isInterrupted = ({ jobs }: IntakeResultEntry) => mainJobs(jobs).some(({ state }) => state === 'interrupted');
  return entries.filter(isInterrupted).map(({ name }) => name);
}

function resultOf({ inspect, unzip }: IntakeResultEntry['jobs'], states: readonly string[]) {
  if (states.includes('failed')) return 'failed';
  if (states.includes('interrupted')) return 'interrupted';
  const level = levelOf(inspect?.summary, unzip?.summary);
  return level === 'danger' || level === 'caution' ? level : 'ok';
}

/** What the web service learns of a batch that has ended: numbers only. */
export function directFeatureLog(batch: Partial<DirectBatch>, state: DirectBatchState) {
  const { danger, caution, ok, failed, interrupted, fixed } = state;
  const files = whole(batch.files);
  const { pdf, ai, zip } = { pdf: 0, ai: 0, zip: 0, ...batch.formats };
  const formats = { pdf: whole(pdf), ai: whole(ai), zip: whole(zip) };
  const outline = batch.outline ? 1 : 0;
  return {
    type: 'QK.COMMON',
    action: 'feature_log',
    feature_key: 'intake',
    event: 'direct_intake',
    item_count: files,
    detail: { files, ...formats, danger, caution, ok, failed, interrupted, fixed, outline },
  };
}

/** The record may be an old one, or damaged. */
function whole(value: unknown): number {
  return Math.max(0, Math.trunc(Number(value)) || 0);
}
