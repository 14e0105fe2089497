/*
 * Measures how many copies are placed and how much of the sheet they cover, before and after
 * makeFuller works on it. For each order a job is built, the group placement and the scan across
 * groups run, and the result is counted; then makeFuller runs in threads and the same job is
 * counted again. The four figures under one name share a single measurement.
 */
import { randomFrom } from '../../lib/node-nofit/packing/random.ts';
import { polygonArea } from '../../shared/geometry/polygon.ts';
import { defaultNestOptions } from '../../shared/mediator/defaultOptions.ts';
import { groupPlacers } from '../groupflow/groupPlacers.ts';
import { type SamplePart, sampleJob, singleParts } from '../groupflow/sampleJob.ts';
import { GroupLoop } from '../nesting/groupLoop.ts';
import { jobNoFit } from '../nesting/jobNoFit.ts';
import { makeFuller } from './fullerSheet.ts';
import { packInThreads } from './packInThreads.ts';

/** Sheets of 600 × 400 mm that can't hold all copies: what the groups alone make of them, and the search after them. */
export const benchmarks = [
  ...figures('5 mixed jobs of 20 shapes', () => [1, 2, 3, 4, 5].map(mixedOrder)),
  ...figures('5 jobs of one shape', () => {
    // Each job is one group with one part of 300 copies; the factor of 1.6 makes its area 2.56
    // times as large.
    return singleParts(5).map((part) => [[{ ...part, outline: scaled(part, 1.6), quantity: 300 }]]);
  }),
  ...figures('200 different parts', () => [[differentParts(200)]]),
];

interface Filled {
  copies: number;
  /** In per cent, on average. */
  covered: number;
}

function figures(name: string, orders: () => SamplePart[][][]) {
  let measured: Promise<{ before: Filled; after: Filled }> | undefined;
  // Whichever figure runs first starts the measurement, and the other three await the same
  // promise, so its whole duration falls on the first.
  const result = () => (measured ??= fillAll(orders()));
  return (['before', 'after'] as const).flatMap((time) => [
    {
      name: `${name}: copies placed ${time} the search`,
      run: async () => figure((await result())[time].copies, 'copies'),
    },
    { name: `${name}: covered ${time} the search`, run: async () => figure((await result())[time].covered, '%') },
  ]);
}

const figure = (value: number, unit: string) => ({ value, unit });

async function fillAll(orders: SamplePart[][][]) {
  const before = { copies: 0, covered: 0 };
  const after = { copies: 0, covered: 0 };
  for (const groups of orders) {
    const job = sampleJob(groups, {}, jobNoFit(defaultNestOptions()));
    const placers = groupPlacers(job);
    const sheet = Math.abs(polygonArea(job.getDefaultBin()));
    // Reads the job as it stands at the call, so the first count has to come before makeFuller.
    const count = (sum: Filled) => {
      const parts = job.groupResults.flatMap(({ placement }) => placement.polygons);
      const area = parts.reduce((total, { polygon }) => total + Math.abs(polygonArea(polygon)), 0);
      sum.copies += parts.length;
      // Dividing by the number of orders gives an average: five sheets at 80% add 16 each. Copies
      // are summed over all orders instead.
      sum.covered += (100 * area) / sheet / orders.length;
    };
    await new GroupLoop(job, placers, { progress: () => undefined, placed: () => undefined }).run();
    await placers.finalCrossGroupGridScan();
    count(before);
    await makeFuller(job, packInThreads);
    count(after);
  }
  return { before, after };
}

/** Groups of copies and a few single parts, which together would cover four fifths of the sheet. */
function mixedOrder(seed: number): SamplePart[][] {
  const random = randomFrom(seed);
  const parts = singleParts(20).map((part) => ({ ...part, outline: scaled(part, 0.6 + random()), quantity: 1 }));
  const area = ({ outline }: SamplePart) => Math.abs(polygonArea(outline));
  // The goal is 15,368 in the outlines' square units, and one copy of each part is taken off
  // first.
  let left = 0.8 * 170 * 113 - parts.reduce((sum, part) => sum + area(part), 0);
  while (left > 0) {
    // Only the first 15 of the 20 parts can gain copies, so the last five stay single and the
    // final group is never empty.
    const part = parts[Math.floor(random() * 15)]!;
    part.quantity++;
    // The last copy may overshoot the goal by less than its own area.
    left -= area(part);
  }
  // A part with several copies forms a group of its own, while all single parts share the last
  // one.
  const groups = parts.filter(({ quantity }) => quantity > 1).map((part) => [part]);
  return [...groups, parts.filter(({ quantity }) => quantity === 1)];
}

/** No two are alike, and together they would cover almost nine tenths of the sheet. */
function differentParts(count: number): SamplePart[] {
  const random = randomFrom(count);
  const parts = singleParts(count).map((part) => ({ ...part, outline: scaled(part, 0.6 + random()) }));
  const area = parts.reduce((sum, { outline }) => sum + Math.abs(polygonArea(outline)), 0);
  // Area grows with the square of the factor, hence the root: parts that cover four times the goal
  // are scaled by 0.5. All get the same factor, so their relative sizes stay.
  return parts.map((part) => ({ ...part, outline: scaled(part, Math.sqrt((0.87 * 170 * 113) / area)) }));
}

function scaled({ outline }: SamplePart, factor: number) {
  return outline.map(({ x, y }) => ({ x: x * factor, y: y * factor }));
}
