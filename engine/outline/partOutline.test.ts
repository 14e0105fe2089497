/*
 * Checks partOutline against shapes whose boxes and areas can be worked out by hand. Curves are
 * drawn in points and outlined at a ratio of 0.1, so a square of 100 points encloses 100 square
 * units. Before clipping, results are multiplied by 1e4, which matches the four decimals they are
 * rounded to.
 */
import { expect, test } from 'vitest';
import { offset, subtract, unite } from '../../app/shared/geometry/clipper.ts';
import { signedArea, toPolygon } from '../../app/shared/geometry/path.ts';
import { getPolygonBounds } from '../../app/shared/geometry/polygon.ts';
import { type Curve, toRing } from '../pdf/curves.ts';
import { partOutline } from './partOutline.ts';

const rectangle = (x: number, y: number, width: number, height: number): Curve => ({
  start: [x, y],
  pieces: [
    [x + width, y],
    [x + width, y + height],
    [x, y + height],
  ],
  closed: true,
});

/**
 * Works for straight pieces only: the control points of a curved piece would stay in their old
 * order.
 */
const reversed = ({ start, pieces }: Curve): Curve => ({ start, pieces: pieces.toReversed(), closed: true });

/** Four curves, as drawing programs make circles. */
function circle(x: number, y: number, r: number): Curve {
  const k = r * 0.5522847;
  return {
    start: [x + r, y],
    pieces: [
      [x + r, y + k, x + k, y + r, x, y + r],
      [x - k, y + r, x - r, y + k, x - r, y],
      [x - r, y - k, x - k, y - r, x, y - r],
      [x + k, y - r, x + r, y - k, x + r, y],
    ],
    closed: true,
  };
}

const triangle: Curve = {
  start: [0, 0],
  pieces: [
    [900, 200],
    [300, 700],
  ],
  closed: true,
};

/** What files and outlines are rounded by. */
const HAIR = 0.0015;

/**
 * The growth ignores the deviation, so that expected sizes do not depend on how curves are
 * divided.
 */
const outline = (curves: Curve[], growth = 0.07, tolerance = 0.1) =>
  partOutline(curves, 0.1, { samples: 20, tolerance, growth: () => growth, decimals: 4 });

const areaOf = (curves: Curve[], ...rules: [growth?: number, tolerance?: number]) =>
  signedArea(outline(curves, ...rules));

/** In whole numbers, as they are clipped. */
const toWhole = (ring: Float64Array, unit: number) => ring.map((value) => Math.round(value * unit * 1e4));
const cuts = (curves: Curve[]) => curves.map((curve) => toWhole(toRing(curve, 100), 0.1));

test.each<[string, Curve[], number]>([
  ['a rectangle', [rectangle(100, 50, 200, 100)], 4],
  ['a triangle', [triangle], 9],
  ['a small circle', [circle(100, 100, 20)], 20],
  ['a circle', [circle(100, 100, 80)], 36],
  ['a circle as large as a sheet', [circle(600, 600, 553)], 84],
  ['pieces beside each other', [rectangle(0, 0, 100, 300), rectangle(150, 0, 100, 100)], 20],
])('the box of %s grows evenly, and its outline covers the cut with few points', (_, curves, mostPoints) => {
  const points = outline(curves);
  const [found, cut] = [[toWhole(points, 1)], cuts(curves)].map((rings) => {
    const { minX, minY, maxX, maxY } = getPolygonBounds(rings.flatMap((ring) => toPolygon(ring, 1e4)));
    return [minX, minY, maxX, maxY];
  });
  // On the left and top the difference is about -0.07, on the right and bottom about 0.07.
  for (const [edge, at] of found!.entries()) expect(Math.abs(Math.abs(at - cut![edge]!) - 0.07)).toBeLessThan(HAIR);
  // Grown by a hair first, so that slivers from rounding do not count as uncovered cut.
  expect(subtract(cuts(curves), offset([toWhole(points, 1)], HAIR * 1e4))).toEqual([]);
  expect(points.length / 2).toBeLessThanOrEqual(mostPoints);
});

// Half of the eye, 10 by 10 points, lies outside the square and adds 1 to its 100. It runs the
// other way round, so united directly with the square their overlap would cancel out.
test.each([
  ['a hole is left out', [rectangle(0, 0, 100, 100), rectangle(40, 40, 9, 9)], 100],
  ['an eye that reaches over the edge', [rectangle(0, 0, 100, 100), reversed(rectangle(90, 40, 20, 10))], 101],
  ['a line drawn twice', [rectangle(0, 0, 100, 100), rectangle(0, 0, 100, 100)], 100],
])('goes once around a part: %s', (_, curves, area) => {
  expect(areaOf(curves, 0)).toBeCloseTo(area);
});

test('covers all pieces of a part without taking the whole space between them', () => {
  const pieces = [rectangle(0, 0, 100, 300), rectangle(150, 0, 100, 100)];
  const covered = outline(pieces, 0.07, 0.01).map((value) => Math.round(value * 1e4));
  const parts = pieces.map(({ start, pieces }) =>
    Float64Array.from([start, ...pieces.map((piece) => piece.slice(-2))].flat(), (value) => value * 1000),
  );
  expect(subtract(parts, [covered])).toEqual([]);
  // The pieces hold 300 and 100, and the gap between them 5 × 10 = 50, which leaves some room
  // above 450.
  expect(signedArea(covered) / 1e8).toBeLessThan(550); // A ribbon around both would hold 600.
});

test('pieces that only face each other corner to corner lie in one band', () => {
  // The band is the 10 by 10 box less two corner triangles of 9 × 9 / 2 each, which leaves 19.
  expect(areaOf([rectangle(0, 0, 10, 10), rectangle(90, 90, 10, 10)], 0)).toBeCloseTo(100 - 81);
});

test('the outline of a curve keeps its tolerance with few points', () => {
  const points = outline([circle(100, 100, 80)], 0);
  expect(points.length / 2).toBeLessThanOrEqual(32);
  // The middle of each side is measured from the centre at 10, 10, as a chord comes nearest to it
  // there; the radius is 8.
  const distances = Array.from({ length: points.length / 2 }, (_, at) =>
    Math.hypot(
      (points[2 * at]! + points[(2 * at + 2) % points.length]!) / 2 - 10,
      (points[2 * at + 1]! + points[(2 * at + 3) % points.length]!) / 2 - 10,
    ),
  );
  expect(Math.min(...distances)).toBeGreaterThan(8 - 0.1 - 0.005);
});

test('a part smaller than the tolerance is still an area', () => {
  // The circle holds about 0.02, and simplifying must keep more than half of that.
  expect(areaOf([circle(5, 5, 0.8)], 0)).toBeGreaterThan(0.01);
});

test('an outline that crosses itself comes out clean', () => {
  const bow: Curve = {
    start: [0, 0],
    pieces: [
      [100, 100],
      [100, 0],
      [0, 100],
    ],
    closed: true,
  };
  const ring = outline([bow], 0.07, 0.01);
  expect(unite([ring.map((value) => Math.round(value * 1e4))])).toHaveLength(1);
  // Each wing holds 25, so more than 50 means that neither was lost, although they run in opposite
  // directions.
  expect(signedArea(ring)).toBeGreaterThan(50);
});

test('a line without an area is refused', () => {
  expect(() => outline([{ start: [0, 0], pieces: [[50, 50]], closed: true }])).toThrow('encloses nothing');
});
