/*
 * Checks the operations that place, lift, turn and relocate parts, mostly on rectangles and a
 * triangle whose answers can be worked out by hand. Tests in a group spread a shared config and
 * override single fields, so a change to it reaches several of them. Expected numbers come from
 * obstacle edges plus padding; the bin's own edge asks for none, which is why parts can stand at
 * 0. Relocation is tried on random shapes instead and measured with separate geometry helpers.
 */
import { describe, expect, test } from 'vitest';
import {
  calculateGridPlacement,
  checkPolygonCollision,
  checkRowCandidates,
  findBestPairRotation,
  findNextPositionNearPlaced,
  findPositionStaircaseYScan,
  findPositionXFixedYPriority,
  optimizeRotationAtPosition,
  type Point,
  refineYPositionUpward,
  relocateRejectedPart,
  scanNewRowPosition,
} from './index.ts';
import { distance, liesInside, randomFrom, rectangle, shapes, standing } from './testGeometry.ts';

const sheet = rectangle(0, 0, 100, 60);
/** Its right angle is at the lower left; turned by 180 degrees it fits snugly beside itself. */
const wedge: Point[] = [
  { x: 0, y: 0 },
  { x: 10, y: 10 },
  { x: 0, y: 10 },
];
const counted = (points: Point[]) => ({ points, num_points: points.length });

test('parts collide when they come closer than the padding, not when they keep it exactly', () => {
  // Turned by 90 degrees, the first square covers 20 to 30 both ways: x and y name the upper left
  // corner of the turned outline's box, so the offset of 3 and 4 drops out.
  const square = rectangle(3, 4, 10, 10);
  // In the last pair the wedge is `poly2`; turned by 180 degrees, its slanted side passes the
  // square's corner (30, 20) at 1 / sqrt(2) = 0.71, more than the 0.5 asked.
  const at = (x: number, y: number, padding: number, poly2 = square, poly2Rotation = 0) =>
    checkPolygonCollision({
      ...{ poly1: square, poly1X: 20, poly1Y: 20, poly1Rotation: 90 },
      ...{ poly2, poly2X: x, poly2Y: y, poly2Rotation, padding },
    });
  expect(at(30, 20, 0)).toBe(false);
  expect(at(29.99, 20, 0)).toBe(true);
  // A billionth short of the padding still counts as keeping it, so rounding causes no collision.
  expect(at(32 - 1e-9, 20, 2)).toBe(false);
  expect(at(31.99, 20, 2)).toBe(true);
  // Corner to corner, the true distance counts: 2 * sqrt(2) = 2.83.
  expect([at(32, 32, 2.82), at(32, 32, 2.84)]).toEqual([false, true]);
  // The free half of the wedge's box lies towards the square, or away from it.
  expect([at(24, 13, 0.5, wedge, 180), at(24, 13, 0.5, wedge, 0)]).toEqual([false, true]);
});

describe('beside placed parts', () => {
  const config = { scanStep: 0.2, padding: 1, exclusionPadding: 1, rotations: [0] };
  const part = rectangle(0, 0, 10, 10);
  // The blocks leave a gap from x = 30 to 50; with a padding of 1 on both sides, a part 10 wide
  // can stand in it from 31 to 39.
  const scene = { part, bin: sheet, exclusions: [], placed: [rectangle(0, 0, 30, 10), rectangle(50, 0, 50, 30)] };
  const box = { binMinX: 0, binMaxX: 100, binMinY: 0, binMaxY: 60 };
  const near = {
    ...config,
    ...box,
    prevY: 0,
    prevMaxX: 30,
    prevRotation: 0,
    placedMinY: 0,
    placedMaxY: 30,
    tolerance: 10,
  };

  test('the next part goes into the row, and below it when told to begin lower', () => {
    expect(findNextPositionNearPlaced({ ...scene, config: near })).toMatchObject({
      valid: true,
      x: expect.closeTo(31, 5),
      y: expect.closeTo(0, 5),
    });
    const lower = { ...near, prevY: 1, placedMinY: 20 };
    expect(findNextPositionNearPlaced({ ...scene, config: lower })).toMatchObject({
      x: expect.closeTo(0, 5),
      y: expect.closeTo(20, 5),
    });
    // Infinity and -Infinity are the bounds of an empty set of parts; the height then comes from
    // prevY.
    const first = { ...near, prevY: 5, placedMinY: Infinity, placedMaxY: -Infinity };
    expect(findNextPositionNearPlaced({ ...scene, placed: [], config: first })).toMatchObject({
      valid: true,
      x: expect.closeTo(0, 5),
      y: expect.closeTo(5, 5),
    });
  });

  test('a part drawn to a line stands as near to it as its row allows', () => {
    const window = { ...config, minX: 0, maxX: 90, minY: 0, maxY: 60, scanDirection: -1 };
    // Height goes before nearness: x = 70 is free only from y = 31 on, so the part stays at 0 and
    // takes 50 - 1 - 10 = 39.
    expect(findPositionXFixedYPriority({ ...scene, config: { ...window, startX: 70 } })).toMatchObject({
      valid: true,
      x: expect.closeTo(39, 5),
      y: expect.closeTo(0, 5),
    });
    expect(findPositionXFixedYPriority({ ...scene, config: { ...window, startX: 70, minY: 40 } })).toMatchObject({
      x: 70,
      y: expect.closeTo(40, 5),
    });
  });

  test('another rotation lets a part move over at its height', () => {
    const placed = [standing(wedge, 0, 0)];
    const present = { currentX: 12, currentY: 1e-5, currentRotation: 0, scanDirection: -1, minX: 0, maxX: 12 };
    const answer = optimizeRotationAtPosition({
      ...scene,
      part: wedge,
      placed,
      config: { ...config, ...present, rotations: [0, 180] },
    });
    // The two slanted sides face each other at 45 degrees and are x / sqrt(2) apart, so a padding
    // of 1 allows x = sqrt(2) = 1.41.
    expect(answer).toMatchObject({ valid: true, rotation: 180, x: expect.closeTo(Math.SQRT2, 2) });
    // Here the part is the scene's square, and the only rotation on offer is its present one: the
    // answer is not valid, although the square could stand at 11.
    expect(optimizeRotationAtPosition({ ...scene, placed, config: { ...config, ...present } }).valid).toBe(false);
  });
});

describe('lifting a part', () => {
  const steps = { scanStep: 0.2, padding: 1, exclusionPadding: 1, rotation: 0 };
  const part = counted(rectangle(0, 0, 10, 10));
  const lift = (placed: Point[][]) => ({ part, binPoints: sheet, exclusions: [], placed: placed.map(counted) });

  test('it rises straight up between neighbours at exactly the padding, as far as there is room', () => {
    // The side blocks leave 31 - 19 = 12, exactly the part and its padding on both sides; the
    // third ends at 5, so the part can rise to 6.
    const placed = [rectangle(0, 0, 19, 40), rectangle(31, 0, 20, 40), rectangle(15, 0, 20, 5)];
    const config = { ...steps, currentX: 20, currentY: 45, minY: 1 };
    const lifted = refineYPositionUpward({ ...lift(placed), config });
    expect(lifted).toMatchObject({ valid: true, x: expect.closeTo(20, 5), improved: expect.closeTo(39, 4) });
    // Its caller checks no more: the padding must be there to the last digit.
    expect(lifted.y).toBeGreaterThanOrEqual(6);
    // Already at 6, the part has no rise left that counts.
    expect(refineYPositionUpward({ ...lift(placed), config: { ...config, currentY: 6 } }).valid).toBe(false);
  });

  test('it sidesteps what stands above it, by no more than it must', () => {
    const config = { ...steps, startX: 20, startY: 45, minX: 15, maxX: 25, minY: 1, maxY: 59 };
    // The block ends at 23, so x must be at least 24; up to 25 is allowed, but 24 is nearest to
    // startX. From there the way up to minY is free.
    const above = [rectangle(0, 10, 23, 5)];
    expect(findPositionStaircaseYScan({ ...lift(above), config })).toMatchObject({
      valid: true,
      x: expect.closeTo(24, 5),
      y: expect.closeTo(1, 5),
      improvedY: expect.closeTo(44, 5),
      movedX: expect.closeTo(4, 5),
    });
    // A wall across the whole sheet cannot be sidestepped: the part stops below it, at 15 + 1 =
    // 16.
    const wall = [rectangle(0, 10, 100, 5)];
    expect(findPositionStaircaseYScan({ ...lift(wall), config }).y).toBeCloseTo(16, 5);
  });
});

describe('rows', () => {
  const config = { scanStep: 0.2, padding: 2, rowY: 0, rowMaxY: 60, startX: 0, rotations: [0] };

  test('a row starts at the topmost free place, clear of exclusions and marks, also when the part just fits', () => {
    // Marks hang on the bin's point list as a property, hence the assignment onto an array. The
    // exclusion ends at 40, which with a padding of 2 gives x = 42.
    const bin = Object.assign(rectangle(0, 0, 100, 60), { children: [rectangle(0, 0, 5, 5)] });
    const scene = { part: rectangle(0, 0, 10, 10), bin, exclusions: [rectangle(0, 0, 40, 8)], placed: [] };
    expect(checkRowCandidates({ ...scene, config }).candidates[0]).toMatchObject({
      x: expect.closeTo(42, 5),
      y: expect.closeTo(0, 5),
    });
    // A part as large as the bin has a single point to stand on, and that must still be found.
    const full = { part: sheet, bin: sheet, exclusions: [], placed: [] };
    expect(checkRowCandidates({ ...full, config })).toMatchObject({ numValid: 1, candidates: [{ x: 0, y: 0 }] });
    expect(checkRowCandidates({ ...full, part: rectangle(0, 0, 100, 60.1), config })).toEqual({
      numValid: 0,
      numCandidates: 0,
      candidates: [],
    });
  });

  test('a part in the first row moves left into its neighbour and takes the other rotation', () => {
    const scene = { part: wedge, bin: sheet, exclusions: [], placed: [standing(wedge, 0, 0)] };
    // With rowMaxY equal to rowY the part cannot leave y = 0. Slanted sides 2 apart need x = 2 *
    // sqrt(2) = 2.83.
    const present = { ...config, rowMaxY: 0, startX: 12, rotations: [0, 180], prevRotation: 0 };
    const [best] = scanNewRowPosition({ ...scene, config: present }).candidates;
    expect(best).toMatchObject({ rotation: 180, y: expect.closeTo(0, 5), x: expect.closeTo(2 * Math.SQRT2, 1) });
    // Even without a neighbour to nest into, the rotation other than prevRotation comes first.
    expect(scanNewRowPosition({ ...scene, placed: [], config: present }).candidates[0]).toMatchObject({
      rotation: 180,
    });
  });

  test('two wedges are turned so that they make a square', () => {
    const request = { part1: wedge, part2: wedge, bin: sheet, rotations1: [0, 180], rotations2: [0, 180], padding: 0 };
    // Each wedge is half of a 10 by 10 square, so the turned one shares the box of the first; two
    // that stand alike would take a width of 20.
    expect(findBestPairRotation(request)).toEqual({
      valid: true,
      part1Rotation: 0,
      part2Rotation: 180,
      part2X: expect.closeTo(0, 4),
      totalWidth: expect.closeTo(10, 4),
    });
    expect(findBestPairRotation({ ...request, bin: rectangle(0, 0, 9, 9) }).valid).toBe(false);
  });
});

test('a rejected part moves to the nearest free place, or says that there is none', () => {
  // One seeded generator feeds all draws, so a draw added or removed changes the shapes that
  // follow.
  const random = randomFrom(3);
  let moved = 0;
  for (let round = 0; round < 40; round++) {
    const rejectedPolygon = shapes['jagged']!(random);
    const placed = [0, 1, 2, 3].map((i) => ({ polygon: shapes['bay']!(random), x: 10 + 20 * i, y: random() * 40 }));
    const exclusions = [rectangle(0, 50, 100, 10)];
    const place = { rejectedX: 15 + random() * 70, rejectedY: 15 + random() * 20 };
    const request = { rejectedPolygon, ...place, bin: sheet, placedParts: placed, exclusions, gap: 0.5, maxSteps: 50 };
    const answer = relocateRejectedPart(request);
    // Positions are plain offsets of the points as given here, not corners of a box.
    const at = (polygon: Point[], dx: number, dy: number) => polygon.map((p) => ({ x: p.x + dx, y: p.y + dy }));
    const others = [...exclusions, ...placed.map(({ polygon, x, y }) => at(polygon, x, y))];
    const isFree = (x: number, y: number, gap: number) => {
      const outline = at(rejectedPolygon, x, y);
      return liesInside(outline, sheet) && others.every((other) => distance(outline, other, 1) >= gap);
    };
    // A failure is held to mean that nothing is free within 25, which is gap times maxSteps (0.5 *
    // 50).
    const reach = answer.success ? Math.hypot(answer.dx, answer.dy) : 25;
    if (answer.success) expect(isFree(answer.x, answer.y, 0.5)).toBe(true);
    if (answer.success && reach > 0) moved++;
    // Samples the disc around the old place, just short of the answer's distance; 7 is a little
    // over a full turn. A part that did not have to move has no nearer place to look for.
    for (let i = 0; reach > 0 && i < 100; i++) {
      const [angle, radius] = [random() * 7, random() * reach * 0.99];
      const [x, y] = [place.rejectedX + radius * Math.cos(angle), place.rejectedY + radius * Math.sin(angle)];
      // Asking for slightly more than the gap of 0.5 keeps a place that is free by a hair from
      // failing the test.
      expect(isFree(x, y, 0.503), `round ${round}: a nearer place`).toBe(false);
    }
  }
  // Without this, answers that leave the part in place or give up could satisfy the loop.
  expect(moved).toBeGreaterThan(20);
  const lonely = { rejectedPolygon: sheet, rejectedX: 1, rejectedY: 0, bin: sheet, placedParts: [], exclusions: [] };
  expect(relocateRejectedPart({ ...lonely, gap: 1, maxSteps: 50 }).success).toBe(false);
});

test('parts are placed one after another until the bin is full', () => {
  const parts = Array.from({ length: 7 }, () => rectangle(0, 0, 29, 29));
  const answer = calculateGridPlacement({ parts, bin: sheet, exclusions: [], config: { padding: 1 } });
  // Three squares fit across (3 * 29 + 2 = 89) but not four, and two down (59 of 60): six in all.
  // The fourth therefore begins the second row, at y = 29 + 1.
  expect(answer).toMatchObject({ numPlaced: 6, numSkipped: 1 });
  expect(answer.placements[3]).toMatchObject({ index: 3, x: expect.closeTo(0, 4), y: expect.closeTo(30, 4) });
});
