/*
 * Checks the ways to cut a remnant, the outline helpers and the group bookkeeping with numbers
 * that can be worked out by hand. The bin is 100 by 50, so its area is 5000, and the gap is one
 * unit. `placement` leaves plenty of room, while `full` leaves less than the gap, which shows how
 * each cut answers when nothing remains: with the bin itself or with null.
 */
import { beforeEach, expect, test } from 'vitest';
import { getPolygonBounds, polygonArea } from '../../../shared/geometry/polygon.ts';
import { config } from '../../../shared/mediator/Config.ts';
import { PlacementBase } from '../../placement/PlacementBase.ts';
import { rectangle, sampleJob } from '../sampleJob.ts';
import {
  calculateGroupArea,
  calculatePlacementArea,
  getPlacementMaxY,
  removeGapFilledItemsFromGroups,
} from './groups.ts';
import { convexHull, douglasPeucker, expandPolygon, expandPolygonClipper } from './outlines.ts';
import {
  extractRemnant,
  extractRemnantFollowingShape,
  extractRemnantSimple,
  extractRemnantWithAreaLimit,
} from './remnantCuts.ts';

const { logger } = sampleJob([]);
const bin = rectangle(100, 50);
/** Stands at x 30 to 60, y 0 to 20. */
const placement = { polygons: [{ uuid: 'a', polygon: rectangle(30, 20), x: 30, y: 0, rotation: 0 }] };
/**
 * Ends at 49.9, so with the gap of 1 it reaches beyond the bin's lower edge at 50.
 */
const full = { polygons: [{ uuid: 'a', polygon: rectangle(100, 49.9), x: 0, y: 0, rotation: 0 }] };
const boxOf = (polygon: Parameters<typeof getPolygonBounds>[0]) => {
  const { minX, minY, maxX, maxY } = getPolygonBounds(polygon);
  return [minX, minY, maxX, maxY].map((value) => Math.round(value * 10) / 10);
};

// The cuts read the shared config at each call, so the gaps are set before every test.
beforeEach(() => {
  Object.assign(config.nestOptions, { gap: 3.52778, groupGap: 3.52778 }); // One nesting unit.
});

test('the older cuts leave what lies below the parts, around them, or beyond their corner', () => {
  // The part ends at 20 and the gap adds 1.
  expect(boxOf(extractRemnantSimple(bin, placement, logger))).toEqual([0, 21, 100, 50]);
  expect(extractRemnantSimple(bin, full, logger)).toBe(bin);

  const around = extractRemnantFollowingShape(bin, placement, false)!;
  // The part grows by 1 to the left, right and below; above, the bin's edge cuts the gap off. That
  // makes 32 by 21.
  expect(Math.abs(polygonArea(around))).toBeCloseTo(5000 - 32 * 21, 1);
  const closer = extractRemnantFollowingShape(bin, placement, true)!;
  // For the last group, points away from the bin's edges move up by 1, which shortens the notch
  // from 21 to 20.
  expect(Math.abs(polygonArea(closer))).toBeCloseTo(5000 - 32 * 20, 1);
  expect(extractRemnantFollowingShape(bin, full, false)).toBeNull();

  // The corner taken off runs from the bin's origin to 60 + 1 and 20 + 1.
  expect(Math.abs(polygonArea(extractRemnant(bin, placement, logger)!))).toBeCloseTo(5000 - 61 * 21, 1);
  expect(extractRemnant(bin, full, logger)).toBeNull();

  expect(extractRemnantWithAreaLimit(bin, full, 10, logger)).toBe(bin);
  // 9000 * 1.1 is more than the free area, so the whole piece comes back, and its box is that of
  // the bin.
  expect(boxOf(extractRemnantWithAreaLimit(bin, placement, 9000, logger))).toEqual([0, 0, 100, 50]);
  // 500 * 1.1 / 100 gives a depth of 5.5. The part divides that strip into pieces 29 and 39 wide,
  // and the wider one is kept.
  expect(boxOf(extractRemnantWithAreaLimit(bin, placement, 500, logger))).toEqual([61, 0, 100, 5.5]);
});

test('a divided rest has one region and further ones', () => {
  const wall = { polygons: [{ uuid: 'a', polygon: rectangle(30, 50), x: 30, y: 0, rotation: 0 }] };
  const remnant = extractRemnantFollowingShape(bin, wall, false)!;
  // The wall with its gap covers x 29 to 61, leaving 39 and 29 wide regions; the larger is the
  // remnant itself.
  expect([remnant, ...remnant.extraRegions!].map(boxOf)).toEqual([
    [61, 0, 100, 50],
    [0, 0, 29, 50],
  ]);
});

test('outlines grow, lose points, and have a hull', () => {
  const geometry = new PlacementBase();
  const square = rectangle(10, 10);
  expect(boxOf(expandPolygonClipper(square, 1, geometry, logger))).toEqual([-1, -1, 11, 11]);
  // Points move along the diagonal here, so a margin of the square root of 2 shifts each corner by
  // 1 on both axes.
  expect(boxOf(expandPolygon(square, Math.SQRT2))).toEqual([-1, -1, 11, 11]);
  expect([expandPolygon(square, 0), expandPolygonClipper(square, 0, geometry, logger)]).toEqual([square, square]);
  // The inner point and the one in the middle of an edge both go, and the hull starts at the
  // topmost, leftmost corner.
  expect(convexHull([{ x: 5, y: 5 }, ...square, { x: 5, y: 0 }])).toEqual(square);
  expect(convexHull([1, 0, 2].map((at) => ({ x: at, y: at })))).toEqual([0, 2].map((at) => ({ x: at, y: at })));
  expect(
    douglasPeucker(
      [0, 1, 2].map((x) => ({ x, y: 0 })),
      0,
    ),
  ).toHaveLength(2);
  expect(douglasPeucker(square, 0.5)).toEqual(square);
});

test('copies that fill gaps leave their groups, and an empty group leaves the job', async () => {
  const item = (uuid: string, quantity: number) => ({ uuid, quantity, folderPath: '', fileName: '' });
  const job = { groupKeys: ['A', 'B'], groupedItems: { A: [item('a', 2)], B: [item('a', 1), item('b', 2)] } };
  removeGapFilledItemsFromGroups(job, ['a', 'a', 'b', 'a', 'a'], logger);
  // Of four placed `a`, group A takes two and vanishes, B takes one and the last finds no copy. In
  // B, `a` stays at 0 because `b` still has one.
  expect(job).toEqual({ groupKeys: ['B'], groupedItems: { B: [item('a', 0), item('b', 1)] } });

  expect([getPlacementMaxY(placement, logger), calculatePlacementArea(placement)]).toEqual([20, 600]);
  const getPartArea = async (path: string) => {
    if (path.includes('b_')) throw new Error('no file');
    return { totalSvgUnits2: 7, totalMm2: 0, totalPt2: 0 };
  };
  // Three copies of 7 make 21; the part whose file fails adds nothing.
  expect(await calculateGroupArea({ getPartArea }, [item('a', 3), item('b', 1)], logger)).toBe(21);
});
