/*
 * Runs real outlines through loading and placement, then measures the sheet that comes out.
 * Earlier groups are given as exclusions, which the placement must keep clear of by the gap.
 */
import { expect, test } from 'vitest';
import type { Polygon } from '../../shared/geometry/polygon.ts';
import { shapes, units } from '../grid/sampleSheets.ts';
import { outlinesOf } from '../nesting/placedParts.ts';
import { checkSheet } from '../placement/sheetCheck.ts';
import { loadPolygons } from './loadPolygons.ts';
import { optimizePlacement } from './nfpPlacement.ts';
import { rectangle, sampleJob } from './sampleJob.ts';

async function nest(count: number, bin: Polygon, earlier: Polygon[] = []) {
  const job = sampleJob([[{ name: 'part', outline: shapes.letterL(40), quantity: count }]]);
  // Filled before the placement runs, since the exclusions are read from the job there.
  job.placedPartsExclusions.push(...earlier);
  const instances = await loadPolygons(job, job.order.groupedItems['Group_0']!);
  return optimizePlacement(job, instances, bin);
}

test('copies that stand in the way of earlier groups move aside, with the gap, or stay out', async () => {
  const bin = rectangle(60, 60);
  const earlier = [rectangle(8, 60, 5), rectangle(15, 60, 45)];
  const placement = await nest(16, bin, earlier);
  const report = checkSheet([...outlinesOf(placement!.polygons), ...earlier], bin);
  expect(report).toMatchObject({ overlap: 0, outside: 0 });
  // The small allowance is for rounding in the coordinates.
  expect(report.smallestGap).toBeGreaterThan(units(2) - 1e-4);
  expect(placement).toMatchObject({ total: 16, placed: placement!.polygons.length });
  // Below 16 some copies must have been left out; above 4 the strips have not emptied the sheet.
  expect(placement!.placed).toBeLessThan(16);
  expect(placement!.placed).toBeGreaterThan(4);
  for (const { index, rotation, uuid } of placement!.polygons) {
    // All copies come from one item, so the index alone gives the turn: copy 6 has 6 % 4 = 2, thus
    // 180. A moved copy must keep both.
    expect({ uuid, rotation }).toEqual({ uuid: 'part', rotation: (index! % 4) * 90 });
  }
});

test('no answer where nothing fits', async () => {
  expect(await nest(2, rectangle(5, 5))).toBeNull();
});
