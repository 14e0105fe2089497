import { availableParallelism } from 'node:os';
import { parentPort, Worker } from 'node:worker_threads';
import { messageOf } from '../app/shared/errors.ts';
import type { PdfFault } from '../app/shared/partFaults.ts';
import { leavesDisorder } from './leavesDisorder.ts';

export type Outcome<Result> = { value: Result } | { error: string };

/** What a thread answers; `isSpent` when no further job may be given to it. */
type Answer<Result> = Outcome<Result> & { isSpent?: boolean };

const IDLE_BEFORE_END = 10_000;

/** It went on for too long, or its thread ran out of memory. */
const TOO_COMPLEX: PdfFault = 'ERR_PDF_TOO_COMPLEX';

const ANOTHER_THREAD_AFTER = 2000;

/** Each may need 200 MB for a large page. */
const MOST_THREADS = Math.min(4, availableParallelism());

/** In milliseconds. A thread that is so long at one job does not count: good files must not wait for bad ones. */
const LONG_JOB = 10_000;
const MOST_WITH_LONG_JOBS = 3 * MOST_THREADS;

export interface ThreadRules {
  /** Becomes the threads' `workerData`. */
  shared?: object;
  /** A thread is started for every so many jobs: where jobs are small, starting one takes longer than several. */
  worthAThread?: number;
  /** In milliseconds. One file must not keep all others waiting: what takes so long has gone astray. */
  longestJob?: number;
}

interface WaitingJob<Job, Result> {
  job: Job;
  settle(outcome: Outcome<Result>): void;
}

/**
 * Threads that do jobs side by side. They wait a while for the next request and then end, which frees their memory.
 */
export class JobThreads<Job, Result> {
  #waiting: WaitingJob<Job, Result>[] = [];
  /** The threads at work, with the time at which each began its job. */
  readonly #busy = new Map<Worker, number>();
  #idle: Worker[] = [];
  #end: NodeJS.Timeout | undefined;
  readonly #script: string;
  readonly #rules: Required<ThreadRules>;

  /** `script` names the bundle of a `name.worker.ts` that calls `serveJobs`. */
  constructor(script: string, rules: ThreadRules = {}) {
    this.#script = script;
    this.#rules = { shared: {}, worthAThread: 1, longestJob: 120_000, ...rules };
  }

  async run(jobs: readonly Job[], onOutcome: (job: Job, outcome: Outcome<Result>) => void): Promise<void> {
    clearTimeout(this.#end);
    const done = jobs.map(
      (job) =>
        new Promise<void>((resolve) => {
          const settle = (outcome: Outcome<Result>) => resolve(onOutcome(job, outcome));
          this.#waiting.push({ job, settle });
        }),
    );
    for (let threads = Math.ceil(jobs.length / this.#rules.worthAThread); threads > 0; threads--) this.#addThread();
    // Jobs that were taken for small may turn out to be long: then others must not wait behind them.
    const helpers = setInterval(() => this.#addThread(), ANOTHER_THREAD_AFTER);
    await Promise.all(done);
    clearInterval(helpers);
    if (this.#busy.size) return; // Another request is not done yet.
    clearTimeout(this.#end);
    this.#end = setTimeout(() => {
      for (const thread of this.#idle.splice(0)) void thread.terminate();
    }, IDLE_BEFORE_END);
  }

  #addThread(): void {
    const began = [...this.#busy.values()].filter((time) => performance.now() - time < LONG_JOB);
    if (began.length < MOST_THREADS && this.#busy.size < MOST_WITH_LONG_JOBS) void this.#work();
  }

  async #work(): Promise<void> {
    let thread: Worker | undefined;
    for (let next = this.#waiting.shift(); next; next = this.#waiting.shift()) {
      thread ??= this.#idle.pop() ?? this.#start();
      this.#busy.set(thread, performance.now());
      const { isSpent, ...outcome } = await ask<Job, Result>(thread, next.job, this.#rules.longestJob);
      this.#busy.delete(thread);
      next.settle(outcome);
      if (isSpent) {
        await thread.terminate(); // Its memory is free only then.
        thread = undefined;
      }
    }
    if (thread) this.#idle.push(thread);
  }

  #start(): Worker {
    const thread = new Worker(new URL(`./${this.#script}.js`, import.meta.url), { workerData: this.#rules.shared });
    thread.on('error', () => undefined); // The job that was running tells it.
    thread.on('exit', () => {
      this.#idle = this.#idle.filter((each) => each !== thread);
    });
    return thread;
  }
}

function ask<Job, Result>(thread: Worker, job: Job, longestJob: number): Promise<Answer<Result>> {
  return new Promise((resolve) => {
    const onFailure = (failure: unknown) => {
      const isMemory =
        !(failure instanceof Error) || (failure as NodeJS.ErrnoException).code === 'ERR_WORKER_OUT_OF_MEMORY';
      finish({ error: isMemory ? TOO_COMPLEX : messageOf(failure), isSpent: true });
    };
    const limit = setTimeout(onFailure, longestJob);
    const finish = (answer: Answer<Result>) => {
      clearTimeout(limit);
      thread.off('message', finish);
      thread.off('error', onFailure);
      thread.off('exit', onFailure);
      resolve(answer);
    };
    thread.on('message', finish);
    thread.on('error', onFailure);
    thread.on('exit', onFailure);
    thread.postMessage(job);
  });
}

/**
 * The thread's side: answers each job with what `handle` returns. Once it `isSpent`, another thread takes the next job.
 */
export function serveJobs<Job, Result>(handle: (job: Job) => Result | Promise<Result>, isSpent = () => false): void {
  parentPort?.on('message', async (job: Job) => {
    let answer: Answer<Result>;
    try {
      answer = { value: await handle(job), isSpent: isSpent() };
    } catch (error) {
      answer = { error: messageOf(error), isSpent: leavesDisorder(error) || isSpent() };
    }
    parentPort?.postMessage(answer);
  });
}
