/*
 * Runs the trial worker in a real thread and checks its answers in turn: the ready message, a
 * filled sheet, a failure and a bin without points. Requests go out one at a time, each after the
 * previous answer, so the answers can be matched by order. A second test, without a thread, checks
 * that the placers hold copies of the configuration.
 */
import { once } from 'node:events';
import { Worker } from 'node:worker_threads';
import { afterEach, expect, test } from 'vitest';
import { workerScript } from '../../node/runtime.ts';
import { nfpKey } from './nfpCache.ts';
import { PlacementFront } from './PlacementFront.ts';
import type { TrialMessage, TrialRequest } from './PlacementWorker.worker.ts';

const rectangle = (w: number, h: number, x = 0, y = 0) => [
  { x, y },
  { x: x + w, y },
  { x: x + w, y: y + h },
  { x, y: y + h },
];
const part = rectangle(10, 10);
const key = (A: number, B: number) => nfpKey({ A, B, inside: false, Arotation: 0, Brotation: 0 });
/**
 * The bin is 12 high, too low to stack two parts of 10, and its first 8 units are excluded: the
 * parts have to stand side by side to the right of x = 8.
 */
const request: TrialRequest = {
  paths: [0, 1].map((id) => ({ id, polygon: part, rotation: 0, source: 'part' })),
  binPolygon: { points: rectangle(40, 12), children: [rectangle(8, 12, 0, 0)] },
  nfpCacheData: { [key(0, 1)]: [rectangle(20, 20, -10, -10)], [key(1, 0)]: [rectangle(20, 20, -10, -10)] },
  config: { clipperScale: 1e7, spacing: 1 },
};

let worker: Worker;
afterEach(async () => {
  await worker?.terminate();
});

test('a trial run fills a sheet in its own thread, clear of the exclusions, and reports what fails', async () => {
  worker = new Worker(workerScript('PlacementWorker.worker'), { stdout: true });
  const answers: TrialMessage[] = [(await once(worker, 'message'))[0]];
  // Without cache data `Object.entries` throws, which must come back as a message; the request
  // after it shows that the thread survives the failure.
  for (const message of [
    request,
    { ...request, nfpCacheData: undefined },
    { ...request, binPolygon: { points: [] } },
  ]) {
    worker.postMessage(message);
    answers.push((await once(worker, 'message'))[0]);
  }
  const [ready, filled, failed, withoutBin] = answers;
  expect([ready, withoutBin]).toEqual([{ ready: true }, { success: true, result: null }]);
  expect(failed).toMatchObject({ success: false, error: { message: expect.any(String) } });
  const placed = filled && 'result' in filled ? filled.result!.placements[0]! : [];
  const lefts = placed.map(({ x }) => x).sort((a, b) => a - b);
  expect(lefts).toHaveLength(2);
  expect(lefts[0]).toBeGreaterThanOrEqual(8);
  // 10 for the width of the part and 1 for the gap.
  expect(lefts[1]! - lefts[0]!).toBeGreaterThanOrEqual(11);
});

test('a new gap reaches a placer only through its own configuration', async () => {
  const front = new PlacementFront({ spacing: 1 });
  front.config.spacing = 5;
  expect([front.nfpPlacement.config.spacing, front.gridPlacement.config.spacing]).toEqual([1, 1]);
  expect(front.config.clipperScale).toBe(10_000_000);
});
