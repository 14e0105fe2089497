import { mkdirSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { expect, it, vi } from 'vitest';
import { runtime } from '../../node/runtime.ts';
import { flattenedSvgPath } from './groupOrder.ts';
import type { GroupResult } from './records.ts';
import { calculateOffsets, parseFlattenedSvgMeta } from './rotationOffsets.ts';

const folderPath = join(runtime().userDataDir, 'part');
const outline = 'points="1,0.5 6,0.5 6,4.5 1,4.5"';
const logger = { log: vi.fn(), warn: vi.fn(), error: vi.fn(), debug: vi.fn(), fileOnly: vi.fn() };

function part(uuid: string, svg: string) {
  const item = { uuid, folderPath, quantity: 1, fileName: '' };
  mkdirSync(dirname(flattenedSvgPath(item)), { recursive: true });
  writeFileSync(flattenedSvgPath(item), svg);
  return item;
}

it('says for every part and turn how far the outline begins from its page', async () => {
  const items = [
    part(
      'a',
      `<svg><polygon ${outline}/><pdf width="100" height="50"/><transform scale="0.1" translate="-3.5, 2"/></svg>`,
    ),
    part('b', `<svg><polygon ${outline}/><pdf width="100" height="50"/></svg>`),
    part('damaged', '<svg/>'),
  ];
  const polygons = [0, 90, 180, 90, 270, 450].map((rotation) => ({ uuid: 'a', rotation }));
  polygons.push({ uuid: 'b', rotation: 90 }, { uuid: 'damaged', rotation: 90 }, { uuid: 'unknown', rotation: 90 });
  const results = [{ placement: { polygons } }] as GroupResult[];

  const offsets = await calculateOffsets(results, { Group_0: items }, logger);
  expect(offsets.map(({ polygon_id, rotate, x, y }) => [polygon_id, rotate, x, y])).toEqual([
    ['a_part', 90, 5, 10],
    ['a_part', 180, 40, 5],
    ['a_part', 270, 5, 40],
    ['a_part', 450, 5, 10],
    ['b_part', 90, 5, 10],
  ]);
  expect(offsets[0]).toMatchObject({ pdfW: 100, pdfH: 50, translateX: -3.5, translateY: 2 });
  expect(offsets[4]).not.toHaveProperty('translateX');
  expect(logger.warn).toHaveBeenCalledTimes(2);
});

it('needs a page and two points', () => {
  expect(parseFlattenedSvgMeta(`<polygon ${outline}/>`)).toBeNull();
  expect(parseFlattenedSvgMeta('<pdf width="1" height="1"/><polygon points="1,2,3"/>')).toBeNull();
});
