/*
 * Pins down the edge cases of the outline checks: distances at and just under the gap, outlines
 * without a corner in one another, empty outlines, and points that lie exactly on an edge.
 */
import { expect, test } from 'vitest';
import { translatePolygon } from '../../shared/geometry/polygon.ts';
import { shapes } from '../grid/sampleSheets.ts';
import { GAP_EPS, pointInPolygon, polygonsOverlap } from './gapChecks.ts';

const box = (x: number, y: number, width: number, height: number) => [
  { x, y },
  { x: x + width, y },
  { x: x + width, y: y + height },
  { x, y: y + height },
];
const heart = shapes.heart(40);

// Corner to corner, the boxes are 1.5 apart across and down, less than the gap of 2, but the
// corners are about 2.12 apart. In the plus sign neither outline has a corner inside the other, so
// only the crossing edges give it away.
test.each([
  ['side by side at exactly the gap', box(0, 0, 10, 10), box(12, 0, 10, 10), 2, false],
  ['side by side, a little closer', box(0, 0, 10, 10), box(11.999, 0, 10, 10), 2, true],
  ['corner to corner: boxes near, outlines far', box(0, 0, 10, 10), box(11.5, 11.5, 10, 10), 2, false],
  ['one inside the other', box(0, 0, 10, 10), box(4, 4, 1, 1), 0, true],
  ['crossing like a plus sign', box(0, 4, 10, 1), box(4, 0, 1, 10), 0, true],
  ['an empty outline', box(0, 0, 10, 10), [], 5, false],
])('%s', (_name, one, other, padding, expected) => {
  expect([polygonsOverlap(one, other, padding), polygonsOverlap(other, one, padding)]).toEqual([expected, expected]);
});

test('at the gap less its tolerance, rounding holds no part', () => {
  // In floating point this sum is slightly more than 0.3.
  const gap = 0.1 + 0.2;
  const beside = translatePolygon(heart, heart.reduce((most, { x }) => Math.max(most, x), 0) + gap, 0);
  expect(polygonsOverlap(heart, beside, gap - GAP_EPS)).toBe(false);
});

test('left and upper edges belong to an outline, right and lower ones do not', () => {
  const square = box(0, 0, 10, 10);
  const isInside = (x: number, y: number) => pointInPolygon({ x, y }, square);
  expect([isInside(0, 5), isInside(5, 0), isInside(0, 0)]).toEqual([true, true, true]);
  // Where a left or upper edge meets a right or lower one, as at (10, 0) and (0, 10), the corner
  // is outside.
  expect([isInside(10, 5), isInside(5, 10), isInside(10, 10), isInside(10, 0), isInside(0, 10)]).toEqual(
    Array(5).fill(false),
  );
});
