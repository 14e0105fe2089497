/*
 * Answers the orders that come through its port: `init` loads one instance of the module,
 * `calculate` runs one chunk through it, and `terminate` closes the port. The sender has to wait
 * for `ready` before the first chunk, since one that arrives during loading is answered with an
 * error.
 */
import { parentPort, workerData } from 'node:worker_threads';
import { WasmNesting } from './WasmNesting.ts';

/** Computes no-fit polygons in an instance of the packing module of its own. */

type Order =
  | { type: 'init' | 'terminate'; taskId?: undefined }
  | { type: 'calculate'; taskId: number; data: { chunkBuffer: ArrayBuffer; chunkIndex: number } };

const { workerId = 0 } = (workerData ?? {}) as { workerId?: number };
const port = parentPort!;
const tell = (message: object, moved?: ArrayBuffer[]) => port.postMessage({ ...message, workerId }, moved);
let wasm: WasmNesting | undefined;

port.on('message', async (order: Order) => {
  try {
    if (order.type === 'init') {
      // A failed load leaves this unset, so a later `init` tries again.
      wasm ??= await WasmNesting.load();
      tell({ type: 'ready' });
    } else if (order.type === 'calculate') {
      if (!wasm) throw new Error('WASM not initialized');
      const { chunkBuffer, chunkIndex } = order.data;
      const started = performance.now();
      // The result is a copy outside the module's memory, which is why its buffer can be moved.
      const { buffer: result } = wasm.calculate(new Float32Array(chunkBuffer));
      const duration = performance.now() - started;
      tell({ type: 'result', taskId: order.taskId, chunkIndex, result, duration }, [result]);
    } else if (order.type === 'terminate') {
      tell({ type: 'terminated' });
      port.close(); // Nothing else keeps the thread.
    }
  } catch (error) {
    const { message, stack = '' } = error as Error;
    tell({ type: 'error', taskId: order.taskId, error: { message, stack } });
  }
});
tell({ type: 'spawned' });
