import { expect, test } from 'vitest';
import { boundsWithin, insetsAfter, PAGE_INSETS } from './layout.ts';

test.each([
  [
    { x: 12.6, y: -3, bottom: 900 },
    { left: 13, top: 0, bottom: 600 },
  ],
  [{ x: 12 }, PAGE_INSETS],
  [
    { x: Number.NaN, y: 5, bottom: 7.4 },
    { ...PAGE_INSETS, bottom: 7 },
  ],
  [undefined, PAGE_INSETS],
])('insets %o', (wanted, expected) => {
  expect(insetsAfter(PAGE_INSETS, wanted)).toEqual(expected);
});

test('a view fills what the insets leave, and is never smaller than nothing', () => {
  const insets = { ...PAGE_INSETS, bottom: 100 };
  expect(boundsWithin({ width: 1400, height: 1080 }, insets)).toEqual({ x: 260, y: 64, width: 1140, height: 916 });
  expect(boundsWithin({ width: 200, height: 50 }, insets)).toEqual({ x: 260, y: 64, width: 0, height: 0 });
});
