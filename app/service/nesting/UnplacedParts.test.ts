import { expect, it } from 'vitest';
import type { Polygon } from '../../shared/geometry/polygon.ts';
import { remainingItemsAfterGapFill, UnplacedParts } from './UnplacedParts.ts';

const silent = { log() {}, warn() {} };
const triangle: Polygon = [
  { x: 0, y: 0 },
  { x: 1, y: 0 },
  { x: 0, y: 1 },
];

it('keeps every copy under its part, and none without an outline', async () => {
  const parts = new UnplacedParts(silent);
  const paths = [
    { polygon: triangle, source: 'a', uuid: 'b' },
    { polygon: triangle, uuid: 'b', rotation: 90 },
    { polygon: triangle.slice(1), uuid: 'c' },
  ];
  expect(parts.registerPaths(paths, 'test')).toBe(2);
  expect(parts.list.map(({ uuid, rotation }) => [uuid, rotation])).toEqual([
    ['a', 0],
    ['b', 90],
  ]);
  const unreadable = async () => Promise.reject(new Error('gone'));
  expect(
    await parts.registerItems([{ uuid: 'd', quantity: 1, folderPath: '', fileName: '' }], 'test', unreadable),
  ).toBe(0);
});

it.each([
  ['some copies of one part and all of another', { a: 3, b: 1 }, 'aab', { a: 1 }],
  ['nothing', { a: 3, b: 1 }, '', { a: 3, b: 1 }],
  ['more than there are', { a: 2 }, 'aaa', {}],
])('takes off what filled the gaps: %s', (_case, quantities, placed, left) => {
  const items = Object.entries(quantities).map(([uuid, quantity]) => ({
    uuid,
    quantity,
    folderPath: '',
    fileName: '',
  }));
  const remaining = remainingItemsAfterGapFill(
    items,
    Array.from(placed, (uuid) => ({ uuid })),
  );
  expect(Object.fromEntries(remaining.map(({ uuid, quantity }) => [uuid, quantity]))).toEqual(left);
  expect(items.map(({ quantity }) => quantity)).toEqual(Object.values(quantities));
});
