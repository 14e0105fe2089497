/*
 * Passes each batch request to `runBatches` together with a set of child processes that outlives
 * the request, then posts the outcome. The word 'stop' instead of a request ends the children and
 * then the thread.
 */
import { parentPort } from 'node:worker_threads';
import type { BatchMessage, BatchRequest } from './messages.ts';
import { NoFitChildren } from './NoFitChildren.ts';
import { runBatches } from './runBatches.ts';

/** Runs the no-fit service's batches off the main thread: one request at a time, the next only after the answer. */

const port = parentPort!;
const children = new NoFitChildren();

port.on('message', async (request: BatchRequest | 'stop') => {
  if (request === 'stop') {
    // The children are awaited before the exit, because they are processes of their own and do not
    // end with this thread.
    await children.stop();
    process.exit(0);
  }
  const started = performance.now();
  try {
    const { results, stats } = await runBatches(request, children);
    const { totalPairs, nativeCount, clipperCount } = stats;
    tell({ progress: true, current: totalPairs, total: totalPairs, nativeCount, clipperCount });
    const duration = performance.now() - started;
    // The coordinate buffers are transferred, not copied, so the results cannot be read here after
    // this call.
    tell(
      { success: true, results, duration, stats },
      results.map(({ answers }) => answers.rings.coordinates.buffer),
    );
  } catch (error) {
    console.error('[NFPWorker] Fatal error:', error);
    const { message, stack } = error as Error;
    tell({ success: false, error: { message, ...(stack && { stack }) } });
  }
});
tell({ ready: true });

function tell(message: BatchMessage, transfer: ArrayBufferLike[] = []): void {
  port.postMessage(message, transfer as ArrayBuffer[]);
}
