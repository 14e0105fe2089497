/*
 * Runs sheet sampling and rotation scoring through real threads and checks where copies come to
 * lie. The first test rebuilds outlines from the placements and measures them; the second asks a
 * pool of its own for exact scores. Both pools have to be stopped, since the final hook expects no
 * running thread.
 */
import { afterAll, expect, test } from 'vitest';
import { getPolygonBounds, type Polygon, translatePolygon } from '../../../../shared/geometry/polygon.ts';
import { copiesOf, GAP, sampleBin, shapes, silentLogger } from '../../../grid/sampleSheets.ts';
import { rectangle } from '../../../groupflow/sampleJob.ts';
import { checkSheet } from '../../sheetCheck.ts';
import { PlacementAlgorithm } from '../PlacementAlgorithm.ts';
import { runningThreads } from '../threads/runningThreads.ts';
import { RotationWorkerPool } from './RotationWorkerPool.ts';

const front = new PlacementAlgorithm({ spacing: GAP });
front.setLogger(silentLogger);
afterAll(async () => {
  await front.terminateWorkerPool();
  expect(runningThreads.size).toBe(0);
});

/** As the threads turn it by half: about the middle of its corners. */
function upsideDown(polygon: Polygon): Polygon {
  const sum = polygon.reduce((total, { x, y }) => ({ x: total.x + x, y: total.y + y }), { x: 0, y: 0 });
  // Each corner goes to twice the mean minus itself: in a 10 by 20 box at the origin, (0, 0)
  // becomes (10, 20).
  return polygon.map(({ x, y }) => ({ x: (2 * sum.x) / polygon.length - x, y: (2 * sum.y) / polygon.length - y }));
}

test('threads fill a sheet beside earlier parts, a gap apart', async () => {
  const { bin } = sampleBin();
  const shape = shapes.letterT(45);
  const earlier = rectangle(60, 20, 30, 0);
  const { placements, unplaced } = await front.placePathsGridSamplingParallel(copiesOf(shape, 40), bin, {
    externalExclusions: [earlier],
  });
  const outlines = placements[0]!.map(({ x, y, rotation }) =>
    translatePolygon(rotation === 180 ? upsideDown(shape) : shape, x, y),
  );
  const { smallestGap, overlap } = checkSheet(outlines, bin);
  // The earlier part joins only this overlap check; the smallest gap comes from the sheet without
  // it.
  expect([overlap, checkSheet([...outlines, earlier], bin).overlap]).toEqual([0, 0]);
  expect(smallestGap).toBeGreaterThan(GAP - 0.001);
  expect(outlines.length + unplaced.length).toBe(40);
  expect(outlines.length).toBeGreaterThan(10);
});

test('the first free candidate of each rotation competes, and of equal ones the first rotation wins', async () => {
  const pool = new RotationWorkerPool({ maxWorkers: 1 });
  await pool.initialize({});
  const scene = {
    path: { id: 7, polygon: rectangle(10, 20) },
    binBounds: getPolygonBounds(rectangle(100, 100)),
    exclusionZones: [rectangle(10, 10)],
    padding: 2,
    isRemnantBin: false,
  };
  const candidates = [
    { x: 11.9, y: 0, priority: 0 as const },
    { x: 30, y: 12, priority: 1 as const },
    { x: 12, y: 0, priority: 0 as const },
  ];
  const best = await pool.evaluateRotationsParallel({ ...scene, candidates }, [90, 0]);
  // At x = 11.9 the exclusion is nearer than the padding of 2, so (30, 12) is the first free
  // candidate, and (12, 0) comes too late despite its priority. The score is 1 × 10,000,000 + 12 ×
  // 10,000 + 30. Turned about (5, 10), the part starts at (-5, 5), hence 35 and 7.
  expect(best).toMatchObject({
    rotation: 90,
    bestScore: 10_120_030,
    bestPlacement: { id: 7, rotation: 90, x: expect.closeTo(35), y: expect.closeTo(7), actualMaxX: expect.closeTo(50) },
  });
  const onRemnant = await pool.evaluateRotationsParallel({ ...scene, candidates, isRemnantBin: true }, [0]);
  // On a remnant x weighs more than y: 30 × 10,000 + 12.
  expect(onRemnant).toMatchObject({ bestScore: 10_300_012, bestPlacement: { x: 30, y: 12 } });
  expect(await pool.evaluateRotationsParallel({ ...scene, candidates: [] }, [0])).toBeNull();
  await pool.terminate();
});
