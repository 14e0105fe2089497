import { expect, test } from 'vitest';
import { coverTeeth } from './bays.ts';
import { contains, toSegment } from './testGeometry.ts';
import type { Point } from './types.ts';

/** In nesting units, with a bay on its left. */
function badge(teeth: number, depth: number): Point[] {
  const rim = Array.from({ length: teeth * 2 }, (_, corner) => {
    const angle = ((corner / (teeth * 2)) * 1.7 - 0.85) * Math.PI;
    const radius = corner % 2 === 0 ? 8 : 8 - depth;
    return { x: radius * Math.cos(angle), y: radius * Math.sin(angle) };
  });
  return [...rim, { x: 4, y: 0 }];
}

test.each([
  ['deep teeth', badge(38, 2), 45],
  ['the same the other way round', badge(38, 2).reverse(), 45],
  ['teeth too wide to be narrow', badge(9, 2), 19],
])('%s: the cover has few points, holds the whole part and keeps its large bay', (_, outline, most) => {
  const cover = coverTeeth(outline);
  expect(cover.length).toBeLessThanOrEqual(most);
  const toCover = (point: Point) =>
    Math.min(...cover.map((start, index) => toSegment(point, start, cover[(index + 1) % cover.length]!)));
  for (const point of outline) expect(contains(cover, point) || toCover(point) < 1e-9).toBe(true);
  expect(contains(cover, { x: -4, y: 0 })).toBe(false);
});
