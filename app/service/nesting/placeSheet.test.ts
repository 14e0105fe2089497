import { mkdirSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { expect, it } from 'vitest';
import { runtime } from '../../node/runtime.ts';
import { defaultNestOptions } from '../../shared/mediator/defaultOptions.ts';
import { groupItems, type NestItem } from '../../shared/nest/groupedItems.ts';
import { units } from '../grid/sampleSheets.ts';
import { groupPlacers } from '../groupflow/groupPlacers.ts';
import { flattenedSvgPath } from './groupOrder.ts';
import { jobNoFit } from './jobNoFit.ts';
import { nestConfigOf } from './jobSettings.ts';
import { placeSheet } from './placeSheet.ts';

/** A rectangular part with its file; the sides are millimetres. */
function part(uuid: string, width: number, height: number, quantity = 1): NestItem {
  const item = { uuid, quantity, folderPath: join(runtime().userDataDir, uuid), fileName: `${uuid}.pdf` };
  const [w, h] = [units(width), units(height)];
  mkdirSync(dirname(flattenedSvgPath(item)), { recursive: true });
  writeFileSync(flattenedSvgPath(item), `<svg><polygon points="0,0 ${w},0 ${w},${h} 0,${h}"/></svg>`);
  return item;
}

async function place(items: NestItem[]) {
  const nestOptions = defaultNestOptions();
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
  return { placed, leftOver: sheet.leftOver.map(({ uuid, copies, isTooLarge }) => [uuid, copies, isTooLarge]) };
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
