import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { expect, it } from 'vitest';
import { readPlacement } from '../../../engine/nesting/readPlacement.ts';
import { makeOutline } from '../../../engine/outline/makeOutline.ts';
import { readCutLine, readOutline, writeCutLine } from '../../../engine/outline/svg.ts';
import { type Curve, endOf, transformed } from '../../../engine/pdf/curves.ts';
import { runtime } from '../../node/runtime.ts';
import { type Bounds, getPolygonBounds } from '../../shared/geometry/polygon.ts';
import { defaultNestOptions, type NestOptions } from '../../shared/mediator/defaultOptions.ts';
import { groupItems, type NestItem } from '../../shared/nest/groupedItems.ts';
import { perMM } from '../../shared/units.ts';
import { groupPlacers } from '../groupflow/groupPlacers.ts';
import { flattenedSvgPath } from './groupOrder.ts';
import { jobNoFit } from './jobNoFit.ts';
import { nestConfigOf } from './jobSettings.ts';
import { placeSheet } from './placeSheet.ts';

/** A rectangular part with its files, as the engine makes them; the sides are millimetres. */
function part(uuid: string, width: number, height: number, quantity = 1): NestItem {
  const item = { uuid, quantity, folderPath: join(runtime().userDataDir, uuid), fileName: `${uuid}.pdf` };
  const [right, bottom] = [width * perMM, height * perMM];
  const cut: Curve = {
    start: [0, 0],
    pieces: [
      [right, 0],
      [right, bottom],
      [0, bottom],
    ],
    closed: true,
  };
  const outputPath = flattenedSvgPath(item);
  const cutLinePath = join(dirname(outputPath), `${uuid}.svg`);
  mkdirSync(dirname(outputPath), { recursive: true });
  writeFileSync(cutLinePath, writeCutLine({ width: right, height: bottom, ratio: 0.1, curves: [cut], names: '' }));
  const { lineEpsilon: tolerance, polygonOffset: growth } = defaultNestOptions();
  makeOutline({ cutLinePath, outputPath, samples: 20, tolerance, decimals: 4, growth });
  return item;
}

async function place(items: NestItem[], options: Partial<NestOptions> = {}) {
  const nestOptions = { ...defaultNestOptions(), ...options };
  const groupedItems = groupItems(items);
  const order = {
    jobId: 'nest_1',
    groupedItems,
    groupKeys: Object.keys(groupedItems),
    productType: 'keyring',
    config: nestConfigOf(nestOptions),
    nestOptions,
    output: null,
  };
  const sheet = await placeSheet(order, jobNoFit(nestOptions), groupPlacers, { progress: () => {}, placed: () => {} });
  const placed = sheet.groupResults.flatMap(({ placement }) => placement.polygons).map(({ uuid }) => uuid);
  const leftOver = sheet.leftOver.map(({ uuid, copies, isTooLarge }) => [uuid, copies, isTooLarge]);
  return { placed, leftOver, cuts: cutsOn(sheet.finalSvg, items), nestingYield: sheet.nestingYield };
}

/** Where the parts will be cut on the finished sheet, in millimetres. */
function cutsOn(sheet: string | null, items: readonly NestItem[]): Bounds[] {
  if (!sheet) return [];
  const fileOf = (uuid: string) => flattenedSvgPath(items.find((item) => item.uuid === uuid)!);
  const textOf = (path: string) => readFileSync(path, 'utf8');
  const { copies } = readPlacement(sheet, 0.1, (uuid) => readOutline(textOf(fileOf(uuid))));
  return copies.map(({ partId, matrix }) => {
    const { curves } = readCutLine(textOf(fileOf(partId).replace('_flattened', '')));
    const { start, pieces } = transformed(curves[0]!, matrix);
    return getPolygonBounds([start, ...pieces.map(endOf)].map(([x, y]) => ({ x: x / perMM, y: y / perMM })));
  });
}

it('places everything else when a part is larger than the sheet of 600 × 400 mm, and says what is left', async () => {
  const small = Array.from({ length: 24 }, (_, index) => part(`small-${index}`, 20, 20));
  const turned = part('fits when turned', 300, 500);
  const long = part('too long', 700, 20);
  const betweenMarks = part('too large for the corners', 589, 389, 3);
  const { placed, leftOver } = await place([long, betweenMarks, turned, ...small]);
  expect(placed.sort()).toEqual([turned, ...small].map(({ uuid }) => uuid).sort());
  expect(leftOver).toEqual([
    ['too large for the corners', 3, true],
    ['too long', 1, true],
  ]);
  const log = readFileSync(join(runtime().userDataDir, 'nesting-debug.log'), 'utf8');
  expect(log).toContain('3 copies of too large for the corners.pdf left out: larger than the sheet');

  expect((await place([long])).placed).toEqual([]);
  expect((await place([part('half', 400, 300, 3)])).leftOver).toEqual([['half', 2, false]]);
});

it('places the other parts, and fills the sheet, when a slip of the finger asks for a billion copies of one', async () => {
  const { placed, leftOver } = await place([
    part('slip', 280, 190, 1e9),
    part('other', 280, 180, 2),
    part('single', 15, 15),
  ]);
  expect(placed.sort()).toEqual(['other', 'other', 'single', 'slip', 'slip']);
  expect(leftOver).toEqual([['slip', 1e9 - 2, false]]);
});

const ALL_TURNS = [0, 90, 180, 270];

it.each<[string, { items: [width: number, height: number, quantity: number][]; turns?: number[]; gap?: number }]>([
  ['one part fills the sheet', { items: [[590, 390, 1]] }],
  ['it has to be turned for that', { items: [[390, 590, 1]] }],
  ['eleven copies fill it together with their gaps', { items: [[50, 390, 11]], gap: 3.5 }],
  [
    'two groups fill it',
    {
      items: [
        [145, 194, 4],
        [590, 194, 1],
      ],
      gap: 1.5,
    },
  ],
  ['copies only fit lying down', { items: [[100, 391.2, 2]], turns: [90] }],
])(
  'parts are cut within the margin and a gap apart, and what fits exactly is placed: %s',
  async (name, { items, ...options }) => {
    const { gap = 2.1, turns: nfpRotations = ALL_TURNS } = options;
    const parts = items.map((size, index) => part(`${name} ${index}`, ...size));
    const { cuts, leftOver, nestingYield } = await place(parts, { registerMark: 0, gap, nfpGap: gap, nfpRotations });
    expect(leftOver).toEqual([]);
    expect(nestingYield).toBeLessThanOrEqual(100);
    const rounding = 0.005;
    for (const [index, { minX, minY, maxX, maxY }] of cuts.entries()) {
      expect(Math.min(minX - 5, minY - 5, 595 - maxX, 395 - maxY)).toBeGreaterThan(-rounding);
      for (const other of cuts.slice(index + 1)) {
        const across = Math.max(minX - other.maxX, other.minX - maxX);
        expect(Math.max(across, minY - other.maxY, other.minY - maxY)).toBeGreaterThan(gap - rounding);
      }
    }
  },
);
