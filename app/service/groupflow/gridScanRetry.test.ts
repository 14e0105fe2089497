/*
 * Checks the two scans that go over the free room again: the one after a group's no-fit placement,
 * and the last one over all groups. Both change the placement they are given and the job's list of
 * unplaced parts, so the tests look at these and not at a return value.
 */
import { expect, test } from 'vitest';
import type { GroupPlacement, PolygonInstance } from '../nesting/records.ts';
import { finalCrossGroupGridScan } from './finalScan.ts';
import { gridScanRemainingSpace } from './gridScanRetry.ts';
import { rectangle, sampleJob } from './sampleJob.ts';

/**
 * Copies share a uuid and differ only in rotation, which shows afterwards which of them were
 * placed.
 */
const copies = (uuid: string, count: number): PolygonInstance[] =>
  Array.from({ length: count }, (_, copy) => ({ uuid, polygon: rectangle(10, 10), rotation: copy * 90 }));
/**
 * Too long for the bin in either direction, so it must end up among the unplaced parts.
 */
const long = { uuid: 'long', polygon: rectangle(200, 1), rotation: 0 };
/** Fills the bin's left half. */
const standing = (): GroupPlacement => ({
  polygons: [{ uuid: 'a', polygon: rectangle(50, 51), x: 0, y: 0, rotation: 0 }],
  placed: 1,
  total: 3,
});
/**
 * The free half is 50 by 51, room for five rows of five copies with 1 to spare.
 */
const bin = rectangle(100, 51);
/**
 * Without a gap a part needs just its own area, which the sums below rely on.
 */
const withoutGap = { gap: 0, nfpGap: 0 };

test('copies without a place and parts held back go where the bin is free', async () => {
  const job = sampleJob([], withoutGap);
  const placement = standing();
  await gridScanRemainingSpace(job, placement, copies('a', 3), [...copies('b', 4), long], bin);
  const placed = placement.polygons.slice(1);
  // The first copy counts as the one that stands there.
  expect(placed.map(({ uuid, rotation }) => `${uuid} ${rotation}`)).toEqual([
    'a 90',
    'a 180',
    'b 0',
    'b 90',
    'b 180',
    'b 270',
  ]);
  expect(placed.every(({ x }) => x >= 50)).toBe(true);
  // One part stood there and six joined it. The total is not touched by the scan, even though
  // parts held back came in.
  expect(placement).toMatchObject({ placed: 7, total: 3 });
  expect(job.unplacedParts.list.map(({ uuid }) => uuid)).toEqual(['long']);
});

// The free area is 2550. Twenty copies need 2000, a share of 0.78, and 21 need 2100, a share of
// 0.82. The limit, 0.8 unless the options set another, lies between them.
test.each([
  [20, 20],
  [21, 0],
])('of %i parts for room of 25, %i are placed: nothing is tried when most cannot fit', async (count, placed) => {
  const job = sampleJob([], withoutGap);
  const placement = standing();
  await gridScanRemainingSpace(job, placement, copies('a', 1), copies('b', count), bin);
  expect(placement.polygons).toHaveLength(1 + placed);
  expect(job.unplacedParts.list).toHaveLength(count - placed);
});

test('the last scan adds to the last group, whichever group a part is from', async () => {
  const job = sampleJob([], withoutGap);
  const result = (placement: GroupPlacement) => ({ groupIndex: 0, groupKey: '', resultSvg: '', placement });
  // The last scan returns at once when the job has no group results, so they are put in by hand.
  // The second is empty, so whatever it holds afterwards came from the scan.
  job.groupResults.push(result(standing()), result({ polygons: [], placed: 0 }));
  job.unplacedParts.list.push(...copies('a', 2), long);
  await finalCrossGroupGridScan(job);
  const [first, last] = job.groupResults.map(({ placement }) => placement);
  expect(first?.polygons).toHaveLength(1);
  expect(last).toMatchObject({ polygons: [{ uuid: 'a' }, { uuid: 'a' }], placed: 2 });
  expect(job.unplacedParts.list.map(({ uuid }) => uuid)).toEqual(['long']);
});
