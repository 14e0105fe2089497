/*
 * Lays copies in rows with two methods of one PlacementAlgorithm and checks where they land, how
 * they are turned and what fitness they get. An adapter table gives both methods the same
 * signature, so that a single test can run either beside an earlier part. The other tests each
 * take one method and compare exact corners on sheets small enough to work out by hand.
 */
import { expect, test } from 'vitest';
import { cornersOf, getPolygonBounds, type Polygon } from '../../../shared/geometry/polygon.ts';
import { copiesOf, GAP, sampleBin, shapes, silentLogger } from '../../grid/sampleSheets.ts';
import { rectangle } from '../../groupflow/sampleJob.ts';
import { type OutlinedPlacement, type PlacementPath, placedOutlines } from '../records.ts';
import { checkSheet } from '../sheetCheck.ts';
import { PlacementAlgorithm } from './PlacementAlgorithm.ts';

const front = new PlacementAlgorithm({ spacing: GAP });
front.setLogger(silentLogger);

const methods = {
  'two phases': (paths: PlacementPath[], bin: Polygon, options: { padding?: number; externalExclusions?: Polygon[] }) =>
    front.placePathsTwoPhase_ORIGINAL(paths, bin, options),
  'three phases': (paths: PlacementPath[], bin: Polygon, { padding = GAP, ...options }) => {
    // The two-phase method gets no such box. This one starts at 0 and ends a padding beyond the
    // bin: a bin of 100 with padding 2 gives 102, as written out in the last test.
    const { maxX, maxY } = getPolygonBounds(bin);
    const sheet = { minX: 0, minY: 0, maxX: maxX + padding, maxY: maxY + padding };
    return front.placePathsThreePhase_ORIGINAL(paths, bin, sheet, { padding, ...options });
  },
};
/**
 * Rounded to thousandths, because toEqual would otherwise fail on the tiny errors of
 * floating-point arithmetic.
 */
const corners = (placements: readonly OutlinedPlacement[]) =>
  placedOutlines(placements)
    .map(getPolygonBounds)
    .map(({ minX, minY }) => [minX, minY].map((value) => Math.round(value * 1000) / 1000));

test.each(Object.entries(methods))('%s fill a sheet beside earlier parts, a gap apart', async (_name, place) => {
  const bin = cornersOf(getPolygonBounds(sampleBin().bin));
  const earlier = rectangle(60, 30, 40, 20);
  const result = (await place(copiesOf(shapes.triangle(45), 40), bin, { externalExclusions: [earlier] }))!;
  const outlines = placedOutlines(result.placements[0]!);
  // The earlier part is measured along with the copies, so the gap must hold towards it too, not
  // just between copies.
  const report = checkSheet([...outlines, earlier], bin);
  expect(report).toMatchObject({ overlap: 0, outside: 0 });
  expect(report.smallestGap).toBeGreaterThan(GAP - 0.001);
  expect(outlines.length).toBeGreaterThan(25);
});

test('in two phases, copies without a place cost but are not listed', async () => {
  const bin = rectangle(70, 30);
  const paths = copiesOf(rectangle(20, 10), 10, [0]);
  const result = (await front.placePathsTwoPhase_ORIGINAL(paths, bin, { padding: 2 }))!;
  // The second row follows the copies above it: 0 + 10 + 2 = 12 under the two at the top edge, but
  // 2 + 10 + 2 = 14 under the first.
  expect(corners(result.placements[0]!)).toEqual([
    [2, 2],
    [24, 0],
    [46, 0],
    [24, 12],
    [46, 12],
    [0, 14],
  ]);
  expect(result).toMatchObject({ unplaced: [], area: 2100 });
  // The row reaches from 0 to 46 + 20 = 66. Four of the ten copies have no place, and the 8 comes
  // to 2 for each, although unplaced stays empty.
  expect(result.fitness).toBeCloseTo(1 + 66 / 2100 + 8, 9);
});

test('in two phases, a copy is turned so that it does not reach below the sheet', async () => {
  // Below the earlier part, 12 of 30 units are left. Turned by 90 the copy needs 2 + 12, which is
  // too much; unturned it needs 2 + 6. The same object is passed twice, so only pathIndex tells
  // the two apart.
  const [copy] = copiesOf(rectangle(12, 6), 1, [90, 0]);
  const options = { padding: 2, externalExclusions: [rectangle(44, 18)] };
  const { placements } = (await front.placePathsTwoPhase_ORIGINAL([copy!, copy!], rectangle(44, 30), options))!;
  expect(placements[0]).toMatchObject([
    { rotation: 0, pathIndex: 0 },
    { rotation: 0, pathIndex: 1 },
  ]);
});

test('in three phases, a row skips earlier parts; a full one closes up before the next', async () => {
  const bin = rectangle(100, 100);
  const sheet = { minX: 0, minY: 0, maxX: 102, maxY: 102 };
  const place = (count: number, externalExclusions: Polygon[] = []) => {
    const paths = copiesOf(rectangle(10, 10), count, [0]);
    return front.placePathsThreePhase_ORIGINAL(paths, bin, sheet, { padding: 2, externalExclusions });
  };
  // It is the width that counts, 10 / 10,000, and not the right edge at 12.
  expect((await place(1))!.fitness).toBeCloseTo(1.001, 9);
  // The second copy would span 14 to 24 and meet the earlier part at 20 to 30, so it moves on to
  // 30 + 2 = 32.
  const { placements, unplaced } = (await place(3, [rectangle(10, 5, 20, 0)]))!;
  expect(corners(placements[0]!)).toEqual([
    [2, 2],
    [32, 2],
    [44, 2],
  ]);
  expect(unplaced).toEqual([]);
  expect(await place(0)).toEqual({ placements: [[]], fitness: Infinity, unplaced: [], area: 10_000 });
});
