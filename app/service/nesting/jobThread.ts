import { Worker } from 'node:worker_threads';
import type { RotationTrial } from '../../shared/mediator/events.ts';
import { workerScript } from '../base/runtime.ts';
import type { JobListener } from './groupLoop.ts';
import type { JobOrder } from './NestingJob.ts';
import type { PlacedSheet } from './placeSheet.ts';

/** Jobs are placed in a thread of their own: position scans take seconds, and the application answers meanwhile. */

export interface ThreadOrder {
  job: JobOrder;
  /** Tries these on the first group, in place of nesting the job. */
  rotationOptions?: number[][];
}

export type ThreadMessage =
  | { progress: Parameters<JobListener['progress']>[0] }
  | { placed: Parameters<JobListener['placed']>[0] }
  | { answer: PlacedSheet | RotationTrial }
  | { error: string };

export function placeInThread(job: JobOrder, listener: JobListener, signal: AbortSignal): Promise<PlacedSheet> {
  return inThread<PlacedSheet>({ job }, signal, listener);
}

export function tryRotationsInThread(
  job: JobOrder,
  rotationOptions: number[][],
  signal: AbortSignal,
): Promise<RotationTrial> {
  return inThread<RotationTrial>({ job, rotationOptions }, signal);
}

function inThread<Answer>(order: ThreadOrder, signal: AbortSignal, listener?: JobListener): Promise<Answer> {
  return new Promise((resolve, reject) => {
    const worker = new Worker(workerScript('Nesting.worker'), { workerData: order, execArgv: [] });
    signal.addEventListener('abort', () => void worker.terminate());
    worker.on('message', (message: ThreadMessage) => {
      if ('progress' in message) listener?.progress(message.progress);
      else if ('placed' in message) listener?.placed(message.placed);
      else if ('answer' in message) resolve(message.answer as Answer);
      else reject(new Error(message.error));
    });
    worker.on('error', reject);
    worker.on('exit', (code) => reject(signal.reason ?? new Error(`Worker stopped with exit code ${code}`)));
  });
}
