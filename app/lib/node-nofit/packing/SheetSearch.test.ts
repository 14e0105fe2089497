import { expect, test } from 'vitest';
import { distance, liesInside, overlap, randomFrom, rectangle, shapes, turned } from '../testGeometry.ts';
import type { Point, Polygon } from '../types.ts';
import type { PackedCopy, PackingRequest } from './records.ts';
import { SharedSheet } from './SharedSheet.ts';
import { SheetSearch } from './SheetSearch.ts';

const gap = 0.5;
const random = randomFrom(4);
const parts = ['jagged', 'comb', 'bay', 'small', 'jagged', 'comb'].map((name, index) => {
  const outline = shapes[name]!(random);
  // PDFs may draw a point twice in a row.
  return { outline: [outline[0]!, ...outline], quantity: 4, turns: index < 3 ? [0, 90, 180, 270] : [0, 30] };
});
const notch = [
  { x: 4, y: 4 },
  { x: 70, y: 4 },
  { x: 70, y: 10 },
  { x: 76, y: 10 },
  { x: 76, y: 60 },
  { x: 4, y: 60 },
];
const bin: Polygon = Object.assign(notch, { children: [rectangle(30, 30, 5, 8)] });

function outlineOf({ part, turn, x, y }: PackedCopy): Point[] {
  return turned(parts[part]!.outline, turn).map((point) => ({ x: point.x + x, y: point.y + y }));
}

/** The same in every run: the search ends after so many looks at the clock. Only the seed 0 tries regular patterns. */
function search(request: PackingRequest, looks: number, seed = 3) {
  const best = new SharedSheet(200);
  let left = looks;
  new SheetSearch(request, best, seed, () => best.hasEnded || left-- <= 0).run();
  return best;
}

test('copies that are left over come onto the sheet, with the gap, inside the bin and off its children', () => {
  const first = search({ parts, bin, gap, placed: [] }, 100);
  const best = search({ parts, bin, gap, placed: first.read() }, 1500);
  const copies = best.read();
  expect(best.area).toBeGreaterThan(first.area);
  const outlines = copies.map(outlineOf);
  outlines.forEach((outline, index) => {
    expect(liesInside(outline, bin)).toBe(true);
    expect(overlap(outline, bin.children![0]!)).toBe(false);
    for (const other of outlines.slice(0, index)) expect(distance(outline, other, 1)).toBeGreaterThan(gap - 1e-9);
  });
  for (const [index, { quantity, turns }] of parts.entries()) {
    const own = copies.filter(({ part }) => part === index);
    expect(own.length).toBeLessThanOrEqual(quantity);
    expect(turns).toEqual(expect.arrayContaining(own.map(({ turn }) => turn)));
  }
  expect(search({ parts, bin, gap, placed: first.read() }, 1500).read()).toEqual(copies);
});

test.each([
  ['everything is placed', 1, 30],
  ['no other copy has room', 3, 60],
])('the search ends by itself when %s', (_, quantity, size) => {
  const large = { outline: rectangle(0, 0, size, 40), quantity, turns: [0] };
  const placed = [{ part: 0, turn: 0, x: 5, y: 11 }];
  const best = search({ parts: [large], bin: rectangle(4, 4, 72, 56), gap, placed }, 1000);
  expect([best.hasEnded, best.read()]).toEqual([true, placed]);
});

test('copies of a single part lie in a regular pattern', () => {
  const heart = Array.from({ length: 40 }, (_, corner) => {
    const angle = (corner * Math.PI) / 20;
    const y = 13 * Math.cos(angle) - 5 * Math.cos(2 * angle) - 2 * Math.cos(3 * angle) - Math.cos(4 * angle);
    return { x: Math.sin(angle) ** 3 * 4, y: -y / 4 };
  });
  const sheet = { parts: [{ outline: heart, quantity: 200, turns: [0, 180] }], bin: rectangle(0, 0, 120, 80), gap };
  // In straight rows there would be room for 140.
  expect(search({ ...sheet, placed: [] }, 5, 0).read().length).toBeGreaterThan(150);
});

const strip = rectangle(0, 0, 60, 7);
const card = [
  [5, 0],
  [15, 0],
  [20, 5],
  [20, 55],
  [15, 60],
  [5, 60],
  [0, 55],
  [0, 5],
].map(([x, y]) => ({ x: x!, y: y! }));

test.each<[string, Point[], quantity: number, width: number, height: number]>([
  ['strips, although one of their points is repeated', [strip[0]!, ...strip], 10, 74.6, 60.1],
  ['cards without sharp corners, which lie closer in shifted rows', card, 8, 120.501, 81.501],
])('copies that fill the sheet only when they are turned find their places: %s', (_, outline, quantity, ...size) => {
  const request = { parts: [{ outline, quantity, turns: [0, 90] }], bin: rectangle(0, 0, ...size), gap, placed: [] };
  expect(search(request, 100, 0).read()).toHaveLength(quantity);
});

test.each([1, 3])('a full sheet loses few of its copies to others that must stay: %i', (others) => {
  const other = { outline: rectangle(0, 0, 20, 15), quantity: 1, turns: [0, 90] };
  const parts = [{ outline: card, quantity: 48, turns: [0, 90] }, ...Array<typeof other>(others).fill(other)];
  const bin = rectangle(0, 0, 8 * 20 + 7 * gap + 0.01, 6 * 60 + 5 * gap + 0.01);
  const placed = [1, 2, 3].slice(0, others).map((part) => ({ part, turn: 0, x: 50, y: 50 + 16 * part }));
  const copies = search({ parts, bin, gap, placed }, 500, 0).read();
  expect(copies.filter(({ part }) => part > 0)).toHaveLength(others);
  expect(copies.length - others).toBeGreaterThan(43);
});

test('a pattern of small copies gives way to large ones that must stay', () => {
  const rows = (part: number, size: number, top: number, quantity: number): PackedCopy[] =>
    Array.from({ length: quantity }, (_, index) => {
      const inRow = 160 / size;
      return { part, turn: 0, x: (index % inRow) * size + 0.005, y: top + Math.floor(index / inRow) * size + 0.005 };
    });
  const parts = [10, 20].map((size, part) => {
    return { outline: rectangle(0, 0, size, size), quantity: [37, 10][part]!, turns: [0] };
  });
  const placed = [...rows(0, 10, 20, 32), ...rows(1, 20, 0, 8)];
  const best = search({ parts, bin: rectangle(0, 0, 160.01, 40.01), gap: 0, placed }, 500, 0);
  expect(best.read()).toHaveLength(placed.length);
});
