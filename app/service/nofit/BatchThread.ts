import { workerScript } from '../../node/runtime.ts';
import { startThread } from '../../node/startThread.ts';
import type { BatchMessage, BatchRequest } from './messages.ts';

type BatchResult = Extract<BatchMessage, { success: true }>;

const STOP_WITHIN_MS = 1000;

/** The thread that runs batches of no-fit pairs, one request at a time. */
export class BatchThread {
  readonly #worker = startThread(workerScript('NFPWorkerWithChildProcess.worker'));
  readonly #ready = new Promise<void>((resolve) => this.#worker.once('message', () => resolve()));

  readonly #ended = new Promise<void>((resolve) => this.#worker.once('exit', () => resolve()));
  alive = true;

  constructor() {
    this.#worker.on('error', () => undefined); // Whoever waits for an answer hears of it; an idle thread just ends.
    this.#ended.then(() => {
      this.alive = false;
    });
  }

  /** Fails with what the thread reports, or when it ends without an answer. */
  run(request: BatchRequest, onProgress: (message: BatchMessage) => void): Promise<BatchResult> {
    const worker = this.#worker;
    worker.ref();
    return new Promise<BatchResult>((resolve, reject) => {
      const onMessage = (message: BatchMessage) => {
        if ('progress' in message) onProgress(message);
        else if (!('success' in message)) return;
        else if (message.success) settle(() => resolve(message));
        else settle(() => reject(new Error(message.error?.message || 'Worker failed')));
      };
      const onError = (error: Error) => settle(() => reject(error));
      const onExit = (code: number) => settle(() => reject(new Error(`Worker stopped with exit code ${code}`)));
      const settle = (settled: () => void) => {
        worker.off('message', onMessage).off('error', onError).off('exit', onExit);
        worker.unref();
        settled();
      };
      worker.on('message', onMessage).on('error', onError).on('exit', onExit);
      this.#ready.then(() => worker.postMessage(request, [request.pairs.outlines.coordinates.buffer as ArrayBuffer]));
    });
  }

  /** Ends the thread and its child processes. */
  async stop(): Promise<void> {
    const limit = setTimeout(() => this.#worker.terminate(), STOP_WITHIN_MS);
    this.#worker.postMessage('stop');
    await this.#ended;
    clearTimeout(limit);
  }
}
