/*
 * Compares `ShiftedGroup` with a slow check of the outlines over a grid of shifts. Two of nine
 * parts move together while the others stay, in a bin with a step in its upper edge. `mayFit` may
 * wrongly say yes, but never wrongly no, so the first is counted and the second fails at once.
 */
import { expect, test } from 'vitest';
import { type Point, ShiftedGroup } from './index.ts';
import { distance, liesInside, randomFrom, shapes, standing } from './testGeometry.ts';

const bin: Point[] = [
  { x: 0, y: 0 },
  { x: 30, y: 0 },
  { x: 30, y: 10 },
  { x: 44, y: 10 },
  { x: 44, y: 40 },
  { x: 0, y: 40 },
];

test('no shift that a group could make is ruled out, and hardly any other is left', () => {
  const random = randomFrom(9);
  const seen = { free: 0, barred: 0, undecided: 0 };
  for (let sheet = 0; sheet < 12; sheet++) {
    // Every third sheet has no padding.
    const padding = sheet % 3 ? random() : 0;
    const part = shapes[sheet % 2 ? 'jagged' : 'bay']!(random).map(({ x, y }) => ({ x: x / 3, y: y / 3 }));
    const placed = Array.from({ length: 9 }, (_, index) => {
      return standing(part, (index % 3) * 9 + random(), Math.floor(index / 3) * 11 + 2 + random(), sheet % 2 ? 180 : 0);
    });
    const group = new ShiftedGroup({ bin, placed, padding, minDx: -6, maxDx: 20 });
    const members = [7, 8];
    for (const member of members) group.add(member);
    const others = placed.filter((_, index) => !members.includes(index));
    for (let dy = -34; dy <= 10; dy += 1.5) {
      for (let dx = -6; dx <= 20; dx += 1) {
        const fits = members.every((member) => {
          const outline = placed[member]!.map(({ x, y }) => ({ x: x + dx, y: y + dy }));
          return (
            others.every((other) => distance(outline, other, padding + 1) >= Math.max(padding, 1e-9)) &&
            liesInside(outline, bin)
          );
        });
        const mayFit = group.mayFit(dx, dy);
        if (fits) expect(mayFit, `sheet ${sheet}: ${dx}, ${dy}`).toBe(true);
        seen[fits ? 'free' : mayFit ? 'undecided' : 'barred']++;
      }
    }
  }
  expect(seen.free).toBeGreaterThan(300);
  // Undecided shifts pass `mayFit` although they do not fit; 9000 barred ones would allow fewer
  // than 45.
  expect(seen.undecided).toBeLessThan(seen.barred / 200);
});
