/*
 * Runs the row placers on sample jobs and checks two sides of their contract: what they answer,
 * and what they register with the job as unplaced. The sheet and remnant placers register
 * leftovers only after a success, while the small bin placer hands them back to its caller. Gaps
 * are measured on the placed outlines.
 */
import { expect, test } from 'vitest';
import { getPolygonBounds, type Polygon } from '../../shared/geometry/polygon.ts';
import { shapes } from '../grid/sampleSheets.ts';
import { outlinesOf } from '../nesting/placedParts.ts';
import { groupPlacers } from './groupPlacers.ts';
import { rectangle, sampleJob } from './sampleJob.ts';

function place(outline: Polygon, quantity: number) {
  const job = sampleJob([[{ name: 'part', outline, quantity }]]);
  return { job, items: job.order.groupedItems['Group_0']!, placers: groupPlacers(job) };
}

test.each(['placePartsThreePhase', 'placePartsInRemnant'] as const)(
  '%s hands on what it placed, and registers the rest only when it placed something',
  async (placer) => {
    const some = place(shapes.circle(150), 9);
    const placement = await some.placers[placer](some.items, some.job.getOutlineBin(), {});
    const placed = placement!.polygons.length;
    // Some but not all of the circles must fit, or the leftovers would not be tested.
    expect(placed).toBeGreaterThan(3);
    expect(placed).toBeLessThan(9);
    expect(placement).toMatchObject({ unplaced: 9 - placed, fitness: placed / 9, placements: [placement!.polygons] });
    // Ids count the placed parts from 0, so the last is one below their number.
    expect(placement!.polygons.map(({ id, uuid }) => `${uuid} ${id}`).at(-1)).toBe(`part ${placed - 1}`);
    expect(some.job.unplacedParts.list).toHaveLength(9 - placed);

    const none = place(shapes.circle(390), 2);
    const bin = rectangle(50, 50);
    // Null for parts that are too big as well as for an empty list, and neither may add to the
    // unplaced parts.
    expect(await none.placers[placer](none.items, bin, {})).toBeNull();
    expect(await none.placers[placer]([], bin, {})).toBeNull();
    expect(none.job.unplacedParts.list).toEqual([]);
  },
);

test('a gap of 0 is one, and no gap is the gap of the job', async () => {
  // The distance between the two copies along whichever axis they were laid; less the width of 10,
  // that is the gap.
  const step = async (padding?: number) => {
    const { job, items, placers } = place(rectangle(10, 10), 2);
    const placement = await placers.placePartsThreePhase(
      items,
      job.getOutlineBin(),
      padding === undefined ? {} : { padding },
    );
    const [one, other] = outlinesOf(placement!.polygons).map(getPolygonBounds);
    return Math.max(other!.minX - one!.minX, other!.minY - one!.minY);
  };
  expect(await step(0)).toBeCloseTo(10, 3);
  // Without a padding the job's own spacing applies, here about 0.567 units.
  expect(await step()).toBeCloseTo(10.567, 2);
});

test('in a small remnant a part without a place stops no other, and is answered to the caller', async () => {
  const job = sampleJob([
    [
      { name: 'small', outline: rectangle(9, 9), quantity: 2 },
      { name: 'large', outline: rectangle(11, 11), quantity: 1 },
      { name: 'last', outline: rectangle(5, 9), quantity: 1 },
    ],
  ]);
  const { placePartsInSmallBin } = groupPlacers(job);
  const items = job.order.groupedItems['Group_0']!;
  // The parts of earlier groups keep their gap from the remnant already.
  job.placedPartsExclusions.push(rectangle(30, 30));
  // The exclusion covers this whole remnant, so nothing would fit if it were heeded. Within 25 ×
  // 10 the widths 9 + 9 + 5 = 23 fit in one row, while the part of 11 is too high.
  const placement = await placePartsInSmallBin(items, rectangle(25, 10), { padding: 0 });
  expect(placement).toMatchObject({ placed: 3, total: 4, unplaced: 1, fitness: 0.75 });
  // Ids are those of the copies here, so the part left out leaves a hole at 2.
  expect(placement!.polygons.map(({ id, uuid }) => `${uuid} ${id}`)).toEqual(['small 0', 'small 1', 'last 3']);
  expect(placement!.unplacedParts).toMatchObject([{ id: 2, source: 'large' }]);
  // Leftovers are only in the answer; the job's list stays untouched.
  expect(job.unplacedParts.list).toEqual([]);
  expect(await placePartsInSmallBin(items, rectangle(4, 4), {})).toBeNull();
});
