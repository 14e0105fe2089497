/*
 * Checks what room is left on a sheet of 100 × 60 by drawing it as rows of letters, so that the
 * expected results can be read as pictures. One table covers the cut by rows after the first
 * group, the other the staircase after later groups. The remaining tests take the cases that such
 * a coarse picture cannot show: merged steps, strips of a hair's width, notches in a detailed
 * outline and the thinning of points.
 */
import { expect, test } from 'vitest';
import { polygonArea } from '../../shared/geometry/polygon.ts';
import { sampleBin } from '../grid/sampleSheets.ts';
import { pointInPolygon } from './gapChecks.ts';
import { extractRemnantFromAllPlacements, extractRemnantStraightLine, skyline } from './remnantBin.ts';
import { simplifyPolygon } from './simplifyPolygon.ts';

type Box = [x: number, y: number, width: number, height: number];
const box = ([x, y, width, height]: Box) => [
  { x, y },
  { x: x + width, y },
  { x: x + width, y: y + height },
  { x, y: y + height },
];
const sheet = box([0, 0, 100, 60]);
/**
 * Each cut reaches this much further than the part: a box of 30 × 18 takes 31 × 19, which blanks
 * three columns in two rows of the map.
 */
const GAP = 1;

/** What of the sheet is free, as letters: one for every 10 × 10 units. */
function map(remnant: { x: number; y: number }[] | null): string[] {
  const cells = (row: number) =>
    Array.from({ length: 10 }, (_, column) => {
      // Samples the middle of a cell, so a cut that ends at 31 leaves the cell from 30 to 40 free.
      // No remnant gives dots alone.
      return remnant && pointInPolygon({ x: column * 10 + 5, y: row * 10 + 5 }, remnant) ? 'o' : '.';
    });
  return Array.from({ length: 6 }, (_, row) => cells(row).join(''));
}

// In the second case the lower row cuts up to x 49 and y 30, right from the top of the sheet, so
// five columns vanish in three rows although the upper row ends at 21.
test.each<[string, Box[], string[]]>([
  ['one row', [[0, 0, 30, 18]], ['...ooooooo', '...ooooooo', 'oooooooooo', 'oooooooooo', 'oooooooooo', 'oooooooooo']],
  [
    'a lower row that reaches further takes the room beside the upper one',
    [
      [0, 0, 20, 18],
      [0, 20, 48, 9],
    ],
    ['.....ooooo', '.....ooooo', '.....ooooo', 'oooooooooo', 'oooooooooo', 'oooooooooo'],
  ],
  [
    'nothing is left to the left of a row',
    [[50, 0, 9, 9]],
    ['......oooo', 'oooooooooo', 'oooooooooo', 'oooooooooo', 'oooooooooo', 'oooooooooo'],
  ],
  ['a full sheet', [[0, 0, 100, 60]], Array(6).fill('..........')],
  ['an empty sheet', [], Array(6).fill('oooooooooo')],
])('after the first group: %s', (_name, placed, expected) => {
  expect(map(extractRemnantStraightLine(sheet, placed.map(box), GAP))).toEqual(expected);
});

// In the last case the cut from 30 to 40 splits the sheet; the piece on the right is 60 wide, the
// one on the left 30, so only the right one is drawn.
test.each<[string, Box[], string[]]>([
  [
    'steps follow the lower edges',
    [
      [0, 0, 39, 18],
      [40, 0, 28, 38],
    ],
    ['.......ooo', '.......ooo', 'oooo...ooo', 'oooo...ooo', 'oooooooooo', 'oooooooooo'],
  ],
  [
    'a free stretch between parts of different height stays',
    [
      [0, 0, 29, 9],
      [61, 0, 39, 19],
    ],
    ['...ooo....', 'oooooo....', 'oooooooooo', 'oooooooooo', 'oooooooooo', 'oooooooooo'],
  ],
  ['of two pieces the larger one counts', [[31, 0, 8, 60]], Array(6).fill('....oooooo')],
])('after later groups: %s', (_name, placed, expected) => {
  expect(map(extractRemnantFromAllPlacements(sheet, placed.map(box), GAP))).toEqual(expected);
});

test('nearly level lower edges become one step, and the lowest counts', () => {
  const bottoms = (...edges: number[]) => {
    const boxes = edges.map((maxY, index) => ({ minX: index * 10, maxX: index * 10 + 10, minY: 0, maxY }));
    return skyline(boxes).map(({ maxY }) => maxY);
  };
  // A difference of exactly 0.5 stays two steps. In the last chain each edge is compared with the
  // merged step so far, so 10 and 11.2 end up together.
  expect([bottoms(10, 10.4), bottoms(10, 10.5), bottoms(10, 10.4, 10.8, 11.2)]).toEqual([[10.4], [10, 10.5], [11.2]]);
});

// With the gap added, 0.01 remains, less than the simplifying tolerance; the four corners must
// survive all the same.
test.each<[string, Box]>([
  ['right', [0, 0, 98.99, 60]],
  ['lower', [0, 0, 100, 58.99]],
])('a hair of room along the %s edge still is an outline', (_edge, placed) => {
  expect(extractRemnantStraightLine(sheet, [box(placed)], GAP)).toHaveLength(4);
  expect(extractRemnantFromAllPlacements(sheet, [box(placed)], GAP)).toHaveLength(4);
});

test('the notches of register marks stay in the remnant', () => {
  const { bin } = sampleBin();
  const remnant = extractRemnantStraightLine(bin, [box([1, 1, 100, 40])], GAP)!;
  // The cut ends at y 42, one gap below the box, so it cannot touch corners beyond 60.
  const whole = bin.filter(({ y }) => y > 60);
  expect(whole.length).toBeGreaterThan(10);
  // Simplifying may drop some corners, hence a share of them is asked for and not all.
  const kept = whole.filter((corner) => remnant.some(({ x, y }) => Math.hypot(x - corner.x, y - corner.y) < 0.02));
  expect(kept.length).toBeGreaterThan(whole.length / 2);
  expect(Math.abs(polygonArea(remnant))).toBeLessThan(Math.abs(polygonArea(bin)) - 101 * 40);
  expect(extractRemnantFromAllPlacements(bin, [], GAP)).toEqual(bin);
});

test('points near a line are dropped, its ends never', () => {
  const line = [0, 1, 2, 3].map((x) => ({ x, y: x === 1 ? 0.01 : 0 }));
  expect(simplifyPolygon(line, 0.05)).toEqual([line[0], line[3]]);
  expect(simplifyPolygon(line, 0.005)).toEqual(line);
  // Three points come back whole even at a tolerance far above their deviation.
  expect(simplifyPolygon(line.slice(0, 3), 5)).toHaveLength(3);
});
