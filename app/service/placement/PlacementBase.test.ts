/*
 * Pins down the geometry shared by the placers on shapes small enough to check by hand, chiefly a
 * unit square and an L. Two tables drive the overlap and the containment tests; the rest covers
 * the replaceable vertex test, the copied configuration and the outline operations. One placer
 * with default settings serves throughout, except where a test builds its own.
 */
import { expect, test } from 'vitest';
import type { Polygon } from '../../shared/geometry/polygon.ts';
import { PlacementBase } from './PlacementBase.ts';

const placer = new PlacementBase();
const polygon = (...points: [number, number][]): Polygon => points.map(([x, y]) => ({ x, y }));
const rectangle = (x: number, y: number, w: number, h = w) => polygon([x, y], [x + w, y], [x + w, y + h], [x, y + h]);
const unit = rectangle(0, 0, 1);
/**
 * Two arms, each 4 wide, meet at the inner corner (4, 4); the square from there to (10, 10) is
 * outside.
 */
const lShape = polygon([0, 0], [10, 0], [10, 4], [4, 4], [4, 10], [0, 10]);

// Touching is no overlap, and a gap that is met exactly counts as kept: the unit square ends at x
// = 1, so an obstacle starting at x = 2 passes with gap 1 and fails with 1.01.
test.each([
  ['touching squares', rectangle(1, 0, 1), 0, false],
  ['touching squares that need a gap', rectangle(1, 0, 1), 0.1, true],
  ['exactly the gap', rectangle(2, 0, 1), 1, false],
  ['less than the gap', rectangle(2, 0, 1), 1.01, true],
  ['an obstacle inside the part', rectangle(0.4, 0.4, 0.2), 0, true],
  ['an obstacle wound the other way', rectangle(2, 0, 1).reverse(), 1.01, true],
  ['an obstacle without points', [], 1, false],
  ['an obstacle without area', polygon([1.5, 0.5], [1.5, 0.5], [1.5, 0.5]), 2, true],
])('%s', (_name, obstacle, gap, intersecting) => {
  expect(placer.polygonsIntersect(unit, obstacle, gap)).toBe(intersecting);
});

test.each([
  ['the bin itself', lShape, lShape, true],
  ['free in the bin', rectangle(1, 1, 2), lShape, true],
  ['outside, beyond every edge', rectangle(7, 7, 2), lShape, false],
  ['across the inner corner', polygon([0, 9], [1, 10], [10, 1], [9, 0]), lShape, false],
  ['a bin corner on an edge of the part', polygon([0, 8], [8, 0], [0, 0]), lShape, true],
  [
    'around a notch of the bin',
    rectangle(0, 0, 10),
    polygon([0, 0], [4, 0], [5, 5], [6, 0], [10, 0], [10, 10], [0, 10]),
    false,
  ],
  ['a bin without area', unit, polygon([0, 0], [1, 1]), false],
  ['no part', [], lShape, false],
])('in the bin: %s', (_name, part, bin, inside) => {
  expect(placer.polygonInsideBin(part, bin)).toBe(inside);
});

test('an edge across a notch is seen by the test of the whole part only', () => {
  // All four corners lie on the outline of the L, but the long edges run along x + y = 9 and x + y
  // = 11, beyond the inner corner, where x + y is 8.
  const across = polygon([0, 9], [1, 10], [10, 1], [9, 0]);
  expect([placer.isPolygonInsideBin(across, lShape), placer.polygonInsideBin(across, lShape)]).toEqual([true, false]);
});

test('the vertex test can be replaced, and the placer keeps its own configuration', () => {
  class Strict extends PlacementBase {
    /**
     * False counts as 0, which means outside, so even a square well within the L is refused.
     */
    override pointInPolygon(): boolean {
      return false;
    }
  }
  expect(new Strict().polygonInsideBin(rectangle(1, 1, 2), lShape)).toBe(false);
  const given = { spacing: 3, clipperScale: 1000 };
  const own = new PlacementBase(given).config;
  given.spacing = 5;
  expect(own).toEqual({ spacing: 3, clipperScale: 1000 });
});

test('outlines grow, unite and are cut', () => {
  expect(placer.offsetPolygon(unit, 0)).toBe(unit);
  expect(placer.getPolygonBounds(placer.offsetPolygon(unit, 1))).toMatchObject({ minX: -1, maxY: 2 });
  expect(placer.offsetPolygon(unit, -1)).toEqual([]);
  expect(placer.unionPolygons([unit])[0]).toBe(unit);
  // Together the squares cover x from 0 to 1.5; the sign of an area depends on the winding, hence
  // `Math.abs`.
  expect(
    placer.unionPolygons([unit, rectangle(0.5, 0, 1)]).map((joined) => Math.abs(placer.polygonArea(joined))),
  ).toEqual([1.5]);
  // The strip from x = 4 to x = 6 leaves a 4 × 4 piece on either side.
  expect(placer.differencePolygons(rectangle(0, 0, 10, 4), rectangle(4, -1, 2, 9))).toHaveLength(2);
  expect(placer.polygonArea(unit)).toBe(-1);
});
