/*
 * Measures how well and how fast whole jobs are nested, as figures for a benchmark runner. `nest`
 * runs a job through `GroupLoop` with placers wrapped so that the coverage is noted after each
 * step, then runs the last scan. `figures` turns that one run into a time and several percentages.
 */
import { polygonArea } from '../../shared/geometry/polygon.ts';
import { shapes } from '../grid/sampleSheets.ts';
import { GroupLoop } from '../nesting/groupLoop.ts';
import type { GroupPlacers, PlacedPart } from '../nesting/records.ts';
import { groupPlacers } from './groupPlacers.ts';
import { nfp, type SamplePart, sampleJob, singleParts } from './sampleJob.ts';

/** On 600 × 400 mm: how much of the sheet the parts cover after each step, and how long the whole job takes. */
export const benchmarks = [
  ...figures('150 single parts', [singleParts(150)], ['no-fit placement', 'retry in free regions']),
  ...figures(
    '120 single parts after 9 large ones',
    [[{ name: 'large', outline: shapes.heart(95), quantity: 9 }], singleParts(120)],
    ['large parts', 'gap filling', 'no-fit placement', 'retry in free regions', 'last scan'],
  ),
];

/**
 * The run starts with the first figure asked for, and its promise is kept, so the others share it
 * instead of nesting again. Steps must be spelled as in `nest`, or their value is undefined.
 */
function figures(name: string, groups: SamplePart[][], steps: string[]) {
  let measured: ReturnType<typeof nest> | undefined;
  const result = () => (measured ??= nest(groups));
  return [
    { name: `${name}: time`, run: async () => ({ value: (await result()).milliseconds, unit: 'ms' }) },
    ...steps.map((step) => ({
      name: `${name}: covered after ${step}`,
      run: async () => ({ value: (await result()).covered.get(step)!, unit: '%' }),
    })),
  ];
}

async function nest(groups: SamplePart[][]) {
  const job = sampleJob(groups, {}, nfp);
  const placers = groupPlacers(job);
  const covered = new Map<string, number>();
  const sheet = Math.abs(polygonArea(job.getDefaultBin()));
  // Adds the given parts to those of the finished groups, so `parts` must hold only what
  // `groupResults` lacks, or it counts twice. A step noted again replaces its earlier value.
  const note = (step: string, parts: readonly PlacedPart[] = []) => {
    const all = [...job.groupResults.flatMap(({ placement }) => placement.polygons), ...parts];
    const area = all.reduce((sum, { polygon }) => sum + Math.abs(polygonArea(polygon)), 0);
    // Keeps one decimal of the percentage: a share of 0.8346 becomes 835 and then 83.5.
    covered.set(step, Math.round((area / sheet) * 1000) / 10);
  };
  const noting: GroupPlacers = {
    ...placers,
    // Noted before the call, while only finished groups are on the sheet.
    gapFillPlacement: async (items) => {
      note('large parts');
      const fill = await placers.gapFillPlacement(items);
      note('gap filling', fill?.gapPlacement.polygons);
      return fill;
    },
    optimizePlacement: async (...order) => {
      const placement = await placers.optimizePlacement(...order);
      note('no-fit placement', placement?.polygons);
      return placement;
    },
    // The placement is read after the scan, so parts the scan adds to it are included.
    gridScanRemainingSpace: async (placement, ...order) => {
      await placers.gridScanRemainingSpace(placement, ...order);
      note('retry in free regions', placement.polygons);
    },
  };
  const started = performance.now();
  await new GroupLoop(job, noting, { progress: () => undefined, placed: () => undefined }).run();
  await placers.finalCrossGroupGridScan();
  // Taken before the last note and the stop of the service, so neither counts; the notes between
  // the steps do.
  const milliseconds = Math.round(performance.now() - started);
  note('last scan');
  await nfp.stop();
  return { milliseconds, covered };
}
