import { workerData } from 'node:worker_threads';
import { ALIKE, type ComparisonTask, DIFFERENT } from './findDifferent.ts';
import { PrintComparison } from './PrintComparison.ts';

const { files, pages, isClose, results, taken, ended } = workerData as ComparisonTask;
try {
  const comparison = new PrintComparison(files);
  for (let at = Atomics.add(taken, 0, 1); at < pages.length; at = Atomics.add(taken, 0, 1)) {
    Atomics.store(results, at, comparison.isAlike(pages[at]!, isClose) ? ALIKE : DIFFERENT);
  }
} finally {
  Atomics.add(ended, 0, 1);
}
