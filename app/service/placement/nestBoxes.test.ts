import { expect, test } from 'vitest';
import type { BoxNestOptions, PlacedSheetBox } from '../../shared/channels/index.ts';
import { isCovered, marksWithWhite, type RoundMark } from '../../shared/nest/registerMarks.ts';
import { copyId } from '../../shared/nest/sheetNesting.ts';
import { nestBoxes, parseSizeFromFilename, toJobOutItems } from './nestBoxes.ts';

const copies = (count: number, w: number, h: number) =>
  Array.from({ length: count }, (_, index) => ({ id: `${w}x${h}_${index + 1}`, w, h }));

test.each([
  { name: 'boxes may end at the edge', sheet: [100, 60], options: { padding: 10 }, boxes: copies(2, 45, 60), pages: 1 },
  {
    name: 'the sheet itself fits, whatever the gap',
    sheet: [100, 60],
    options: { padding: 10 },
    boxes: copies(1, 100, 60),
    pages: 1,
  },
  {
    name: 'three times 33.3 with gaps of 0.1 fill 100.1',
    sheet: [100.1, 50],
    options: { padding: 0.1 },
    boxes: copies(3, 33.3, 50),
    pages: 1,
  },
  {
    name: 'the margin counts on both sides',
    sheet: [100.2, 50.2],
    options: { margin: 0.1 },
    boxes: copies(1, 100, 50),
    pages: 1,
  },
  {
    name: 'a page measured in points fits a sheet of its own size',
    sheet: [297.0000833, 50],
    options: {},
    boxes: copies(1, 297.0000833, 50.00000000000001),
    pages: 1,
  },
  {
    name: 'a full sheet opens the next',
    sheet: [100, 60],
    options: { padding: 11 },
    boxes: copies(2, 45, 60),
    pages: 2,
  },
])('$name', ({ sheet: [width, height], options, boxes, pages }) => {
  const { stats, unplaced } = nestBoxes(boxes, width!, height!, { rotate: false, ...options });
  expect({ pages: stats.pageCount, unplaced }).toEqual({ pages, unplaced: [] });
});

test('boxes lie where the packer put them, to the millimetre', () => {
  const boxes = [
    { id: 'long', w: 100, h: 400, file: 'a.pdf' },
    { id: 'small', w: 50, h: 50 },
    { id: 'square', w: 200, h: 200 },
  ];
  const { pages, stats } = nestBoxes(boxes, 400, 220, { padding: 5, margin: 10 });
  // 380 × 200 are left within the margins: the long one goes first and must be turned, but even so is too long.
  expect(pages).toEqual([
    [
      { id: 'square', w: 200, h: 200, x: 10, y: 10 },
      { id: 'small', w: 50, h: 50, x: 215, y: 10 },
    ],
  ]);
  expect(stats).toEqual({ totalBoxes: 3, placedCount: 2, unplacedCount: 1, pageCount: 1, fillRates: [48.3] });
});

test('a box is turned only when it does not fit upright', () => {
  const { pages } = nestBoxes([...copies(1, 60, 40), ...copies(1, 30, 90)], 100, 70, { padding: 0, sort: false });
  expect(pages.map((page) => page.map(({ id, x, y, w, h, rotated }) => [id, x, y, w, h, rotated]))).toEqual([
    [
      ['60x40_1', 0, 0, 60, 40, undefined],
      ['30x90_1', 0, 40, 90, 30, true],
    ],
  ]);
  const upright = nestBoxes(copies(1, 30, 90), 100, 70, { rotate: false });
  expect(upright.unplaced).toEqual([{ id: '30x90_1', w: 30, h: 90, reason: 'too_large' }]);
});

test('boxes keep their gap on a mixed sheet and none is lost', () => {
  const boxes = Array.from({ length: 300 }, (_, i) => ({
    id: String(i),
    w: 20 + ((i * 37) % 60),
    h: 20.5 + ((i * 53) % 70),
  }));
  const { pages } = nestBoxes(boxes, 500, 700, { padding: 3, margin: 5 });
  expect(
    pages
      .flat()
      .map(({ id }) => id)
      .sort(),
  ).toEqual(boxes.map(({ id }) => id).sort());
  const apart = (a: (typeof pages)[0][0], b: (typeof pages)[0][0]) =>
    Math.max(b.x - (a.x + a.w), a.x - (b.x + b.w), b.y - (a.y + a.h), a.y - (b.y + b.h));
  const toEdge = pages.flat().map((box) => Math.min(box.x, box.y, 500 - box.x - box.w, 700 - box.y - box.h));
  const gaps = pages.flatMap((page) => page.flatMap((box, at) => page.slice(at + 1).map((other) => apart(box, other))));
  expect(Math.min(...toEdge)).toBeCloseTo(5, 6);
  expect(gaps.reduce((a, b) => Math.min(a, b))).toBeCloseTo(3, 6);
});

test.each([
  { name: 'straight rows without the box on it', boxes: copies(40, 18, 18), firstPage: 19 },
  { name: 'boxes around it', boxes: copies(3, 70, 60), firstPage: 1 },
  { name: 'rows that begin beside it or below', boxes: copies(5, 28, 42), firstPage: 5 },
])('a taken area stays free: $name', ({ boxes, firstPage }) => {
  const taken = [{ minX: -5, minY: -5, maxX: 5, maxY: 8 }];
  const { pages } = nestBoxes(boxes, 100, 80, { padding: 2, taken });
  expect(pages[0]).toHaveLength(firstPage);
  const { unplaced } = nestBoxes(boxes, 100, 80, { padding: 2, taken, mostSheets: 1 });
  expect(unplaced).toHaveLength(boxes.length - firstPage);
  expect(pages.flat()).toHaveLength(boxes.length);
  for (const { x, y } of pages.flat()) expect(Math.max(x - 5, y - 8)).toBeGreaterThanOrEqual(2);
});

const cornerMarks = ({ sheet: [width, height], whiteSize = 0 }: { sheet: [number, number]; whiteSize?: number }) =>
  marksWithWhite({ enabled: true }, { enabled: whiteSize > 0, size: whiteSize }, width, height);

const largeSheet: [number, number] = [1250, 2400];
const pressSheet: [number, number] = [320, 450];

test.each([
  { name: 'a full sheet of cards', sheet: largeSheet, boxes: copies(585, 90, 50) },
  { name: 'large ones among small ones', sheet: largeSheet, boxes: [...copies(9, 297, 420), ...copies(80, 85, 55)] },
  { name: 'ones that fill the height alone', sheet: pressSheet, boxes: copies(3, 90, 450) },
  {
    name: 'a page that leaves less than the gap',
    sheet: pressSheet,
    options: { padding: 10 },
    boxes: copies(1, 297, 420),
  },
  { name: 'the white beneath the marks', sheet: pressSheet, whiteSize: 12, boxes: copies(16, 70, 105) },
  { name: 'A4 with bleed, from mark to mark', sheet: pressSheet, boxes: copies(10, 303, 216) },
  { name: 'corners that pass by the round white', sheet: pressSheet, whiteSize: 12, boxes: copies(10, 301, 214) },
  { name: 'a gap larger than the marks', sheet: pressSheet, options: { padding: 10 }, boxes: copies(4, 148, 214) },
])('pages leave the marks free on as many sheets as without them: $name', ({ options, boxes, ...marked }) => {
  const marks = cornerMarks(marked);
  const pack = (more: BoxNestOptions) => nestBoxes(boxes, ...marked.sheet, { rotate: false, ...options, ...more });
  const { pages, stats, unplaced } = pack({ marks });
  expect([stats.pageCount, unplaced]).toEqual([pack({}).stats.pageCount, []]);
  const [width, height] = marked.sheet;
  const printed = [5, width - 5].flatMap((x) =>
    [5, height - 5].map((y): RoundMark => ({ centre: [x, y], radius: (marked.whiteSize ?? 5) / 2 })),
  );
  expect(printed.filter((mark) => pages.some((page) => isCovered(mark, page)))).toEqual([]);
});

test.each([
  { w: 97, h: 64, without: 36, beside: 34 },
  { w: 295, h: 46, without: 16, beside: 15 },
  { w: 90, h: 50, without: 42, beside: 42 },
])('where equal pages fill the sheet to its edges, the marks cost the fewest that they can: $w x $h', (format) => {
  const { w, h, without, beside } = format;
  const pack = (more: BoxNestOptions) =>
    nestBoxes([{ id: 'page', w, h, copies: 500 }], 600, 400, { rotate: false, mostSheets: 1, ...more });
  const marks = cornerMarks({ sheet: [600, 400] });
  expect([pack({}), pack({ marks })].map(({ stats }) => stats.placedCount)).toEqual([without, beside]);
});

test('a page as large as the sheet has its turn before endless small ones', () => {
  const boxes = [{ id: 'card', w: 90, h: 50, copies: 100_000 }, ...copies(1, 310, 448)];
  const { pages } = nestBoxes(boxes, ...pressSheet, {
    rotate: false,
    marks: cornerMarks({ sheet: pressSheet }),
    mostSheets: 2,
  });
  expect(pages.map(([first]) => first!.w)).toEqual([310, 90]);
});

test('pages stay where they were when a margin keeps them off the marks, near the corner when few, else in the middle', () => {
  const [sheetW, sheetH] = pressSheet;
  const marks = cornerMarks({ sheet: pressSheet });
  const inMargin = { margin: 8, padding: 4, rotate: false };
  const exactFit = copies(4, 150, 215);
  expect(nestBoxes(exactFit, sheetW, sheetH, { ...inMargin, marks })).toEqual(
    nestBoxes(exactFit, sheetW, sheetH, inMargin),
  );
  const [[card]] = nestBoxes(copies(1, 90, 50), sheetW, sheetH, { marks }).pages as [[PlacedSheetBox]];
  expect(card.x + card.y).toBeCloseTo(10.5, 6);
  const [[page]] = nestBoxes(copies(2, 303, 216), sheetW, sheetH, { marks }).pages as [[PlacedSheetBox]];
  expect([page.x, page.y]).toEqual([8.5, 7.5]);
  const [[large]] = nestBoxes(copies(1, 313, 443), sheetW, sheetH, { marks: marks.slice(0, 1) }).pages as [
    [PlacedSheetBox],
  ];
  expect([large.x, large.y]).toEqual([7, 7]);
});

test('only a page without any place beside the marks covers them, and the pages beside it none', () => {
  const marks = cornerMarks({ sheet: pressSheet });
  const boxes = [...copies(6, 50, 60), ...copies(2, 240, 448), ...copies(2, 310, 448)];
  const { pages, stats, unplaced } = nestBoxes(boxes, ...pressSheet, { rotate: false, marks, mostSheets: 3 });
  const covering = pages.map((page) => page.filter((box) => marks.some((mark) => isCovered(mark, [box]))));
  expect(covering.map((page) => page.map(({ id, x, y }) => [id, x, y]))).toEqual([[], [], [['310x448_1', 0, 0]]]);
  expect(pages.map((page) => page.length)).toEqual([7, 1, 1]);
  expect([stats.placedCount, unplaced.map(({ id }) => id)]).toEqual([9, ['310x448_2']]);
});

test('of a million copies only those are made that the wanted sheets hold, as if each were a box of its own', () => {
  const sizes = [
    { id: 'flyer', w: 148, h: 210, copies: 1_000_000 },
    { id: 'poster', w: 420, h: 594 },
    { id: 'card', w: 85, h: 55, copies: 300 },
    { id: 'leaflet', w: 148, h: 210, copies: 1 },
  ];
  const { pages, unplaced, stats } = nestBoxes(sizes, 1250, 2400, { mostSheets: 2 });
  const single = sizes.flatMap(({ copies = 1, ...box }) =>
    Array.from({ length: Math.min(copies, 300) }, (_, index) => ({ ...box, id: copyId(box.id, index + 1, copies) })),
  );
  const inOrder = { mostSheets: 2, sort: false };
  const [poster, card, leaflet, flyer] = ['poster', 'card', 'leaflet', 'flyer'].map((name) =>
    single.filter(({ id }) => id.startsWith(name)),
  );
  // The flyers would take both sheets: so they come last.
  expect(pages).toEqual(nestBoxes([...poster!, ...leaflet!, ...card!, ...flyer!], 1250, 2400, inOrder).pages);
  const placed = pages.flat().filter(({ id }) => id.startsWith('flyer')).length;
  expect(unplaced.map(({ id, copies }) => [id, copies])).toContainEqual(['flyer', 1_000_000 - placed]);
  expect(stats.totalBoxes).toBe(1_000_302);
  expect(stats.placedCount + stats.unplacedCount).toBe(stats.totalBoxes);
  expect(nestBoxes(sizes, 1250, 2400, { mostCopies: 1 }).stats.pageCount).toBe(1);
});

test('a size that is no number ends unplaced, without a reason and without an endless run', () => {
  const { unplaced, pages } = nestBoxes([{ id: 'odd', w: Number.NaN, h: 10 }, ...copies(1, 10, 10)], 100, 100);
  expect(unplaced.map(({ id, reason }) => [id, reason])).toEqual([['odd', undefined]]);
  expect(pages.flat()).toHaveLength(1);
});

test('sizes come from file names, items for the sheet PDF from placed boxes', () => {
  expect(parseSizeFromFilename('card_90.5mmx50MM_2.pdf')).toEqual({ w: 90.5, h: 50 });
  expect(parseSizeFromFilename('A 90mm×50mm')).toEqual({ w: 90, h: 50 });
  expect(parseSizeFromFilename('card 90 mm x 50 mm.pdf')).toBeNull();
  expect(toJobOutItems([{ id: 'a', w: 9, h: 5, x: 1.004, y: 2.006, rotated: true }])).toEqual([
    { file: 'a', x: 1, y: 2.01, w: 9, h: 5, rot: 90, anchor: 'TL' },
  ]);
});
