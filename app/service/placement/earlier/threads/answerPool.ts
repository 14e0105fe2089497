/*
 * Listens to the parent's port, keeps the scale from the init order for later requests, and
 * answers in order of arrival. It has to run in a thread, since the main one has no parent port.
 */
import { parentPort } from 'node:worker_threads';
import { CLIPPER_SCALE } from '../../../../shared/geometry/path.ts';
import type { PoolMessage } from './PoolThread.ts';

type Order<Request> =
  | { type: 'init'; data: { config: { clipperScale?: number } } }
  | { type: 'evaluate'; data: Request }
  | { type: 'terminate' };

/** The thread's side of a pool: takes its configuration once, then scores one request after the other. */
export function answerPool<Request>(evaluate: (request: Request, clipperScale: number) => unknown): void {
  let clipperScale = CLIPPER_SCALE;
  const port = parentPort!;
  const tell = (message: PoolMessage & { success?: boolean; result?: unknown }) => port.postMessage(message);
  port.on('message', (order: Order<Request>) => {
    if (order.type === 'init') {
      clipperScale = order.data.config.clipperScale ?? clipperScale;
      tell({ type: 'ready' });
    } else if (order.type === 'evaluate') {
      // A throw, or a result that cannot be cloned, still gives one answer, so the pool's queue
      // stays in step.
      try {
        tell({ type: 'result', success: true, result: evaluate(order.data, clipperScale) });
      } catch (error) {
        const { message, stack = '' } = error as Error;
        tell({ type: 'result', success: false, error: { message, stack } });
      }
    } else if (order.type === 'terminate') {
      tell({ type: 'terminated' });
      port.close(); // Nothing else keeps the thread.
    }
  });
  // Sent once the listener is in place, because the pool replies with the init order.
  tell({ type: 'initialized' });
}
