import type { Worker } from 'node:worker_threads';

/** For tests: the threads of this process that have not ended yet. */
export const runningThreads = new Set<Worker>();

process.on('worker', (worker: Worker) => {
  runningThreads.add(worker);
  worker.on('exit', () => runningThreads.delete(worker));
});
