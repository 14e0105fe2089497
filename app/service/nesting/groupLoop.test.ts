import { existsSync, readdirSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { beforeEach, describe, expect, it } from 'vitest';
import { runtime } from '../../node/runtime.ts';
import { type BinPolygon, getPolygonBounds, type Polygon } from '../../shared/geometry/polygon.ts';
import { defaultNestOptions } from '../../shared/mediator/defaultOptions.ts';
import type { NestItem } from '../../shared/nest/groupedItems.ts';
import { GroupLoop } from './groupLoop.ts';
import { nestConfigOf } from './jobSettings.ts';
import { NestingJob } from './NestingJob.ts';
import type { GroupPlacement, GroupPlacers, PlacedPart, PolygonInstance } from './records.ts';
import { remainingItemsAfterGapFill } from './UnplacedParts.ts';

const folder = join(runtime().userDataDir, 'run');
const silent = { log() {}, warn() {}, error() {}, debug() {}, fileOnly() {} };
const square: Polygon = [
  { x: 0, y: 0 },
  { x: 10, y: 0 },
  { x: 10, y: 10 },
  { x: 0, y: 10 },
];
const item = (uuid: string, quantity: number): NestItem => ({ uuid, quantity, folderPath: '', fileName: '' });

/** How many copies each placer places, by its name; null: it finds no place at all. */
let places: Partial<Record<keyof GroupPlacers, number | null>>;
let steps: string[];
let bins: BinPolygon[];
beforeEach(() => {
  places = {};
  steps = [];
  bins = [];
  rmSync(folder, { recursive: true, force: true });
});

/** Runs a job whose placers put squares side by side along the top of the sheet. */
async function run(groups: NestItem[][], options: Partial<ReturnType<typeof defaultNestOptions>> = {}) {
  const nestOptions = { ...defaultNestOptions(), ...options };
  const groupKeys = groups.map((_, index) => `G${index + 1}`);
  const order = {
    jobId: 'nest_1',
    groupedItems: Object.fromEntries(groupKeys.map((key, index) => [key, groups[index]!])),
    groupKeys,
    productType: 'keyring',
    config: nestConfigOf(nestOptions),
    nestOptions,
    output: { folder, uuid: 'first' },
  };
  const unused = {} as never;
  const job = new NestingJob(order, unused, unused, silent);

  const copiesOf = (items: readonly NestItem[]): PolygonInstance[] =>
    items.flatMap(({ uuid, quantity }) =>
      Array.from({ length: quantity }, () => ({ uuid, polygon: square, rotation: 0 })),
    );
  let placedSoFar = 0;
  const place = (name: keyof GroupPlacers, copies: readonly PolygonInstance[], bin?: BinPolygon) => {
    steps.push(`${name} ${copies.length}`);
    if (bin) bins.push(bin);
    const count = places[name] === undefined ? copies.length : places[name];
    if (count === null) return null;
    const polygons = copies.slice(0, count).map((copy): PlacedPart => ({ ...copy, x: 1.5 + 11 * placedSoFar++, y: 3 }));
    return { polygons, placed: polygons.length, total: copies.length } satisfies GroupPlacement;
  };
  const placers: GroupPlacers = {
    findTooLarge: async () => [],
    loadPolygons: async (items) => copiesOf(items),
    addPlacedPartsToExclusions: ({ polygons }) => {
      job.placedPartsExclusions.push(
        ...polygons.map(({ polygon, x, y }) => polygon.map((p) => ({ x: p.x + x, y: p.y + y }))),
      );
    },
    placePartsThreePhase: async (items, bin) => place('placePartsThreePhase', copiesOf(items), bin),
    placePartsInRemnant: async (items, bin) => place('placePartsInRemnant', copiesOf(items), bin),
    placePartsInSmallBin: async (items, bin) => {
      const copies = copiesOf(items);
      const placement = place('placePartsInSmallBin', copies, bin);
      const unplaced = copies
        .slice(placement?.polygons.length)
        .map(({ uuid }, id) => ({ id, polygon: square, source: uuid }));
      return placement && { ...placement, unplacedParts: unplaced };
    },
    gapFillPlacement: async (items) => {
      const gapPlacement = place('gapFillPlacement', copiesOf(items));
      return gapPlacement && { gapPlacement, remainingItems: remainingItemsAfterGapFill(items, gapPlacement.polygons) };
    },
    filterItemsByArea: async (items) => ({ filteredItems: [...items], excludedItems: [] }) as never,
    calculateAllNFPs: async () => new Map(),
    optimizePlacement: async (copies, bin) => place('optimizePlacement', copies, bin),
    gridScanRemainingSpace: async (_placement, copies) => void steps.push(`gridScanRemainingSpace ${copies.length}`),
    finalCrossGroupGridScan: async () => {},
  };
  await new GroupLoop(job, placers, { progress: () => {}, placed: () => {} }).run();
  return {
    job,
    results: job.groupResults.map(({ groupKey, placement }) => `${groupKey} ${placement.polygons.length}`),
    unplaced: job.unplacedParts.list.map(({ uuid }) => uuid).join(' '),
  };
}

const A = [item('a', 3)];
const B = [item('b', 2)];
const singles = [item('c', 1), item('d', 1)];

describe('the placer of each group', () => {
  it('lays the first copies in rows, later ones into the remnant, and single parts into the gaps first', async () => {
    places = { gapFillPlacement: 1 };
    const { results, unplaced } = await run([A, B, singles]);
    expect(steps).toEqual([
      'placePartsThreePhase 3',
      'placePartsInRemnant 2',
      'gapFillPlacement 2',
      'optimizePlacement 1',
    ]);
    expect([results, unplaced]).toEqual([['G1 3', 'G2 2', 'G3_gapfill 1', 'G3 1'], '']);
    expect(readdirSync(folder)).toEqual(['first_group_1.svg', 'first_group_2.svg', 'first_group_3.svg']);
  });

  it('goes on after a gap fill that placed everything', async () => {
    const { results } = await run([A, singles]);
    expect(results).toEqual(['G1 3', 'G2_gapfill 2']);
    expect(existsSync(join(folder, 'first_group_2.svg'))).toBe(false);
  });

  it('scans a remnant of less than two fifths of the sheet position by position', async () => {
    const narrow = { nestWidth: 125, nestHeight: 75 };
    places = { gapFillPlacement: null, placePartsInSmallBin: 1 };
    const { results, unplaced } = await run([A, singles], narrow);
    expect(steps.slice(1)).toEqual(['gapFillPlacement 2', 'placePartsInSmallBin 2']);
    expect([results, unplaced]).toEqual([['G1 3', 'G2 1'], 'd']);

    steps = [];
    places = { gapFillPlacement: null, placePartsInSmallBin: null };
    expect((await run([A, singles], narrow)).unplaced).toBe('');
    expect(steps.at(-1)).toBe('optimizePlacement 2');
  });

  it('tries what no-fit placement left once more', async () => {
    places = { optimizePlacement: 1 };
    await run([singles]);
    expect(steps).toEqual(['optimizePlacement 2', 'gridScanRemainingSpace 2']);
  });
});

describe('when the sheet is full', () => {
  it('tries later copies in a remnant only, and keeps them for the last scan', async () => {
    places = { placePartsThreePhase: 2, placePartsInRemnant: null };
    const { results, unplaced } = await run([A, B, singles]);
    expect(steps).toEqual(['placePartsThreePhase 3', 'placePartsInRemnant 2', 'gapFillPlacement 2']);
    expect([results, unplaced]).toEqual([['G1 2', 'G3_gapfill 2'], 'b b']);
  });

  it('registers a group without a place once, and hands the untouched sheet on', async () => {
    places = { placePartsThreePhase: null, optimizePlacement: null };
    const { results, unplaced, job } = await run([A, B]);
    expect(steps).toEqual(['placePartsThreePhase 3', 'optimizePlacement 3', 'placePartsInRemnant 2']);
    expect([results, unplaced]).toEqual([['G2 2'], 'a a a']);
    expect(bins.at(-1)).toEqual(job.getOutlineBin());
  });
});

it('hands on what lies below the parts placed so far', async () => {
  await run([A, B, [item('e', 2)]]);
  const tops = bins.slice(1).map((bin) => getPolygonBounds(bin.filter(({ x }) => x < 20)).minY);
  for (const top of tops) expect(top).toBeGreaterThan(13);
});
