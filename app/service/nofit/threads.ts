import { Worker } from 'node:worker_threads';
import type { GridAnswer, GridRequest } from '../../lib/node-nofit/index.ts';
import type { NfpPair, NoFit } from '../../shared/geometry/nofit.ts';
import { isPolygonRecord, type PolygonWithChildren } from '../../shared/geometry/polygon.ts';
import { workerScript } from '../base/runtime.ts';
import type { PairsMessage } from './NFPWorker.worker.ts';

/** Work of the no-fit module in threads of its own, without child processes. */

interface Thread<Answer> {
  post(message: unknown): void;
  resolve(answer: Answer): void;
  reject(error: Error): void;
}

/** Runs a thread until its messages, an error or its end settle the answer. */
function inThread<Message, Answer>(
  script: string,
  start: (thread: Thread<Answer>) => void,
  onMessage: (message: Message, thread: Thread<Answer>) => void,
): Promise<Answer> {
  return new Promise((resolve, reject) => {
    const worker = new Worker(script);
    const end = (settle: () => void) => {
      settle(); // Whatever the thread still tells comes too late to change the answer.
      void worker.terminate();
    };
    const thread: Thread<Answer> = {
      post: (message) => worker.postMessage(message),
      resolve: (answer) => end(() => resolve(answer)),
      reject: (error) => end(() => reject(error)),
    };
    worker.on('message', (message: Message) => onMessage(message, thread));
    worker.on('error', thread.reject);
    worker.on('exit', (code) => reject(new Error(`Worker stopped with exit code ${code}`)));
    start(thread);
  });
}

export function computeInThread(script: string, pairs: readonly NfpPair[]): Promise<(NoFit | null)[]> {
  const answers = new Array<NoFit | null>(pairs.length).fill(null);
  return inThread<PairsMessage, (NoFit | null)[]>(
    script,
    () => undefined,
    (message, thread) => {
      if ('ready' in message)
        thread.post({ pairs: pairs.map(({ A, B, ...rest }) => ({ ...rest, A: sent(A), B: sent(B) })) });
      else if ('chunk' in message) for (const { index, result } of message.results) answers[index] = result;
      else if (message.success) thread.resolve(answers);
      else thread.reject(new Error(message.error?.message || 'Worker failed'));
    },
  );
}

/** Waves of threads: the next starts when the last of the one before is done. */
export async function computeInWaves(
  script: string,
  pairs: readonly NfpPair[],
  pairsPerThread: number,
  threads: number,
): Promise<(NoFit | null)[]> {
  const answers: (NoFit | null)[] = [];
  for (let from = 0; from < pairs.length; from += pairsPerThread * threads) {
    const wave = Array.from({ length: threads }, (_, index) => {
      const first = from + index * pairsPerThread;
      return pairs.slice(first, first + pairsPerThread);
    }).filter(({ length }) => length > 0);
    answers.push(...(await Promise.all(wave.map((some) => computeInThread(script, some)))).flat());
  }
  return answers;
}

export function placeGridInThread(request: GridRequest): Promise<GridAnswer> {
  type Message = { success: true; result: GridAnswer } | { success: false; error: string };
  return inThread<Message, GridAnswer>(
    workerScript('GridPlacementWorker.worker'),
    (thread) => thread.post(request),
    (message, thread) => (message.success ? thread.resolve(message.result) : thread.reject(new Error(message.error))),
  );
}

function sent(polygon: NfpPair['A']) {
  if (isPolygonRecord(polygon)) return polygon;
  const { children } = polygon as PolygonWithChildren;
  return children?.length ? { points: [...polygon], children } : polygon;
}
