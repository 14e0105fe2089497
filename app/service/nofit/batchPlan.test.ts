/*
 * Pins down how a batch is cut: the size, the number of processes and the order of the pairs, for
 * several job sizes and processor counts.
 */
import { expect, test } from 'vitest';
import type { NfpPair } from '../../shared/geometry/nofit.ts';
import { defaultNestOptions } from '../../shared/mediator/defaultOptions.ts';
import { planBatch } from './batchPlan.ts';

const polygon = (points: number) => Array.from({ length: points }, (_, x) => ({ x, y: 0 }));
const pairs = (count: number): NfpPair[] => Array.from({ length: count }, () => ({ A: polygon(4), B: polygon(4) }));

// For 189 pairs on 16 processors the size is 189 / 16 rounded up, 12, and 0.8 of the processors
// gives 12 processes. A size or ratio of 0 counts as not set, hence 130 and again 12.
test.each([
  [189, 16, {}, 12, 12],
  [50, 8, {}, 8, 6],
  [1000, 8, {}, 84, 6],
  [5000, 16, {}, 150, 12],
  [5, 4, {}, 8, 3],
  [189, 16, { nfpBatchSize: 5, nfpMaxWorkers: 2 }, 5, 2],
  [5000, 16, { nfpBatchSize: 0, nfpWorkerRatio: 0 }, 130, 12],
  [5, 1, {}, 8, 1],
])(
  '%i pairs on %i processors with %o: batches of %i, %i at once',
  (count, processors, options, batchSize, maxProcesses) => {
    const plan = planBatch(pairs(count), { ...defaultNestOptions(), ...options }, processors);
    expect(plan).toMatchObject({ batchSize, maxProcesses, engine: 'c2' });
  },
);

test('pairs are dealt out by their cost, equal ones in their order', () => {
  expect(planBatch(pairs(20), {}, 2).order).toEqual([
    0, 3, 6, 9, 12, 15, 18, 1, 4, 7, 10, 13, 16, 19, 2, 5, 8, 11, 14, 17,
  ]);
  const mixed: NfpPair[] = [
    ...pairs(8),
    { A: { points: polygon(9) }, B: polygon(9) },
    { A: polygon(5), B: polygon(5) },
  ];
  // Ten pairs make two batches. By cost the order is 8 (81), 9 (25), then 0 to 7 (16 each), and
  // every second one goes to the first batch.
  expect(planBatch(mixed, {}, 2).order).toEqual([8, 0, 2, 4, 6, 9, 1, 3, 5, 7]);
});
