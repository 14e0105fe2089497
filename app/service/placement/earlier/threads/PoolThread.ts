import { inThread, type Thread } from '../../../../node/inThread.ts';
import { answerWithin, TimeLimitExceeded } from '../../../../shared/timeLimit.ts';
import type { ServiceLogger } from '../../../base/ServiceLogger.ts';

/** What a thread of a pool tells. Every request gets one answer, in the order in which they came. */
export interface PoolMessage {
  type: 'initialized' | 'spawned' | 'ready' | 'result' | 'error' | 'terminated';
  error?: { message: string; stack?: string };
}

interface Waiting {
  resolve(answer: PoolMessage): void;
  reject(error: Error): void;
}

/** It gets so long to stop by itself. */
const STOP_WITHIN_MS = 1000;

/** One thread of a pool, from its start until it is stopped. */
export class PoolThread {
  /** Fails when the thread does not start in time. */
  readonly ready: Promise<unknown>;
  readonly #ended: Promise<void>;
  readonly #waiting: Waiting[] = [];
  #thread!: Thread<never>;
  #failure: Error | undefined;

  constructor(
    readonly index: number,
    script: string,
    init: object,
    startWithinMs: number,
    logger: ServiceLogger,
  ) {
    const onMessage = (message: PoolMessage) => {
      if (message.type === 'initialized' || message.type === 'spawned') this.#thread.post({ type: 'init', ...init });
      else if (message.type !== 'terminated') this.#settle(message);
    };
    const onStart = (thread: Thread<never>) => {
      this.#thread = thread;
    };
    const options = { workerData: { workerId: index }, onStart };
    this.#ended = inThread<PoolMessage, never>(script, onMessage, options).catch((error: Error) => {
      logger.fileOnly(`Worker ${index} ended: ${error.message}`);
      this.#failure = error;
      for (const { reject } of this.#waiting.splice(0)) reject(error);
    });
    this.ready = this.#answer(startWithinMs, 'initialization timeout');
  }

  get isAlive(): boolean {
    return !this.#failure;
  }

  get busy(): boolean {
    return this.#waiting.length > 0;
  }

  /** The answer to this very request, whatever else the thread still has to answer. */
  ask<Answer extends PoolMessage>(request: object, withinMs?: number, moved?: ArrayBuffer[]): Promise<Answer> {
    if (this.#failure) return Promise.reject(this.#failure);
    this.#thread.post(request, moved);
    return this.#answer(withinMs, 'evaluation timeout') as Promise<Answer>;
  }

  async stop(): Promise<void> {
    this.#thread.post({ type: 'terminate' });
    const limit = setTimeout(() => this.#thread.stop(), STOP_WITHIN_MS);
    await this.#ended;
    clearTimeout(limit);
    await this.#thread.stop(); // One that has failed may still be on its way out.
  }

  /** One that comes too late still takes its turn, so that it is not taken for the next one. */
  async #answer(withinMs: number | undefined, complaint: string): Promise<PoolMessage> {
    const answer = new Promise<PoolMessage>((resolve, reject) => this.#waiting.push({ resolve, reject }));
    try {
      return await (withinMs === undefined ? answer : answerWithin(withinMs, answer));
    } catch (error) {
      throw error instanceof TimeLimitExceeded ? new Error(`Worker ${this.index} ${complaint}`) : error;
    }
  }

  #settle(message: PoolMessage): void {
    const waiting = this.#waiting.shift();
    if (message.error) waiting?.reject(new Error(message.error.message || 'Worker evaluation failed'));
    else waiting?.resolve(message);
  }
}
