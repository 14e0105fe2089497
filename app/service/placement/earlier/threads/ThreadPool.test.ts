/*
 * Drives small pools of real threads through late answers, dying threads and failed starts, and
 * counts the threads left over. The thread script is written to a temporary application directory,
 * which has to be in place before a pool starts. Requests go to the first thread alone, so they
 * queue behind one another.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { runtime, setRuntime } from '../../../../node/runtime.ts';
import type { PoolMessage } from './PoolThread.ts';
import { runningThreads } from './runningThreads.ts';
import { ThreadPool } from './ThreadPool.ts';

/** Sleeps, dies, fails or answers, as it is asked. */
const script = `
import { parentPort } from 'node:worker_threads';
parentPort.on('message', ({ type, sleep = 0, die, fail, word }) => {
  Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, sleep);
  if (die) process.exit(3);
  if (fail) throw new Error('out of order');
  if (type === 'init') parentPort.postMessage({ type: 'ready' });
  if (type === 'evaluate') parentPort.postMessage({ type: 'result', word });
  if (type === 'terminate') parentPort.close();
});
parentPort.postMessage({ type: 'initialized' });
`;

class Pool extends ThreadPool {
  constructor(startWithinMs = 30_000) {
    super({ name: 'Pool', script: 'Sleeper', size: 2, startWithinMs });
  }

  /**
   * Its fields are spread into the init message, so `fail` makes the thread throw while it starts.
   */
  begin = (init = {}) => this.start(init);

  async ask(request: object, withinMs?: number): Promise<string> {
    this.requireStart();
    const answer = await this.threads[0]!.ask<PoolMessage & { word: string }>(
      { type: 'evaluate', ...request },
      withinMs,
    );
    return answer.word;
  }
}

const installed = runtime();
const appDir = mkdtempSync(join(tmpdir(), 'pool-'));
beforeAll(() => {
  mkdirSync(join(appDir, 'workers'));
  writeFileSync(join(appDir, 'package.json'), '{ "type": "module" }');
  writeFileSync(join(appDir, 'workers', 'Sleeper.js'), script);
  setRuntime({ ...installed, appDir });
});
afterAll(() => {
  setRuntime(installed);
  rmSync(appDir, { recursive: true });
});

test('an answer that comes too late is not taken for the next one', async () => {
  const pool = new Pool();
  await expect(pool.ask({})).rejects.toThrow('Pool not initialized');
  // Two calls share one start, which gives two threads and not four.
  await Promise.all([pool.begin(), pool.begin()]);
  expect([pool.getStatus(), runningThreads.size]).toEqual([{ initialized: true, workerCount: 2, busyWorkers: 0 }, 2]);
  // The thread sleeps 200 ms but the limit is 50. The expired request keeps its place in the queue
  // and takes its own late answer, which would otherwise go to the request behind it.
  const late = pool.ask({ sleep: 200, word: 'late' }, 50);
  const next = pool.ask({ word: 'next' });
  await expect(late).rejects.toThrow('Worker 0 evaluation timeout');
  expect(await next).toBe('next');
  await pool.terminate();
  expect([pool.getStatus().initialized, runningThreads.size]).toEqual([false, 0]);
});

test('whoever waits for a thread that ends hears of it', async () => {
  const pool = new Pool();
  await pool.begin();
  // The second request is still queued when the first ends the thread, so the exit rejects both.
  const answers = Promise.allSettled([pool.ask({ die: true }), pool.ask({ word: 'never' })]);
  expect((await answers).map(({ status }) => status)).toEqual(['rejected', 'rejected']);
  // The pool still counts as started; the thread has kept its failure and rejects at once.
  await expect(pool.ask({})).rejects.toThrow('exit code 3');
  await pool.terminate();

  await pool.begin();
  // A sleeping thread cannot read the order to terminate, so it is stopped by force after a
  // second. The expectation is attached beforehand, so that the rejection finds a handler.
  const stopped = expect(pool.ask({ sleep: 60_000 })).rejects.toThrow('exit code');
  await pool.terminate();
  await stopped;
  expect(runningThreads.size).toBe(0);
});

test('a start that fails leaves no thread, and the pool can be started again', async () => {
  await expect(new Pool(1).begin()).rejects.toThrow('initialization timeout');
  const pool = new Pool();
  // The second call's init is ignored: it shares the first start and its failure, after which the
  // pool can start afresh.
  const starts = await Promise.allSettled([pool.begin({ fail: true }), pool.begin()]);
  expect(starts.map(({ status }) => status)).toEqual(['rejected', 'rejected']);
  expect(runningThreads.size).toBe(0);
  await pool.begin();
  expect(await pool.ask({ word: 'again' })).toBe('again');
  await pool.terminate();
});
