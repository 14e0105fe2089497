import { startThread } from './startThread.ts';

/** A running thread, as whoever hears its messages sees it. */
export interface Thread<Answer> {
  post(message: unknown, moved?: ArrayBuffer[]): void;
  resolve(answer: Answer): void;
  reject(error: Error): void;
  /** Ends it in the middle of whatever it does, and waits until it has ended. */
  stop(): Promise<unknown>;
}

interface ThreadOptions<Answer> {
  workerData?: unknown;
  /** Ends the thread, or keeps it from starting; its reason is then the failure. */
  signal?: AbortSignal;
  /** Called once, before any message comes. */
  onStart?(thread: Thread<Answer>): void;
}

/** Runs a thread until its messages, an error or its end settle the answer. */
export function inThread<Message, Answer>(
  script: string,
  onMessage: (message: Message, thread: Thread<Answer>) => void,
  { workerData, signal, onStart }: ThreadOptions<Answer> = {},
): Promise<Answer> {
  return new Promise((resolve, reject) => {
    signal?.throwIfAborted();
    const worker = startThread(script, workerData);
    const stop = () => worker.terminate();
    const end = (settle: () => void) => {
      settle(); // Whatever the thread still tells comes too late to change the answer.
      void stop();
    };
    const thread: Thread<Answer> = {
      post: (message, moved) => worker.postMessage(message, moved),
      resolve: (answer) => end(() => resolve(answer)),
      reject: (error) => end(() => reject(error)),
      stop,
    };
    signal?.addEventListener('abort', stop);
    worker.on('message', (message: Message) => onMessage(message, thread));
    worker.on('error', thread.reject);
    worker.on('exit', (code) => reject(signal?.reason ?? new Error(`Worker stopped with exit code ${code}`)));
    onStart?.(thread);
  });
}
