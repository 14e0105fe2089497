import { availableParallelism, freemem } from 'node:os';
import { Worker } from 'node:worker_threads';
import type { OutlinedCopy, OutlineRequest } from '../../app/shared/intake/copyCommands.ts';
import type { Revised } from '../rewrite/Revisions.ts';
import { PrintComparison } from './PrintComparison.ts';

/** What the threads share that compare pages. */
export interface ComparisonTask {
  files: Revised;
  pages: readonly number[];
  isClose: boolean;
  /** What each page turned out to be. */
  results: Int32Array;
  /** How many pages have been taken, */
  taken: Int32Array;
  /** and how many threads have ended. */
  ended: Int32Array;
}

const UNKNOWN = 0;
export const ALIKE = 1;
export const DIFFERENT = 2;

/** In milliseconds. */
const CHECK_EVERY = 100;
/** A page that takes longer than this counts as different. */
const LONGEST_PAGE = 60_000;

/**
 * Answers the pages that do not print alike, and those of which nobody could tell. Waits for the threads that draw them,
 * since all that mends PDFs goes step by step.
 */
export function findDifferent(
  files: Revised,
  pages: readonly number[],
  { isClose, threads }: { isClose: boolean; threads: number },
  onProgress: (done: number) => void,
): number[] {
  if (!pages.length) return [];
  if (threads === 1) return compareHere(files, pages, isClose, onProgress);
  const shared = (length: number) => new Int32Array(new SharedArrayBuffer(length * 4));
  const [results, taken, ended] = [shared(pages.length), shared(1), shared(1)];
  const workerData: ComparisonTask = { files, pages, isClose, results, taken, ended };
  const script = new URL('./printComparison.worker.js', import.meta.url);
  const workers = Array.from({ length: threads }, () => new Worker(script, { workerData }));
  try {
    let [done, since] = [0, performance.now()];
    while (done < pages.length && ended[0]! < threads && performance.now() - since < LONGEST_PAGE) {
      Atomics.wait(ended, 0, ended[0]!, CHECK_EVERY);
      const now = results.reduce((sum, result) => sum + Number(result !== UNKNOWN), 0);
      if (now > done) [done, since] = [now, performance.now()];
      onProgress(done);
    }
  } finally {
    for (const worker of workers) void worker.terminate();
  }
  return pages.filter((_, at) => results[at] !== ALIKE);
}

function compareHere(
  files: Revised,
  pages: readonly number[],
  isClose: boolean,
  onProgress: (done: number) => void,
): number[] {
  const comparison = new PrintComparison(files);
  try {
    return pages.filter((page, at) => {
      onProgress(at);
      return !comparison.isAlike(page, isClose);
    });
  } finally {
    comparison.close();
  }
}

/** Of one thread, in megabytes. */
const MEMORY = 250;
const MOST_THREADS = 6;
/** Starting a thread takes as long as comparing so many. */
const PAGES_WORTH_A_THREAD = 8;

/** How many threads compare, and why not more. */
export function chooseThreads(
  asked: OutlineRequest['gate_workers'],
  pages: number,
): NonNullable<OutlinedCopy['gate_workers']> {
  const cpu = availableParallelism();
  const avail_mb = Math.round(freemem() / 1024 ** 2);
  const measured = { avail_mb, est_mb: MEMORY, cpu };
  if (typeof asked === 'number') return { n: asked, why: 'asked', ...measured };
  const limits: [why: string, n: number][] = [
    ['most', MOST_THREADS],
    ['cpu', cpu - 1],
    ['memory', Math.floor(avail_mb / 2 / MEMORY)],
    ['pages', Math.ceil(pages / PAGES_WORTH_A_THREAD)],
  ];
  const [why, n] = limits.reduce((least, limit) => (limit[1] < least[1] ? limit : least));
  return { n: Math.max(1, n), why, ...measured };
}
