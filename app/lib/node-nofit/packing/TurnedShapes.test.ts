import { expect, test } from 'vitest';
import { ringOf } from '../polygons.ts';
import { distance, randomFrom, shapes, standing } from '../testGeometry.ts';
import { FREE } from './regions.ts';
import { TurnedShapes } from './TurnedShapes.ts';

const gap = 0.6;
const turns = [0, 90, 180, 270, 45];

test('two shapes overlap when they are closer than the gap, and as deep as the way out is long', () => {
  const random = randomFrom(11);
  const outlines = Array.from({ length: 12 }, (_, index) => Object.values(shapes)[index % 4]!(random));
  const turned = new TurnedShapes(
    outlines.map((outline) => ({ ring: ringOf(outline), turns, allowed: turns.length, gap })),
  );
  const any = () => Math.floor(random() * turned.count);
  const at = (shape: number, x: number, y: number) =>
    standing(outlines[turned.kindOf[shape]!]!, x, y, turned.turnOf[shape]);
  for (let round = 0; round < 1500; round++) {
    const one = any();
    const other = any();
    let x = (random() * 2 - 1) * turned.width[one]!;
    let y = (random() * 2 - 1) * turned.height[one]!;
    const place = `${one} at ${x}, ${y} from ${other}`;
    // Out of each other by the shortest way, which leads to where they just keep the gap.
    for (let step = 0; step < 50; step++) {
      const side = one <= other ? 1 : -1;
      if (turned.wayOut(Math.min(one, other), Math.max(one, other), side * x, side * y) <= FREE) break;
      x += side * turned.way[0]!;
      y += side * turned.way[1]!;
    }
    expect(turned.depth(one, x, y, other, 0, 0), place).toBeLessThanOrEqual(FREE);
    expect(distance(at(one, x, y), at(other, 0, 0), 1), place).toBeGreaterThan(gap - 1e-6);
  }
});

test('a part that fits another by a hair overlaps it on either side of where it fits', () => {
  const vase = [0, 0, 3.3, 0, 3.3, 2, 2, 2, 2, 6, 6, 6, 6, 2, 4.7, 2, 4.7, 0, 8, 0, 8, 8, 0, 8];
  for (let width = 2.989; width < 2.996; width += 0.0002) {
    const part = [0, 0, width, 0, width, 2.7, 0, 2.7];
    const kinds = [vase, part].map((points) => {
      return { ring: Float64Array.from(points), turns: [0], allowed: 1, gap: 0.5 };
    });
    const shapes = new TurnedShapes(kinds);
    for (const aside of [-0.2, 0.2]) {
      expect(shapes.depth(1, 4 - width / 2 + aside, 2.65, 0, 0, 0), `${width} wide, ${aside}`).toBeGreaterThan(0.1);
    }
  }
});

test('depths are the same from tables that another thread has written, and when the memory is full', () => {
  const random = randomFrom(5);
  const kinds = Array.from({ length: 12 }, (_, index) => {
    const ring = ringOf(Object.values(shapes)[index % 4]!(random));
    return { ring, turns, allowed: turns.length, gap };
  });
  const alone = new TurnedShapes(kinds);
  const shared = new SharedArrayBuffer(2 ** 24);
  const others = [shared, shared, new SharedArrayBuffer(2 ** 18)].map((memory) => new TurnedShapes(kinds, memory));
  let overlaps = 0;
  for (let round = 0; round < 3000; round++) {
    const one = Math.floor(random() * alone.count);
    const other = Math.floor(random() * alone.count);
    const x = (random() * 2 - 1) * alone.width[one]!;
    const y = (random() * 2 - 1) * alone.height[one]!;
    const depth = alone.depth(one, x, y, other, 0, 0);
    if (depth > FREE) overlaps++;
    expect(others.map((each) => each.depth(one, x, y, other, 0, 0))).toEqual([depth, depth, depth]);
  }
  expect(overlaps).toBeGreaterThan(500);
});
