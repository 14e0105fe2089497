/*
 * Runs the row, sampling and scan placers on real outlines and checks the sheets they produce. The
 * first two get a bin that already holds a block from an earlier group, the third a whole default
 * bin. `checkSheet` judges the outcome independently of the placers, so the tests ask for no
 * overlap, nothing outside and a kept gap instead of exact positions. The last test puts its
 * questions to the no-fit service directly.
 */
import { expect, test } from 'vitest';
import { config } from '../../../shared/mediator/Config.ts';
import { shapes, units } from '../../grid/sampleSheets.ts';
import { outlinesOf } from '../../nesting/placedParts.ts';
import { checkSheet } from '../../placement/sheetCheck.ts';
import { loadPolygons } from '../loadPolygons.ts';
import { nfp, rectangle, sampleJob, singleParts } from '../sampleJob.ts';
import { gridScanDirectPlacement, shouldUseGridScan } from './directGridScan.ts';
import { placePartsGridSampling } from './sampledRows.ts';
import { testNFP } from './testNFP.ts';
import { modifyUuidWithRow, placePartsTwoPhase } from './twoPhase.ts';

test.each([
  ['letters', shapes.letterT(40)],
  ['triangles', shapes.triangle(50)],
])('%s stand in rows that close up, and carry their place in their uuid', async (_name, outline) => {
  const job = sampleJob([[{ name: 'a-b-c-d', outline, quantity: 60 }]]);
  const earlier = rectangle(30, 30, 60, 2);
  // Has to be registered before placing. It is also handed to `checkSheet` below, so a part too
  // close to it would show in the report.
  job.placedPartsExclusions.push(earlier);
  const bin = rectangle(120, 80);
  const placement = await placePartsTwoPhase(job, job.order.groupedItems['Group_0']!, bin);
  const polygons = placement!.polygons;
  const report = checkSheet([...outlinesOf(polygons), earlier], bin);
  expect(report).toMatchObject({ overlap: 0, outside: 0 });
  // The small allowance absorbs rounding in the coordinates.
  expect(report.smallestGap).toBeGreaterThan(units(2) - 1e-4);
  expect(polygons.length).toBeGreaterThan(30);
  // Sixty copies are more than the bin holds, so fitness is the share that was placed.
  expect(placement).toMatchObject({ unplaced: 60 - polygons.length, fitness: polygons.length / 60 });
  // The first copy keeps its uuid; in the second the two middle pieces give way to row 0 and index
  // 1.
  expect(polygons.slice(0, 2).map(({ uuid }) => uuid)).toEqual(['a-b-c-d', 'a-0-1-d']);
  // The last copy must stand in a row after the first, or the rows were never stacked.
  expect(polygons.at(-1)!.uuid).toMatch(/^a-[1-9]+-\d+-d$/);
  // A uuid of two pieces has no middle to replace, so row and index are appended.
  expect(modifyUuidWithRow('a-b', 1, 5)).toBe('a-b-r1-5');
  expect(await placePartsTwoPhase(job, [], bin)).toBeNull();
});

test('copies laid by sampling keep clear of earlier groups, and those without a place are counted', async () => {
  const job = sampleJob([[{ name: 'T', outline: shapes.letterT(40), quantity: 60 }]]);
  const earlier = rectangle(30, 30, 60, 2);
  job.placedPartsExclusions.push(earlier);
  const bin = rectangle(120, 80);
  const placement = (await placePartsGridSampling(job, job.order.groupedItems['Group_0']!, bin))!;
  const { polygons } = placement;
  const report = checkSheet([...outlinesOf(polygons), earlier], bin);
  expect(report).toMatchObject({ overlap: 0, outside: 0 });
  expect(report.smallestGap).toBeGreaterThan(units(2) - 1e-4);
  expect(polygons.length).toBeGreaterThan(20);
  expect(placement).toMatchObject({ unplaced: 60 - polygons.length, fitness: polygons.length / 60 });
  // The shortage shows in `unplaced` alone; the job's own list is not touched.
  expect(job.unplacedParts.list).toEqual([]);
});

test('an intricate bin can be filled by scans alone', async () => {
  const job = sampleJob([singleParts(90)]);
  const instances = await loadPolygons(job, job.order.groupedItems['Group_0']!);
  const bin = job.getDefaultBin();
  // The limit is exclusive: eight points are still a simple bin.
  expect([shouldUseGridScan(bin), shouldUseGridScan(bin.slice(0, 8))]).toEqual([true, false]);
  const placement = await gridScanDirectPlacement(job, instances, bin);
  expect(placement).toMatchObject({ total: 90, placed: placement!.polygons.length });
  expect(placement!.placed).toBeGreaterThan(80);
  const report = checkSheet(outlinesOf(placement!.polygons), bin);
  expect(report).toMatchObject({ overlap: 0, outside: 0 });
  expect(report.smallestGap).toBeGreaterThan(units(config.nestOptions.nfpGap) - 1e-4);
  // With no room in a strip 3 high, the answer is null and not an empty placement.
  expect(await gridScanDirectPlacement(job, instances, rectangle(100, 3))).toBeNull();
});

test('the no-fit service answers its two questions', async () => {
  const answers = await testNFP(nfp, sampleJob([]).logger);
  expect([answers.ifp.length, answers.nfp.length]).toEqual([1, 1]);
});
