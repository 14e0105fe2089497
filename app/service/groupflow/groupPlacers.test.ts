/*
 * Runs whole nests through the real group loop and placers, then measures the finished sheet.
 * Exact positions are not compared: what counts is that parts keep apart and inside, that enough
 * of them are placed, and that each one is accounted for.
 */
import { expect, test } from 'vitest';
import { sampleBin, shapes, units } from '../grid/sampleSheets.ts';
import { GroupLoop } from '../nesting/groupLoop.ts';
import { outlinesOf } from '../nesting/placedParts.ts';
import { checkSheet } from '../placement/sheetCheck.ts';
import { groupPlacers } from './groupPlacers.ts';
import { type SamplePart, sampleJob, singleParts } from './sampleJob.ts';

const { marks } = sampleBin();
const copies = (name: string, outline: SamplePart['outline'], quantity: number) => [{ name, outline, quantity }];

/** Places all groups, and says what stands on the sheet after each step that goes over it again. */
async function nest(groups: SamplePart[][]) {
  // The loop must finish first, since the last scan works on the group results and unplaced parts
  // that it leaves in the job. The count is taken in between because that scan adds to the same
  // placements.
  const job = sampleJob(groups);
  const placers = groupPlacers(job);
  await new GroupLoop(job, placers, { progress: () => undefined, placed: () => undefined }).run();
  const placed = () => job.groupResults.flatMap(({ placement }) => placement.polygons);
  const beforeLastScan = placed().length;
  await placers.finalCrossGroupGridScan();
  return { job, parts: placed(), beforeLastScan };
}

// The last number is the least count of parts placed before the last scan, large ones included:
// 135 of 150 in the first case.
test.each([
  ['single parts alone', [singleParts(150)], 135],
  ['single parts around large ones', [copies('large', shapes.heart(95), 9), singleParts(120)], 100],
  ['single parts in a small remnant', [copies('large', shapes.heart(95), 20), singleParts(60)], 65],
  [
    'two kinds of copies',
    [copies('L', shapes.letterL(80), 10), copies('O', shapes.circle(60), 12), singleParts(60)],
    75,
  ],
])('%s: no part overlaps, is too close, or gets lost', async (_name, groups, atLeast) => {
  const { job, parts, beforeLastScan } = await nest(groups);
  const report = checkSheet(outlinesOf(parts), job.getOutlineBin(), marks);
  expect(report).toMatchObject({ overlap: 0, outside: 0 });
  // The option is converted to nesting units first, and 1e-5 is allowed for rounding.
  expect(report.smallestGap).toBeGreaterThan(units(job.nestOptions.nfpGap) - 1e-5);
  // Counted without the last scan, which could otherwise make up for a weaker group step.
  expect(beforeLastScan).toBeGreaterThanOrEqual(atLeast);
  // Placed and unplaced parts together must give each name as often as it was ordered. Sorted
  // lists with repeats show a lost copy as well as one that is both placed and still waiting.
  const uuids = [...parts, ...job.unplacedParts.list].map(({ uuid }) => uuid).sort();
  expect(uuids).toEqual(
    groups
      .flat()
      .flatMap(({ name, quantity }) => Array(quantity).fill(name))
      .sort(),
  );
});
