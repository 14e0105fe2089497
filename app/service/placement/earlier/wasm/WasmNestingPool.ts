/*
 * Spreads the chunks of a nesting over worker threads and gathers the answers. A call starts the
 * pool, makes a job of each chunk and puts it in the queue that all calls share. Each living
 * thread that is idle then takes one job, and a job that ends sets off another round of handing
 * out. Threads may finish in any order, yet the answers keep the order of the chunks, because that
 * is how the promises are lined up.
 */
import type { PoolMessage, PoolThread } from '../threads/PoolThread.ts';
import { spareProcessors, ThreadPool } from '../threads/ThreadPool.ts';

interface Job {
  request: { type: 'calculate'; taskId: number; data: { chunkBuffer: ArrayBuffer; chunkIndex: number } };
  resolve(noFits: Float32Array): void;
  reject(error: Error): void;
}

/** Computes the no-fit polygons of a nesting in instances of the packing module, one in each thread. */
export class WasmNestingPool extends ThreadPool {
  /** Of all callers; whichever thread is free takes the next. */
  readonly #queue: Job[] = [];
  #lastTask = 0;
  /**
   * Counts calls that are past the start and not yet settled, not their chunks.
   */
  #pendingTasks = 0;

  constructor({ numWorkers = 0 } = {}) {
    super({
      name: 'WasmNestingPool',
      script: 'WasmNestingWorker.worker',
      size: numWorkers || spareProcessors(),
      startWithinMs: 30_000,
    });
  }

  init(): Promise<void> {
    return this.start({});
  }

  /** An answer for each chunk, in their order. Fails with the first that does. */
  async calculateParallel(chunks: readonly Float32Array[]): Promise<Float32Array[]> {
    await this.init();
    const taskId = this.#lastTask++;
    this.#pendingTasks++;
    try {
      // The first failure settles the call, but its other chunks stay queued or running and their
      // answers are dropped.
      return await Promise.all(chunks.map((chunk, chunkIndex) => this.#calculate(taskId, chunk, chunkIndex)));
    } finally {
      this.#pendingTasks--;
    }
  }

  getStats() {
    const { initialized, workerCount, busyWorkers } = this.getStatus();
    const counts = { totalWorkers: workerCount, readyWorkers: initialized ? workerCount : 0, busyWorkers };
    return { ...counts, queuedTasks: this.#queue.length, pendingTasks: this.#pendingTasks };
  }

  override async terminate(): Promise<void> {
    // Waiting jobs are refused first, so that a round set off during the stop finds nothing to
    // hand out.
    this.#rejectQueue('The pool was stopped');
    await super.terminate();
  }

  #calculate(taskId: number, chunk: Float32Array, chunkIndex: number): Promise<Float32Array> {
    return new Promise((resolve, reject) => {
      const data = { chunkBuffer: chunk.slice().buffer, chunkIndex }; // The caller keeps its own.
      this.#queue.push({ request: { type: 'calculate', taskId, data }, resolve, reject });
      this.#dispatch();
    });
  }

  #dispatch(): void {
    const alive = this.threads.filter(({ isAlive }) => isAlive);
    // With no thread left, no job would end and set off another round, so waiting callers would
    // hang.
    if (alive.length === 0) this.#rejectQueue('No worker is left');
    for (const thread of alive) {
      const job = thread.busy ? undefined : this.#queue.shift();
      // `#run` settles its job either way and does not reject, so the next round follows a failure
      // too.
      if (job) void this.#run(job, thread).then(() => this.#dispatch());
    }
  }

  async #run({ request, resolve, reject }: Job, thread: PoolThread): Promise<void> {
    try {
      const moved = [request.data.chunkBuffer];
      const { result } = await thread.ask<PoolMessage & { result: ArrayBuffer }>(request, undefined, moved);
      resolve(new Float32Array(result));
    } catch (error) {
      reject(new Error(`Worker ${thread.index}: ${(error as Error).message}`));
    }
  }

  #rejectQueue(reason: string): void {
    for (const { reject } of this.#queue.splice(0)) reject(new Error(reason));
  }
}

/** The one of this process. */
export const wasmNestingPool = new WasmNestingPool();
