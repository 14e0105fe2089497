/*
 * Holds checkSheet to sheets small enough to work out by hand: first gaps, overlap and area
 * outside the bin, then the distance to a register mark.
 */
import { expect, test } from 'vitest';
import type { Polygon } from '../../shared/geometry/polygon.ts';
import { checkSheet } from './sheetCheck.ts';

const square = (side: number, x: number, y: number): Polygon => [
  { x, y },
  { x: x + side, y },
  { x: x + side, y: y + side },
  { x, y: y + side },
];
const bin = Object.assign(square(100, 0, 0), { children: [square(10, 90, 90)] });
const diamond = [
  { x: 20, y: 0 },
  { x: 30, y: 10 },
  { x: 20, y: 20 },
  { x: 10, y: 10 },
];

// The diamond's lower right edge lies on x + y = 40 and the square's corner (26, 16) on 42, hence
// √2. In the last case 1 × 10 sticks out and 5 × 5 covers the exclusion, which makes 35.
test.each([
  ['side by side', [square(10, 0, 0), square(10, 12, 5)], { smallestGap: 2, closest: [0, 1], overlap: 0, outside: 0 }],
  ['corner against a slanted edge', [diamond, square(5, 26, 16)], { smallestGap: Math.SQRT2, overlap: 0 }],
  ['touching', [square(10, 0, 0), square(10, 10, 0)], { smallestGap: 0, overlap: 0 }],
  ['one on another', [square(10, 0, 0), square(2, 4, 4)], { smallestGap: 0, overlap: 4 }],
  ['beyond the edge and on an exclusion', [square(10, -1, 0), square(10, 85, 85)], { outside: 35, yield: 0.02 }],
])('%s', (_name, outlines, expected) => {
  const { smallestGap, ...report } = checkSheet(outlines, bin);
  // Both sides are rounded, as √2 is reached through floating-point steps; a case that names no
  // smallestGap leaves it unchecked.
  expect({ ...report, smallestGap: Math.round(smallestGap * 1e9) / 1e9 }).toMatchObject({
    ...expected,
    ...('smallestGap' in expected && { smallestGap: Math.round(expected.smallestGap * 1e9) / 1e9 }),
  });
});

// The centre is at x = 12: 20 − 12 − 3 leaves 5, while 14 − 12 − 3 is negative and counts as 0.
test.each([
  ['clear of a mark', square(10, 20, 0), 5],
  ['on the edge of a mark', square(10, 14, 0), 0],
  ['over a mark', square(30, 0, 0), 0],
])('%s', (_name, outline, markGap) => {
  expect(checkSheet([outline], bin, [{ x: 12, y: 5, radius: 3 }])).toMatchObject({ markGap });
});
