/*
 * Checks which copies `filterItemsByArea` takes for a bin with a target of 1000 square units, and
 * which it leaves. `filter` builds a job with one group of parts one unit high, so that a part's
 * width is also its area, runs the filter and turns both lists into counts by uuid. The table
 * covers the choice itself; the later tests cover a part without a file, small orders and the gap,
 * which is zero elsewhere.
 */
import { expect, test } from 'vitest';
import type { NestOptions } from '../../shared/mediator/defaultOptions.ts';
import { filterItemsByArea } from './areaFilter.ts';
import { rectangle, sampleJob } from './sampleJob.ts';

/** Of 1250 square units, of which 1000 are to be filled. */
const bin = rectangle(50, 25);

/** Each part by its area and the number of its copies. */
async function filter(parts: [area: number, quantity: number][], missing = 0, options: Partial<NestOptions> = {}) {
  const group = parts.map(([area, quantity]) => ({ name: String(area), outline: rectangle(area, 1), quantity }));
  const job = sampleJob([group], { gap: 0, nfpGap: 0, ...options });
  const items = job.order.groupedItems['Group_0']!;
  // Joins the job's own list after the job was built, under a uuid that got no outline, yet its
  // copies count as requested.
  if (missing) items.push({ ...items[0]!, uuid: 'missing', quantity: missing });
  const result = await filterItemsByArea(job, items, bin);
  const counts = (list: typeof items) => Object.fromEntries(list.map(({ uuid, quantity }) => [uuid, quantity]));
  return { ...result, items, taken: counts(result.filteredItems), left: counts(result.excludedItems) };
}

// In the first case ceil(1000 / 600) takes two copies, 1200 in all. In the second, 400 remain
// after the 600: the 500 is passed over and four of 100 fill the rest.
test.each<{ name: string; parts: [number, number][]; order?: 'asc'; taken: object; left: object }>([
  {
    name: 'the last part taken may go beyond the target',
    parts: [
      [100, 18],
      [600, 3],
    ],
    taken: { 600: 2 },
    left: { 600: 1, 100: 18 },
  },
  {
    name: 'a part that is larger than the rest of the target leaves it to smaller ones',
    parts: [
      [600, 1],
      [500, 2],
      [100, 18],
    ],
    taken: { 600: 1, 100: 4 },
    left: { 500: 2, 100: 14 },
  },
  {
    name: 'a first part larger than the whole target is taken once',
    parts: [
      [2000, 2],
      [10, 20],
    ],
    taken: { 2000: 1 },
    left: { 2000: 1, 10: 20 },
  },
  {
    name: 'the smallest first',
    parts: [
      [600, 1],
      [30, 20],
      [500, 1],
    ],
    order: 'asc',
    taken: { 30: 20 },
    left: { 500: 1, 600: 1 },
  },
])('$name', async ({ parts, order, taken, left }) => {
  // Without an order this passes undefined, so the default of `filter` applies and the job keeps
  // its own sort order.
  const result = await filter(parts, 0, order && { areaFilterSortOrder: order });
  expect(result.taken).toEqual(taken);
  expect(result.left).toEqual(left);
  expect(result).toMatchObject({ binArea: 1250, targetArea: 1000 });
  // Splitting an item must neither lose nor double a copy.
  expect(result.totalFilteredParts + result.skippedParts).toBe(parts.reduce((sum, [, quantity]) => sum + quantity, 0));
});

test('a part without a file is never offered; twenty copies are not filtered at all', async () => {
  expect(await filter([[10, 20]], 1)).toMatchObject({ taken: { 10: 20 }, left: { missing: 1 } });
  const few = await filter([[600, 19]], 1);
  expect(few.filteredItems).toBe(few.items);
  expect(few).toMatchObject({ excludedItems: [], totalFilteredParts: 20, binArea: 0 });
});

test('the gap around a part counts', async () => {
  const { accumulatedArea } = await filter([[100, 30]], 0, { gap: 9, nfpGap: 3.5277 }); // One nesting unit.
  // A strip of 100 by 1 grows by its perimeter, 2 * 101, and by pi for the corners, to about 305.
  // Three copies stay below 1000, so a fourth is taken.
  expect(accumulatedArea / 4).toBeCloseTo(100 + 2 * 101 + Math.PI, 1);
});
