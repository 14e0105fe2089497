import { cpus } from 'node:os';
import { workerScript } from '../../../../node/runtime.ts';
import { createLogger, type ServiceLogger } from '../../../base/ServiceLogger.ts';
import { PoolThread } from './PoolThread.ts';

/** One processor remains for the application. */
export const spareProcessors = () => Math.max(1, cpus().length - 1);

interface PoolOrder {
  /** Of the pool, as the log calls it. */
  name: string;
  script: string;
  size: number;
  startWithinMs: number;
}

/** Threads that wait for work. None runs before the pool is started, and none is left when it has been stopped. */
export class ThreadPool {
  /** In the order of their numbers. */
  protected threads: PoolThread[] = [];
  protected readonly logger: ServiceLogger;
  readonly #order: PoolOrder;
  #start: Promise<void> | null = null;
  #isReady = false;

  constructor(order: PoolOrder) {
    this.#order = order;
    this.logger = createLogger(order.name);
  }

  getStatus() {
    const busyWorkers = this.threads.filter(({ busy }) => busy).length;
    return { initialized: this.#isReady, workerCount: this.threads.length, busyWorkers };
  }

  async terminate(): Promise<void> {
    const { threads } = this;
    this.logger.log(`Terminating ${threads.length} workers...`);
    this.threads = [];
    this.#start = null;
    this.#isReady = false;
    await Promise.all(threads.map((thread) => thread.stop()));
    this.logger.log('All workers terminated');
  }

  /** Once: whoever asks while the threads start waits for the same start, and hears when it fails. */
  protected start(init: object): Promise<void> {
    this.#start ??= this.#startThreads(init);
    return this.#start;
  }

  protected requireStart(): void {
    if (!this.#isReady) throw new Error(`${this.#order.name} not initialized`);
  }

  async #startThreads(init: object): Promise<void> {
    const { script, size, startWithinMs } = this.#order;
    this.logger.log(`Creating ${size} workers...`);
    const threads = Array.from({ length: size }, (_, index) => {
      return new PoolThread(index, workerScript(script), init, startWithinMs, this.logger);
    });
    this.threads = threads;
    try {
      await Promise.all(threads.map(({ ready }) => ready));
    } catch (error) {
      this.logger.error(`Failed to initialize pool: ${(error as Error).message}`);
      if (this.threads === threads) await this.terminate();
      throw error;
    }
    this.#isReady = true;
    this.logger.log(`Initialized with ${size} workers`);
  }
}
