import { cpus } from 'node:os';
import { setTimeout as pause } from 'node:timers/promises';
import { type PackedCopy, type PackingRequest, SharedSheet } from '../../lib/node-nofit/index.ts';
import { workerScript } from '../../node/runtime.ts';
import { startThread } from '../../node/startThread.ts';
import { messageOf } from '../../shared/errors.ts';
import { createLogger } from '../base/ServiceLogger.ts';
import type { SearchOrder } from './Packing.worker.ts';

const log = createLogger('Packing');

const LONGEST_SEARCH_MS = 9500;
const MOST_THREADS = 8;
/** Over so long it is measured how busy the machine is. */
const SAMPLE_MS = 100;
/** In bytes, for what the threads compute for one another: so much for any two parts, from a least to a most for all. */
const TABLES_OF_TWO = 2 ** 15;
const LEAST_TABLES = 2 ** 26;
const MOST_TABLES = 2 ** 30;

/** Searches for a fuller sheet, in as many threads as the machine has idle cores; they share the fullest one so far. */
export async function packInThreads(request: PackingRequest, longest = LONGEST_SEARCH_MS): Promise<PackedCopy[]> {
  const wanted = request.parts.reduce((sum, { quantity }) => sum + quantity, 0);
  const best = new SharedSheet(wanted);
  const room = LEAST_TABLES + request.parts.length ** 2 * TABLES_OF_TWO;
  const tables = new SharedArrayBuffer(Math.min(MOST_TABLES, room));
  const threads = Math.max(1, Math.min(MOST_THREADS, await idleCores()));
  const workers = Array.from({ length: threads }, (_, seed) => {
    const order: SearchOrder = { request, best: best.memory, tables, seed };
    return startThread(workerScript('Packing.worker'), order);
  });
  const timeUp = new AbortController();
  try {
    const ends = workers.map((worker) => {
      // Whatever fails in one of them, the others go on, and the sheet is there already.
      worker.on('error', (error) => log.warn(`A search for a fuller sheet failed: ${messageOf(error)}`));
      return new Promise((resolve) => worker.on('exit', resolve));
    });
    await Promise.race([Promise.all(ends), pause(longest, undefined, timeUp)]);
    return best.read();
  } finally {
    timeUp.abort();
    // What they may be in the middle of comes too late.
    for (const worker of workers) void worker.terminate();
  }
}

/** One of them always remains for the window and the application. */
async function idleCores(): Promise<number> {
  const before = cpus();
  await pause(SAMPLE_MS);
  const busy = cpus().map(({ times }, core) => {
    const { idle, ...work } = times;
    const sum = (values: Partial<typeof times>) => Object.values(values).reduce((total, value) => total + value, 0);
    const earlier = before[core]?.times ?? times;
    const worked = sum(work) - (sum(earlier) - earlier.idle);
    return worked / Math.max(1, worked + idle - earlier.idle);
  });
  return Math.round(busy.length - busy.reduce((total, share) => total + share, 0)) - 1;
}
