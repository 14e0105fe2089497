/*
 * Tests the genetic search at three levels: the thread pool that scores given individuals, the
 * search built on it, and the job-level call that must also clean up. Scores are compared with
 * rows worked out by hand, while the search, whose path may vary, is judged by what its result
 * must fulfil. `runningThreads` is shared by the whole process, so a thread left over from one
 * test would make a later one fail.
 */
import { expect, test } from 'vitest';
import { getPolygonBounds, rotatePolygon, translatePolygon } from '../../../../shared/geometry/polygon.ts';
import { runGAPlacement } from '../../../groupflow/earlier/geneticSearch.ts';
import { rectangle, sampleJob } from '../../../groupflow/sampleJob.ts';
import { checkSheet } from '../../sheetCheck.ts';
import { runningThreads } from '../threads/runningThreads.ts';
import { GAWorkerPool } from './GAWorkerPool.ts';
import { GeneticAlgorithm } from './GeneticAlgorithm.ts';

const parts = (...sizes: [number, number][]) =>
  sizes.map(([width, height], id) => ({ id, polygon: rectangle(width, height) }));

test('every individual gets its own score', async () => {
  const pool = new GAWorkerPool(2);
  await pool.initialize({ clipperScale: 1e7, spacing: 2 });
  const scene = {
    paths: parts([10, 10], [20, 10], [30, 10]),
    binBounds: getPolygonBounds(rectangle(40, 30)),
    padding: 2,
  };
  // Five individuals for two threads: one thread scores the first, third and fifth, the other the
  // second and fourth, so results must be put back in their places.
  const orders = [
    [0, 1, 2],
    [2, 1, 0],
    [1, 2, 0],
    [0, 2, 1],
    [1, 0, 2],
  ];
  const scores = await pool.evaluatePopulation(
    orders.map((order) => ({ order, rotations: [0, 0, 0] })),
    scene,
  );
  // Threads are ended before the checks, so that a failed one does not leave them running.
  await pool.terminate();
  expect(scores.map(({ order }) => order)).toEqual(orders);
  // The second part ends at 32; the third would need 32 + 30 + 2 = 64 of 40 and begins a new row
  // at 10 + 2.
  expect(scores[0]!.placements.map(({ x, y }) => [x, y])).toEqual([
    [0, 0],
    [12, 0],
    [0, 12],
  ]);
  expect(scores[0]!.fitness).toBeCloseTo(1 + 32 / 1200, 9);
  expect(scores.map(({ placedCount }) => placedCount)).toEqual([3, 3, 2, 2, 3]);
  // The order [0, 2, 1] puts the 30 wide part in the second row. The last one has no room beside
  // it, and a third row would end at 34 of 30, so it stays out and adds 2.
  expect(scores[3]!.fitness).toBeCloseTo(1 + 30 / 1200 + 2, 9);
});

test('the search turns parts until all fit, and names those that never do', async () => {
  // The first three fit only when all lie the same way: three rows of 10 with two gaps take
  // exactly the 32 of height. The square of 60 is larger than the bin at every turn.
  const given = parts([30, 10], [10, 30], [30, 10], [60, 60]);
  const bin = rectangle(36, 32);
  const search = new GeneticAlgorithm({ populationSize: 30, generations: 12 });
  const seen: number[] = [];
  const result = await search.run(given, bin, { padding: 1, onProgress: ({ generation }) => seen.push(generation) });
  // Turning comes before moving, as the offsets belong to the turned polygon.
  const outlines = result.placements[0]!.map(({ id, x, y, rotation }) =>
    translatePolygon(rotatePolygon(given[id]!.polygon, rotation), x, y),
  );
  const report = checkSheet(outlines, bin);
  expect(report).toMatchObject({ overlap: 0, outside: 0 });
  expect(report.smallestGap).toBeGreaterThan(0.999);
  expect(result.unplaced).toEqual([given[3]]);
  expect(result.fitness).toBeLessThan(3.1);
  expect(seen).toHaveLength(12);

  const nothing = { placements: [[]], fitness: 1, unplaced: [], generation: 0 };
  expect(await search.run([], bin)).toMatchObject(nothing);
  await search.terminate();
  expect(runningThreads.size).toBe(0);
});

test('a job’s search ends its threads, also when it fails', async () => {
  const job = sampleJob([]);
  const result = await runGAPlacement(job, parts([10, 10], [10, 10]), rectangle(40, 40));
  expect([result.placements[0]!.length, runningThreads.size]).toEqual([2, 0]);
  // A part without a polygon makes the search fail, and its threads must be gone even so.
  const broken = [{ id: 0, polygon: null as never }];
  await expect(runGAPlacement(job, broken, rectangle(40, 40))).rejects.toThrow();
  expect(runningThreads.size).toBe(0);
});
