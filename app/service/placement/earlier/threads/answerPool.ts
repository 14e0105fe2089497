import { parentPort } from 'node:worker_threads';
import type { PoolMessage } from './PoolThread.ts';

/** The thread's side of a pool: takes its configuration once, then scores one request after the other. */
export function answerPool<Config, Request>(
  configure: (config: Config) => void,
  evaluate: (request: Request) => unknown,
) {
  type Order = { type: 'init'; data: { config: Config } } | { type: 'evaluate'; data: Request } | { type: 'terminate' };
  const port = parentPort!;
  const tell = (message: PoolMessage & { success?: boolean; result?: unknown }) => port.postMessage(message);
  port.on('message', (order: Order) => {
    if (order.type === 'init') {
      configure(order.data.config);
      tell({ type: 'ready' });
    } else if (order.type === 'evaluate') {
      try {
        tell({ type: 'result', success: true, result: evaluate(order.data) });
      } catch (error) {
        const { message, stack = '' } = error as Error;
        tell({ type: 'result', success: false, error: { message, stack } });
      }
    } else if (order.type === 'terminate') {
      tell({ type: 'terminated' });
      port.close(); // Nothing else keeps the thread.
    }
  });
  tell({ type: 'initialized' });
}
