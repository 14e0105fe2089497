/*
 * Runs the placement service and its thread pool against a small test module in a temporary
 * application directory. The tests depend on their order: the first needs the module to be absent
 * and then puts it in place for the rest. The test module's answers make its input visible, mostly
 * through the fitness, which stands for the settings word or for a number of floats. At the end no
 * thread may be left, and the installed runtime comes back.
 */
import { copyFileSync, cpSync, mkdirSync, mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { runtime, setRuntime } from '../../../../node/runtime.ts';
import { rectangle } from '../../../groupflow/sampleJob.ts';
import { nfpKey } from '../../nfpCache.ts';
import { runningThreads } from '../threads/runningThreads.ts';
import { WasmNestingPool } from './WasmNestingPool.ts';
import { nfpCacheToArrayBuffers, WasmPlacementService } from './WasmPlacementService.ts';

const installed = runtime();
const appDir = mkdtempSync(join(tmpdir(), 'packer-'));
/**
 * The very path that `WasmNesting.load` reads, below the temporary directory.
 */
const packer = join(appDir, 'lib', 'wasm-packer', 'outline-packer_bg.wasm');
const service = new WasmPlacementService();
const square = rectangle(10, 10);
/** The settings when none are given. */
const word = 10 + (4 << 9) + (10 << 14) + (10 << 21);
const key = (A: number, B: number) => nfpKey({ A, B, inside: A < 0, Arotation: 0, Brotation: 0 });

beforeAll(() => {
  cpSync(join(installed.appDir, 'workers'), join(appDir, 'workers'), { recursive: true });
  setRuntime({ ...installed, appDir });
});
afterAll(async () => {
  await service.terminatePool();
  expect(runningThreads.size).toBe(0);
  setRuntime(installed);
  rmSync(appDir, { recursive: true });
});

test('without the module everything says so, and is tried again', async () => {
  const pool = new WasmNestingPool({ numWorkers: 2 });
  await expect(service.nestFull([square], square)).rejects.toThrow('outline-packer_bg.wasm');
  // Even without chunks the pool starts its threads first, so the missing module shows.
  await expect(pool.calculateParallel([])).rejects.toThrow('outline-packer_bg.wasm');
  expect([pool.getStats().totalWorkers, runningThreads.size]).toEqual([0, 0]);

  mkdirSync(dirname(packer), { recursive: true });
  copyFileSync(join(import.meta.dirname, 'testPacker.wasm'), packer);
  // The same service and pool work now, because a failed load is not remembered.
  await service.init();
  expect(await pool.calculateParallel([])).toEqual([]);
  await pool.terminate();
});

test('a nesting in one go gets its settings packed into a word, and its answer read', async () => {
  const result = await service.nestFull([square, { polygon: square }], square);
  // The turns are counted in quarters here: 1 of 4 gives 90 degrees and 3 of 4 gives 270.
  expect(result).toEqual({
    placements: [
      { x: 5.5, y: 6, id: 0, rotation: 90 },
      { x: 7.25, y: 8, id: 2, rotation: 270 },
    ],
    fitness: word,
    bounds: { x: 1, y: 2, width: 30, height: 40 },
    placed: 2,
    unplaced: 1,
  });
  const small = {
    curveTolerance: 0.25,
    spacing: 2.5,
    rotations: 6,
    populationSize: 1,
    mutationRate: 1,
    useHoles: true,
  };
  const { fitness, placements } = await service.nestFull([square], square, small);
  // The tolerance 0.25 is sent as tenths, 2.5 rounded to 3, and the spacing 2.5 is rounded to 3 as
  // well. The sum needs more digits than a 32-bit float has, hence `fround`.
  expect(fitness).toBe(Math.fround(3 + (3 << 4) + (6 << 9) + (1 << 14) + (1 << 21) + (1 << 28)));
  expect(placements.map(({ rotation }) => rotation)).toEqual([60, 180]);
});

test('what cannot be nested is refused or left out', async () => {
  const outline = (corners: number) => Array.from({ length: corners }, (_, x) => ({ x, y: x % 2 }));
  // The bin counts too: 497 + 4 is one point over the limit, while 496 + 4 just meets it.
  await expect(service.nestFull([outline(497)], outline(4))).rejects.toThrow('Too many vertices for WASM (501 > 500');
  await expect(service.nestFull([outline(496)], outline(4))).resolves.toBeTruthy();
  await expect(service.nestFull([square], outline(2))).rejects.toThrow('Invalid bin polygon: 2 points');
  // Two parts are left, and the bin: eight floats each.
  const parts = [outline(2), [...square, { x: Number.NaN, y: 0 }], square, square];
  expect((await service.nestFullParallel(parts, square)).fitness).toBe(24);
  const triangle = square.slice(0, 3);
  // The settings word is what `nest` answers, so this expects the way taken when there are no
  // pairs to compute.
  expect((await service.nestFullParallel([triangle], triangle)).fitness).toBe(word);
});

test('known no-fit polygons are handed over ring by ring', async () => {
  const rings = [square, square.slice(0, 3)];
  // Only the first entry can be handed over: the second has no rings, and the third has a key that
  // cannot be read.
  const cache = new Map([
    [key(-1, 2), rings],
    [key(0, 1), []],
    ['no key', rings],
  ]);
  const [entry, ...others] = nfpCacheToArrayBuffers(cache);
  expect(others).toEqual([]);
  // The part -1 becomes 0xffff in the upper half of the word, above part 2. The rings have 4 + 3
  // points, thus 14 floats of 4 bytes.
  expect([...new Uint32Array(entry!, 0, 2)]).toEqual([0xffff0002, 4 * 14]);
  expect([...new Float32Array(entry!, 8)]).toEqual(rings.flat().flatMap(({ x, y }) => [x, y]));
  // Two leading words and 14 coordinates make 16 floats.
  expect((await service.placePaths([square], square, cache)).fitness).toBe(16);
});

test('chunks are answered in their order, and one that fails is told to its caller alone', async () => {
  const pool = new WasmNestingPool({ numWorkers: 3 });
  // More chunks than threads, so some have to wait in the queue.
  const chunks = Array.from({ length: 7 }, (_, index) => Float32Array.of(index, index * 2));
  const [answers, failure] = await Promise.allSettled([
    pool.calculateParallel(chunks),
    pool.calculateParallel([Float32Array.of(1), Float32Array.of(-1)]),
  ]);
  expect(answers).toEqual({ status: 'fulfilled', value: chunks });
  expect(String('reason' in failure && failure.reason)).toMatch(/^Error: Worker \d: a point is missing$/);
  // The expectation is attached before the pool stops, so that the rejection does not go
  // unhandled.
  const pending = expect(pool.calculateParallel(chunks)).rejects.toThrow();
  await pool.init();
  await pool.terminate();
  // The count of pending calls falls only when the call settles, so this comes before the
  // statistics.
  await pending;
  expect(pool.getStats()).toMatchObject({ totalWorkers: 0, queuedTasks: 0, pendingTasks: 0 });
});
