import { availableParallelism } from 'node:os';
import { parentPort, Worker } from 'node:worker_threads';
import { messageOf } from '../app/shared/errors.ts';
import type { PdfFault } from '../app/shared/partFaults.ts';
import { leavesDisorder } from './leavesDisorder.ts';

export type Outcome<Result> = { value: Result } | { error: string };

/** What a thread answers; `broken` when no further job may be given to it. */
type Answer<Result> = Outcome<Result> & { broken?: boolean };

const IDLE_BEFORE_END = 10_000;

/** It went on for too long, or its thread ran out of memory. */
const TOO_COMPLEX: PdfFault = 'ERR_PDF_TOO_COMPLEX';

const ANOTHER_THREAD_AFTER = 2000;

export interface ThreadRules {
  /** Becomes the threads' `workerData`. */
  shared?: object;
  /** A thread is started for every so many jobs: where jobs are small, starting one takes longer than several. */
  worthAThread?: number;
  /** In milliseconds. One file must not keep all others waiting: what takes so long has gone astray. */
  longestJob?: number;
}

/**
 * Threads that do the jobs of one request side by side, up to one for each core. They wait a while for the next
 * request and then end, which frees their memory.
 */
export class JobThreads<Job, Result> {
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
    const waiting = [...jobs];
    let working = 0;
    const work = async () => {
      working++;
      let thread: Worker | undefined;
      for (let job = waiting.shift(); job !== undefined; job = waiting.shift()) {
        thread ??= this.#idle.pop() ?? this.#start();
        const { broken, ...outcome } = await ask<Job, Result>(thread, job, this.#rules.longestJob);
        if (broken) {
          void thread.terminate();
          thread = undefined;
        }
        onOutcome(job, outcome);
      }
      if (thread) this.#idle.push(thread);
      working--;
    };
    const threads = Math.min(Math.ceil(jobs.length / this.#rules.worthAThread), availableParallelism());
    const runs = Array.from({ length: threads }, work);
    // Jobs that were taken for small may turn out to be long: then others must not wait behind them.
    const helpers = setInterval(() => {
      if (waiting.length > 0 && working < availableParallelism()) runs.push(work());
    }, ANOTHER_THREAD_AFTER);
    for (const run of runs) await run;
    clearInterval(helpers);
    this.#end = setTimeout(() => {
      for (const thread of this.#idle.splice(0)) void thread.terminate();
    }, IDLE_BEFORE_END);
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
      finish({ error: isMemory ? TOO_COMPLEX : messageOf(failure), broken: true });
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

/** The thread's side: answers each job with what `handle` returns. */
export function serveJobs<Job, Result>(handle: (job: Job) => Result | Promise<Result>): void {
  parentPort?.on('message', async (job: Job) => {
    let answer: Answer<Result>;
    try {
      answer = { value: await handle(job) };
    } catch (error) {
      answer = { error: messageOf(error), broken: leavesDisorder(error) };
    }
    parentPort?.postMessage(answer);
  });
}
