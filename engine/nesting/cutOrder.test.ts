/*
 * Tries cutOrder on small drawings whose right order is plain. The helpers build curves from
 * points, `order` turns them into lines and runs cutOrder, and the tests tell the lines that are
 * left by their start points, next to the two counts.
 */
import { expect, test } from 'vitest';
import { perMM } from '../../app/shared/units.ts';
import type { Curve } from '../pdf/curves.ts';
import type { CutLine } from '../pdf/cutLines.ts';
import { cutOrder } from './cutOrder.ts';

const line = (...points: [number, number][]): Curve => ({ start: points[0]!, pieces: points.slice(1), closed: false });
const closed = (...points: [number, number][]): Curve => ({ ...line(...points), closed: true });
const square = (x: number, y: number, size: number) =>
  closed([x, y], [x + size, y], [x + size, y + size], [x, y + size]);

/** Four curves, as drawing programs make circles. */
function circle(x: number, y: number, r: number, start = 0): Curve {
  const k = 0.5522847;
  // The point after `turn` quarter turns, moved along the tangent by `along` radii: k and -k give
  // a piece its two control points.
  const at = (turn: number, along = 0): [number, number] => {
    const [cos, sin] = [Math.cos((turn * Math.PI) / 2), Math.sin((turn * Math.PI) / 2)];
    return [x + r * (cos - along * sin), y + r * (sin + along * cos)];
  };
  return {
    start: at(start),
    pieces: [0, 1, 2, 3].map((turn) => [...at(start + turn, k), ...at(start + turn + 1, -k), ...at(start + turn + 1)]),
    closed: true,
  };
}

function order(...curves: Curve[]) {
  // One pen for all, since lines with different pens are never joined.
  const lines = curves.map((curve): CutLine => ({ curve, pen: { width: 1, dashes: [], dashStart: 0 }, names: [] }));
  const { lines: ordered, ...counts } = cutOrder(lines);
  return { starts: ordered.map(({ curve }) => curve.start), ...counts };
}

test('inner lines are cut before outer ones, and lines without an inside before all', () => {
  const slit = line([20, 20], [80, 80]);
  // Closed, but its sides cross at 20,20 and enclose two areas, so its area counts as 0.
  const bow = closed([10, 10], [30, 30], [30, 10], [10, 30]);
  const { starts, unordered } = order(square(0, 0, 100), square(60, 10, 20), slit, square(61, 11, 5), bow);
  // After the slit and the bow, by area: 25, 400, 10000.
  expect(starts.slice(2)).toEqual([
    [61, 11],
    [60, 10],
    [0, 0],
  ]);
  expect(unordered).toBe(2);
});

test('sides drawn one by one are one line', () => {
  // Two sides run against the others, and a gap of 0.1 points remains at the first corner.
  const sides = [line([0, 0], [9, 0]), line([9, 9], [9, 0]), line([0, 9], [9, 9]), line([0, 9], [0, 0.1])];
  expect(order(...sides)).toMatchObject({ starts: [expect.anything()], unordered: 0 });
});

test('a line drawn twice is cut once; one that is almost the same is kept and counted', () => {
  const radius = 5 * perMM;
  // Either side of the limits, 0.005 and 0.05 mm. The other start, 0.4 of a quarter turn on,
  // leaves only the shape to compare.
  const [same, near, apart] = [0.002, 0.03, 0.06].map((mm) => circle(99, 99, radius + mm * perMM, 0.4));
  const one = circle(99, 99, radius);
  expect(order(one, same!)).toMatchObject({ starts: [one.start], nearDuplicates: 0 });
  expect(order(one, near!)).toMatchObject({ starts: [one.start, near!.start], nearDuplicates: 1 });
  expect(order(one, apart!)).toMatchObject({ starts: [one.start, apart!.start], nearDuplicates: 0 });
});
