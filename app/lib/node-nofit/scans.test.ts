/*
 * Places parts one after another with the scan and measures every answer again with separate
 * geometry helpers. Each accepted outline joins `placed` before the next call, so later answers
 * depend on earlier ones. The first test also compares each answer with a plain grid search; the
 * other two check only validity and distances, for outlines of many points and for one with a cut
 * of no width.
 */
import { expect, test } from 'vitest';
import { findBestPositionXPriority, type Point, type Polygon } from './index.ts';
import { distance, extent, liesInside, overlap, randomFrom, rectangle, shapes, standing } from './testGeometry.ts';

interface Place {
  x: number;
  y: number;
  rotation: number;
}

/**
 * Spans the same 28 by 20 box as the rectangular bin but lacks the upper right corner, so the same
 * limits serve both.
 */
const staircase: Point[] = [
  { x: 0, y: 0 },
  { x: 16, y: 0 },
  { x: 16, y: 6 },
  { x: 28, y: 6 },
  { x: 28, y: 20 },
  { x: 0, y: 20 },
];

/** Tries every position of a grid, row by row. */
function rasterScan(isFree: (place: Place) => boolean, rotations: number[], step: number): Place | null {
  for (let y = 0; y < 20; y += step) {
    for (let x = 0; x < 28; x += step) {
      for (const rotation of rotations) if (isFree({ x, y, rotation })) return { x, y, rotation };
    }
  }
  return null;
}

test('a scan finds what trying every position finds, or better, and keeps all distances', () => {
  const random = randomFrom(5);
  const step = 1;
  const seen = { found: 0, full: 0 };
  for (let sheet = 0; sheet < 20; sheet++) {
    const bin: Polygon = sheet % 2 ? rectangle(0, 0, 28, 20) : [...staircase];
    bin.children = sheet % 3 === 0 ? [rectangle(8, 8, 3, 2)] : [];
    const exclusions = sheet % 5 === 0 ? [rectangle(20, 14, 20, 2)] : [];
    const [padding, exclusionPadding] = [random(), random() * 2];
    // Sheet 3 gets [0], sheet 4 [0, 180] and sheet 5 all three.
    const rotations = [0, 180, 45].slice(0, 1 + (sheet % 3));
    const kinds = [
      shapes['jagged']!(random),
      shapes['bay']!(random),
      shapes['comb']!(random),
      shapes['small']!(random),
    ];
    const placed: Point[][] = [];
    for (let attempt = 0; attempt < 12; attempt++) {
      // Each of the four outlines returns three times a sheet as a new array, so copies can be
      // recognised only by their coordinates.
      const part = kinds[attempt % kinds.length]!.map(({ x, y }) => ({ x: x / 2, y: y / 2 }));
      const upright = new Map(
        rotations.map((rotation) => {
          const turned = standing(part, 0, 0, rotation);
          return [rotation, { turned, ...extent(turned) }];
        }),
      );
      // A `slack` of 1 asks for the exact distances, a larger one for more. The grid search uses
      // 1.005, so whatever it accepts should be open to the scan too.
      const keeps = ({ x, y, rotation }: Place, slack: number) => {
        const { turned, maxX, maxY } = upright.get(rotation)!;
        if (x + maxX > 28 || y + maxY > 20) return false;
        const outline = turned.map((p) => ({ x: p.x + x, y: p.y + y }));
        const isClear = (others: Point[][], least: number) =>
          others.every((other) => distance(outline, other, least) >= least);
        // Children need only stay free of overlap, because this scan keeps no padding from them.
        return (
          isClear(placed, padding * slack) &&
          isClear(exclusions, exclusionPadding * slack) &&
          !bin.children!.some((child) => overlap(child, outline)) &&
          liesInside(outline, bin)
        );
      };
      const answer = findBestPositionXPriority({
        part,
        bin,
        exclusions,
        placed,
        config: { scanStep: step, padding, exclusionPadding, rotations, startX: 0, maxX: 28, startY: 0, maxY: 20 },
      });
      // Beside sharp corners the scan keeps up to half a percent more than asked.
      const raster = rasterScan(
        (place) => keeps({ ...place, x: place.x + 2e-6, y: place.y + 2e-6 }, 1.005),
        rotations,
        step,
      );
      const label = `sheet ${sheet}, part ${attempt}: ${JSON.stringify({ answer, raster })}`;
      // No answer is right only if the stricter grid search fails too. The loop goes on, since a
      // later part of another form may still fit.
      if (!answer.valid) {
        expect(raster, label).toBeNull();
        seen.full++;
        continue;
      }
      expect(keeps(answer, 1), label).toBe(true);
      if (raster) {
        // Rows are one step high, and within a row further left beats higher. With the raster at
        // (10, 3), an answer at (9.2, 3.8) passes, while (10.5, 3.8) fails both conditions.
        const higher = answer.y <= raster.y;
        const leftInItsRow = answer.y <= raster.y + step + 1e-6 && answer.x <= raster.x + 1e-4;
        expect(higher || leftInItsRow, label).toBe(true);
      }
      placed.push(standing(part, answer.x, answer.y, answer.rotation));
      seen.found++;
    }
  }
  // Of 240 attempts enough must end each way, or one of the two branches above would go nearly
  // untested.
  expect(seen.found).toBeGreaterThan(100);
  expect(seen.full).toBeGreaterThan(15);
});

test('outlines of hundreds of points keep the padding too, and lose next to nothing of the room', () => {
  // The radius swings between 4 and 6, and 240 points are well over the 80 from which outlines may
  // be simplified.
  const flower = (petals: number): Point[] =>
    Array.from({ length: 240 }, (_, i) => {
      const angle = (i / 240) * 2 * Math.PI;
      const radius = 5 + Math.cos(petals * angle);
      return { x: radius * Math.cos(angle), y: radius * Math.sin(angle) };
    });
  const placed: Point[][] = [];
  const bin = rectangle(0, 0, 50, 40);
  const config = { scanStep: 0.2, padding: 0.5, rotations: [0, 30], startX: 0, maxX: 50, startY: 0, maxY: 40 };
  for (let i = 0; i < 16; i++) {
    const part = flower(3 + (i % 4));
    const answer = findBestPositionXPriority({ part, bin, exclusions: [], placed, config });
    if (!answer.valid) continue;
    const outline = standing(part, answer.x, answer.y, answer.rotation);
    const gaps = placed.map((other) => distance(outline, other, 1));
    expect(Math.min(1, ...gaps)).toBeGreaterThanOrEqual(0.5);
    // The first part has no neighbours, and the minimum of nothing is Infinity, which would fail
    // here.
    if (placed.length > 0) expect(Math.min(...gaps)).toBeLessThan(0.52);
    placed.push(outline);
  }
  expect(placed.length).toBeGreaterThan(8);
});

test('a cut that runs out of the part and back again keeps its distance like the rest of the outline', () => {
  // The last five points run from the left side out to x = -5 and back over the same points,
  // enclosing no area but widening the bounding box from 6 to 11.
  const part = [
    ...rectangle(0, 0, 6, 4),
    { x: 0, y: 2 },
    { x: -2, y: 1 },
    { x: -5, y: 1 },
    { x: -2, y: 1 },
    { x: 0, y: 2 },
  ];
  const placed: Point[][] = [];
  const config = { scanStep: 0.2, padding: 0.5, rotations: [0, 180], startX: 0, maxX: 40, startY: 0, maxY: 30 };
  for (let copy = 0; copy < 12; copy++) {
    const { valid, x, y, rotation } = findBestPositionXPriority({
      part,
      bin: rectangle(0, 0, 40, 30),
      exclusions: [],
      placed,
      config,
    });
    expect(valid).toBe(true);
    const outline = standing(part, x, y, rotation);
    for (const other of placed) expect(distance(outline, other, 1)).toBeGreaterThanOrEqual(0.5);
    placed.push(outline);
  }
});
