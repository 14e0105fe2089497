import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import * as realEngines from '../../lib/node-nofit/index.ts';
import type { NoFit } from '../../shared/geometry/nofit.ts';
import { getPolygonBounds, type Polygon, polygonArea, withChildren } from '../../shared/geometry/polygon.ts';
import { difference } from './compareAnswers.ts';
import { computePairs, type NoFitEngines } from './computePairs.ts';
import { innerFitFallback, noFitFallback } from './fallback.ts';

const rectangle = (w: number, h: number, x = 0, y = 0): Polygon => [
  { x, y },
  { x: x + w, y },
  { x: x + w, y: y + h },
  { x, y: y + h },
];
const pair = { A: rectangle(10, 10), B: rectangle(4, 4) };
const withHole = withChildren(rectangle(4, 4), [rectangle(1, 1, 1, 1)]);
const answer = (size: number): NoFit => [rectangle(size, size)];
const fails = () => {
  throw new Error('no such luck');
};

beforeEach(() => {
  vi.spyOn(console, 'log').mockImplementation(() => undefined);
  vi.spyOn(console, 'error').mockImplementation(() => undefined);
});
afterEach(() => vi.restoreAllMocks());

/**
 * Each engine answers with a square of its own size, so the width of a result tells who made it: 1
 * for boost, 2 for c2 and 3 for the inner fit.
 */
const engines: NoFitEngines = {
  calculateNFP: () => answer(1),
  calculateIFP: () => answer(3),
  calculateNFPC2: () => answer(2),
};

// An empty c2 answer is replaced by that of boost and counted as an empty fallback, not as a boost
// pair. A part with a hole goes to boost from the start. When c2 throws in compare mode, the width
// of 14 comes from the fallback: 10 for A plus 4 for B.
test.each([
  ['c2', {}, pair, 2, { c2Pairs: 1, boostPairs: 0, c2EmptyFallbacks: 0 }],
  ['c2', { calculateNFPC2: undefined }, pair, 1, { c2Pairs: 0, boostPairs: 1 }],
  ['c2', { calculateNFPC2: () => [] }, pair, 1, { c2Pairs: 1, boostPairs: 0, c2EmptyFallbacks: 1 }],
  ['c2', {}, { A: pair.A, B: withHole }, 1, { c2Pairs: 0, boostPairs: 1 }],
  ['boost', {}, pair, 1, { c2Pairs: 0, boostPairs: 1 }],
  ['boost', { calculateNFP: () => null }, pair, null, { boostPairs: 1 }],
  ['compare', {}, pair, 1, { comparePairs: 1, mismatches: 1, boostPairs: 0 }],
  ['compare', { calculateNFPC2: fails }, pair, 14, { comparePairs: 0 }],
  ['c2', {}, { ...pair, inside: true }, 3, { c2Pairs: 0, boostPairs: 0 }],
])('engine %s with %o', async (engine, replaced, job, size, stats) => {
  const { results, engineStats } = await computePairs([job], engine, { ...engines, ...replaced }, false);
  expect(results[0] && getPolygonBounds(results[0][0] as Polygon).width).toBe(size);
  expect(engineStats).toMatchObject(stats);
});

test('a pair that cannot be computed is null and leaves the others alone; samples end at twelve', async () => {
  // Two points are no polygon, so this pair must come out as null.
  const two = { A: rectangle(5, 5).slice(0, 2), B: pair.B };
  const jobs = [two, ...Array.from({ length: 13 }, () => pair)];
  const { results, engineStats } = await computePairs(jobs, 'compare', engines);
  expect(results.map((result) => result?.length)).toEqual([undefined, ...Array(13).fill(1)]);
  // All 13 mismatches are counted, though only 12 are kept as samples.
  expect([engineStats.mismatches, engineStats.mismatchSamples.length]).toEqual([13, 12]);
});

test('holes of an inner fit survive the file, in a record', async () => {
  const bin = { points: rectangle(100, 50), children: [rectangle(5, 5, 40, 20)] };
  const { results } = await computePairs([{ A: bin, B: rectangle(10, 10), inside: true }], 'c2', realEngines);
  // JSON drops a `children` property set on an array, so a ring with holes has to be a record to
  // get through.
  const [ring] = JSON.parse(JSON.stringify(results[0]));
  expect(getPolygonBounds(ring.points)).toMatchObject({ minX: 0, minY: 0, maxX: 90, maxY: 40 });
  // The hole spans 40 to 45 by 20 to 25. A part of 10 by 10, placed by its lower left corner,
  // touches it from 30 to 45 and from 10 to 25.
  expect(getPolygonBounds(ring.children[0])).toMatchObject({ minX: 30, minY: 10, maxX: 45, maxY: 25 });
});

test('the fallback gives positions of the part, none of them on top of a larger part', () => {
  const square = rectangle(10, 10);
  expect(noFitFallback(square, square)!.map(getPolygonBounds)).toMatchObject([
    { minX: -10, maxX: 10, minY: -10, maxY: 10 },
  ]);
  const small = rectangle(2, 2, 100, 100);
  const rings = noFitFallback(square, small)!;
  // The part's own place at 100, 100 does not matter: positions are those of its first point, from
  // -2 to 10.
  expect(getPolygonBounds(rings.flat())).toMatchObject({ minX: -2, maxX: 10 });
  // All rings must wind the same way.
  expect(new Set(rings.map((ring) => Math.sign(polygonArea(ring)))).size).toBe(1);

  const bin = rectangle(100, 50);
  // The room left for the part's corner is 100 - 10 = 90 wide and 50 - 20 = 30 high.
  expect(innerFitFallback(bin, rectangle(10, 20))!.map(getPolygonBounds)).toMatchObject([
    { minX: 0, maxX: 90, minY: 0, maxY: 30 },
  ]);
  // The fallback gives no answer for a bin with holes, nor for a part higher than the bin.
  expect(innerFitFallback(withChildren(bin, [square]), rectangle(10, 20))).toBeNull();
  expect(innerFitFallback(bin, rectangle(10, 60))).toBeNull();
});

// The cases sit on both sides of the limits: a height of 10.04 changes the area by 0.4% and
// passes, 10.06 by 0.6% and fails. A shift of 0.06 leaves the area alone and shows only in the
// box, while a hole of 6 by 1 shows only in the area.
test.each([
  [null, [], null],
  [null, answer(1), 'boost empty, c2 non-empty'],
  [[rectangle(100, 10)], [rectangle(100, 10.04)], null],
  [[rectangle(100, 10)], [rectangle(100, 10.06)], 'area diff 0.60% (boost=1000.0, c2=1006.0)'],
  [[rectangle(100, 10)], [rectangle(100, 10, 0.06)], 'bbox diff 0.060'],
  [
    [rectangle(100, 10)],
    [withChildren(rectangle(100, 10), [rectangle(6, 1, 9, 9)])],
    'area diff 0.60% (boost=1000.0, c2=994.0)',
  ],
])('engines disagree: case %#', (boost, c2, reason) => {
  expect(difference(boost, c2)).toBe(reason);
});
