/*
 * Lets makeFuller work on jobs that were really nested, and judges the sheet by measured overlap,
 * gap and copy counts instead of fixed coordinates. placedJob lays the groups out with GroupLoop
 * first, because makeFuller starts from the records that this leaves in the job. One test then
 * packs with a real search that is cut short by a counter, the other with a mock that shows when a
 * search is started and when its answer is dropped.
 */
import { expect, it, vi } from 'vitest';
import { type PackingRequest, SharedSheet, SheetSearch } from '../../lib/node-nofit/index.ts';
import { sampleBin, shapes, units } from '../grid/sampleSheets.ts';
import { groupPlacers } from '../groupflow/groupPlacers.ts';
import { type SamplePart, sampleJob } from '../groupflow/sampleJob.ts';
import { GroupLoop } from '../nesting/groupLoop.ts';
import { outlinesOf } from '../nesting/placedParts.ts';
import { checkSheet } from '../placement/sheetCheck.ts';
import { makeFuller } from './fullerSheet.ts';

const { marks } = sampleBin();
const part = (name: string, outline: SamplePart['outline'], quantity = 1) => ({ name, outline, quantity });

async function placedJob(groups: SamplePart[][]) {
  const job = sampleJob(groups);
  await new GroupLoop(job, groupPlacers(job), { progress: () => {}, placed: () => {} }).run();
  const placed = () => job.groupResults.flatMap(({ placement }) => placement.polygons);
  return { job, placed };
}

/** In this thread, and the same in every run. */
async function pack(request: PackingRequest) {
  // Room for 200 copies is ample: the job packed with it orders 40 + 14 + 3 = 57.
  const best = new SharedSheet(200);
  let looks = 2000;
  // The stop function counts its calls instead of milliseconds, so a slow machine gets as far as a
  // fast one.
  new SheetSearch(request, best, 0, () => best.hasEnded || looks-- <= 0).run();
  return best.read();
}

it('packs all groups together when copies are left over, and keeps the records of each', async () => {
  const { job, placed } = await placedJob([
    [part('large', shapes.circle(60), 40)],
    [part('tall', shapes.letterL(80), 14)],
    [part('one heart', shapes.heart(50)), part('another heart', shapes.heart(50)), part('T', shapes.letterT(60))],
  ]);
  const before = placed();
  await makeFuller(job, pack);
  expect(placed().length).toBeGreaterThan(before.length + 3);
  const report = checkSheet(outlinesOf(placed()), job.getOutlineBin(), marks);
  expect(report).toMatchObject({ overlap: 0, outside: 0 });
  // The tolerance absorbs rounding errors in the measured distance.
  expect(report.smallestGap).toBeGreaterThan(units(job.nestOptions.gap) - 1e-6);
  for (const { groupIndex, groupKey, placement, resultSvg } of job.groupResults) {
    const names = job.order.groupedItems[groupKey]!.map(({ uuid }) => uuid);
    expect(groupKey).toBe(job.order.groupKeys[groupIndex]);
    expect(names).toEqual(expect.arrayContaining([...new Set(placement.polygons.map(({ uuid }) => uuid))]));
    expect(resultSvg.match(/data-uuid/g)).toHaveLength(placement.placed!);
  }
  for (const { uuid, quantity } of Object.values(job.order.groupedItems).flat()) {
    // Both hearts have the same outline and may swap places, so copies are counted by uuid: none
    // beyond its order, and none fewer than before.
    const copies = (parts: readonly { uuid: string }[]) => parts.filter((part) => part.uuid === uuid).length;
    expect(copies(placed())).toBeLessThanOrEqual(quantity);
    expect(copies(placed())).toBeGreaterThanOrEqual(copies(before));
  }
});

it('leaves a sheet alone that holds every copy, that gets no fuller, or where the search fails', async () => {
  const complete = await placedJob([[part('circle', shapes.circle(90), 5)]]);
  // One copy fewer means less area, so this answer must lose against the sheet that is there.
  const search = vi.fn(async ({ placed }: PackingRequest) => placed.slice(1));
  await makeFuller(complete.job, search);
  expect(search).not.toHaveBeenCalled();
  const { job } = await placedJob([[part('circle', shapes.circle(90), 40)]]);
  const results = structuredClone(job.groupResults);
  await makeFuller(job, search);
  expect(search).toHaveBeenCalledOnce();
  await makeFuller(job, () => Promise.reject(new Error('No thread can be started')));
  job.svg.readSvgFile = () => Promise.reject(new Error('The part has been deleted meanwhile'));
  await makeFuller(job, search);
  // One comparison covers all three attempts, since none of them may change the records.
  expect(job.groupResults).toEqual(results);
});
