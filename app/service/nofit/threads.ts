/*
 * Hands no-fit pairs or a grid request to worker threads and turns their messages into one
 * promise. For pairs, a thread reports that it is ready, receives its pairs, sends results in
 * chunks and then reports success. The waves cut a long list into slices, give each its own thread
 * and join the answers in the order of the pairs. A thread that reports failure rejects the whole
 * call.
 */
import type { GridAnswer, GridRequest } from '../../lib/node-nofit/index.ts';
import { inThread } from '../../node/inThread.ts';
import { workerScript } from '../../node/runtime.ts';
import type { NfpPair, NoFit } from '../../shared/geometry/nofit.ts';
import { isPolygonRecord, type PolygonWithChildren } from '../../shared/geometry/polygon.ts';
import type { PairsMessage } from './NFPWorker.worker.ts';

/** Work of the no-fit module in threads of its own, without child processes. */

export function computeInThread(script: string, pairs: readonly NfpPair[]): Promise<(NoFit | null)[]> {
  // Filled with null so that a pair the thread never reports still has an answer.
  const answers = new Array<NoFit | null>(pairs.length).fill(null);
  return inThread<PairsMessage, (NoFit | null)[]>(script, (message, thread) => {
    if ('ready' in message)
      thread.post({ pairs: pairs.map(({ A, B, ...rest }) => ({ ...rest, A: sent(A), B: sent(B) })) });
    else if ('chunk' in message) for (const { index, result } of message.results) answers[index] = result;
    else if (message.success) thread.resolve(answers);
    else thread.reject(new Error(message.error?.message || 'Worker failed'));
  });
}

/** Waves of threads: the next starts when the last of the one before is done. */
export async function computeInWaves(
  script: string,
  pairs: readonly NfpPair[],
  pairsPerThread: number,
  threads: number,
): Promise<(NoFit | null)[]> {
  const answers: (NoFit | null)[] = [];
  // With 10 pairs, 2 per thread and 3 threads, the waves take 6 and 4 pairs, and the empty third
  // slice of the second is dropped. Both numbers must be positive, or the loop would not advance.
  for (let from = 0; from < pairs.length; from += pairsPerThread * threads) {
    const wave = Array.from({ length: threads }, (_, index) => {
      const first = from + index * pairsPerThread;
      return pairs.slice(first, first + pairsPerThread);
    }).filter(({ length }) => length > 0);
    // Flattens one level only, the one for threads, since each answer is itself a list.
    answers.push(...(await Promise.all(wave.map((some) => computeInThread(script, some)))).flat());
  }
  return answers;
}

export function placeGridInThread(request: GridRequest): Promise<GridAnswer> {
  type Message = { success: true; result: GridAnswer } | { success: false; error: string };
  // The request is posted at the start, without waiting for a ready message.
  return inThread<Message, GridAnswer>(
    workerScript('GridPlacementWorker.worker'),
    (message, thread) => (message.success ? thread.resolve(message.result) : thread.reject(new Error(message.error))),
    { onStart: (thread) => thread.post(request) },
  );
}

function sent(polygon: NfpPair['A']) {
  if (isPolygonRecord(polygon)) return polygon;
  const { children } = polygon as PolygonWithChildren;
  return children?.length ? { points: [...polygon], children } : polygon;
}
