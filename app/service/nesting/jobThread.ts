import { inThread, type Thread } from '../../node/inThread.ts';
import { workerScript } from '../../node/runtime.ts';
import type { RotationTrial } from '../../shared/mediator/events.ts';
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
  return runJob<PlacedSheet>({ job }, signal, listener);
}

export function tryRotationsInThread(
  job: JobOrder,
  rotationOptions: number[][],
  signal: AbortSignal,
): Promise<RotationTrial> {
  return runJob<RotationTrial>({ job, rotationOptions }, signal);
}

function runJob<Answer>(workerData: ThreadOrder, signal: AbortSignal, listener?: JobListener): Promise<Answer> {
  const onMessage = (message: ThreadMessage, thread: Thread<Answer>) => {
    if ('progress' in message) listener?.progress(message.progress);
    else if ('placed' in message) listener?.placed(message.placed);
    else if ('answer' in message) thread.resolve(message.answer as Answer);
    else thread.reject(new Error(message.error));
  };
  return inThread(workerScript('Nesting.worker'), onMessage, { workerData, signal });
}
