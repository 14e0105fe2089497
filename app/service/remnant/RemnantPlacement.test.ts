/*
 * Runs the placer on sample sheets and measures the outlines it returns with checkSheet. The
 * searches of the nesting library are wrapped in spies: most of the way they do their real work
 * and are at most counted, while the restart tests at the end script the answers for the next
 * position to force copies outside. One placer and one warning spy serve the whole run, so their
 * recorded calls are cleared before each test. The helper place() adds a check of its own, that no
 * copy gets lost or doubled.
 */
import { beforeEach, describe, expect, test, vi } from 'vitest';
import { findBestPositionXPriority, findNextPositionNearPlaced } from '../../lib/node-nofit/index.ts';
import type { Polygon } from '../../shared/geometry/polygon.ts';
import { copiesOf, GAP, layRows, sampleBin, shapes, silentLogger, units } from '../grid/sampleSheets.ts';
import { placedOutlines } from '../placement/records.ts';
import { checkSheet } from '../placement/sheetCheck.ts';
import { type RemnantOptions, RemnantPlacement } from './RemnantPlacement.ts';
import { extractRemnantFromAllPlacements, extractRemnantStraightLine } from './remnantBin.ts';

// The spies call through to the real searches until a test sets another implementation.
vi.mock(import('../../lib/node-nofit/index.ts'), async (original) => {
  const actual = await original();
  return {
    ...actual,
    findBestPositionXPriority: vi.fn(actual.findBestPositionXPriority),
    findNextPositionNearPlaced: vi.fn(actual.findNextPositionNearPlaced),
  };
});

const best = vi.mocked(findBestPositionXPriority);
const next = vi.mocked(findNextPositionNearPlaced);
const warn = vi.fn();
const placer = new RemnantPlacement({ spacing: GAP });
placer.setLogger({ ...silentLogger, warn });

const { bin, marks } = sampleBin();
const square = shapes.strip(40, 40);

/**
 * Placed and unplaced ids together must be 0 to count − 1, each exactly once. This also catches a
 * copy that a retry places but leaves among the unplaced.
 */
async function place(shape: Polygon, count: number, remnant: Polygon, options: RemnantOptions = {}) {
  const result = await placer.placePathsInRemnant(copiesOf(shape, count), remnant, null, options);
  const ids = [...result.placements[0]!, ...result.unplaced].map(({ id }) => id);
  expect(ids.sort((a, b) => a - b)).toEqual(Array.from({ length: count }, (_, id) => id));
  return { ...result, outlines: placedOutlines(result.placements[0]!) };
}

// Clears recorded calls but keeps implementations. The tests that replace one therefore come last,
// and each of them sets its own.
beforeEach(() => {
  vi.clearAllMocks();
});

describe('on a sheet with register marks, groups that follow the first', () => {
  // The second group has to fit completely, while the third is offered 150 copies to fill what
  // remains and may leave some over.
  test.each([
    ['hearts', 'letters', shapes.heart(40), 40, shapes.letterL(30), 60, shapes.circle(24), 150],
    ['letters', 'hearts', shapes.letterT(45), 55, shapes.heart(24), 90, shapes.letterL(30), 150],
    ['strips', 'circles', shapes.strip(120, 14), 25, shapes.circle(30), 60, shapes.strip(70, 12), 150],
    ['circles', 'strips', shapes.circle(50), 33, shapes.strip(190, 9), 20, shapes.heart(30), 150],
  ])('%s, then %s: fill what is left, a gap apart and clear of the marks', async (...job) => {
    const [, , first, firstCount, second, secondCount, third, thirdCount] = job;
    const rows = placedOutlines((await layRows(copiesOf(first, firstCount), bin)).placements[0]!);
    expect(rows).toHaveLength(firstCount);
    const remnant = extractRemnantStraightLine(bin, rows, GAP)!;
    const later = await place(second, secondCount, remnant, { externalExclusions: rows });
    expect(later.outlines).toHaveLength(secondCount);

    const placed = [...rows, ...later.outlines];
    const rest = extractRemnantFromAllPlacements(bin, placed, GAP)!;
    // The third group has to keep clear of both earlier ones, so their outlines go in together and
    // the remnant is cut anew from the whole bin.
    const last = await place(third, thirdCount, rest, { externalExclusions: placed, groupIndex: 3 });
    for (const [outlines, area] of [
      [later.outlines, remnant],
      [last.outlines, rest],
    ] as const) {
      // Each group is measured against the remnant it was given, where only rounding is tolerated;
      // the check of the whole sheet below allows for the simplified outline too.
      const report = checkSheet(outlines, area);
      expect(report).toMatchObject({ overlap: 0, outside: 0 });
      expect(report.smallestGap).toBeGreaterThan(GAP - 1e-5);
    }
    // The remnant's outline is simplified by up to 0.02.
    const sheet = checkSheet([...placed, ...last.outlines], bin, marks);
    expect(Math.min(sheet.smallestGap, sheet.markGap)).toBeGreaterThan(GAP - 0.021);
    expect(sheet.yield).toBeGreaterThan(0.45);
  });
});

// Both runs are started before either is awaited. They can share the placer because each call
// builds a remnant of its own.
test('moving copies closer together makes room for more', async () => {
  const rows = placedOutlines((await layRows(copiesOf(shapes.strip(170, 17), 10), bin)).placements[0]!);
  const remnant = extractRemnantStraightLine(bin, rows, GAP)!;
  // Only later groups are pushed together and then offered the room this makes.
  const [loose, tight] = [1, 2].map((groupIndex) => place(shapes.letterL(50), 150, remnant, { groupIndex }));
  expect((await tight!).outlines.length).toBeGreaterThan((await loose!).outlines.length);
});

// Group 1 ends after the refinement, so no retry adds to these counts. The last column is a lower
// bound, not the exact number.
test.each([
  ['closed up', shapes.letterT(30), 22],
  ['where they are found', shapes.letterL(50), 11],
])('when not all fit, copies stay as more of them do: %s', async (_name, shape, least) => {
  const { outlines } = await place(shape, 60, shapes.strip(247, 71), { padding: 1, groupIndex: 1 });
  expect(outlines.length).toBeGreaterThanOrEqual(least);
});

// A part 60 high cannot stand in a strip 50 high. Copies 0 and 1 are given up singly, which leaves
// 8 of 10 for the warning, and those 8 start no search of their own in the main loop.
test('a part that fits nowhere is tried for two copies and once again at the end', async () => {
  const remnant = shapes.strip(100, 50);
  const { placements, fitness, unplaced, area } = await place(shapes.strip(60, 60), 10, remnant);
  expect([placements, fitness, unplaced.length]).toEqual([[[]], Number.POSITIVE_INFINITY, 10]);
  expect(area).toBeCloseTo(units(100) * units(50));
  expect([best.mock.calls.length, next.mock.calls.length]).toEqual([4, 1]);
  expect(warn).toHaveBeenCalledWith(expect.stringMatching(/^Remnant full .* remaining 8 parts as unplaced$/));
});

test('other work has its turn while copies are placed', async () => {
  let now = 0;
  // Each reading of the clock is 100 ms after the one before, so the pauses see time pass without
  // the test having to wait.
  const clock = vi.spyOn(performance, 'now').mockImplementation(() => (now += 100));
  const done: string[] = [];
  const placing = place(square, 3, bin, { groupIndex: 1 }).then(() => done.push('placed'));
  // Runs only in a later turn of the event loop; promises that merely resolve in between would not
  // let it go first.
  setImmediate(() => done.push('other work'));
  await placing;
  clock.mockRestore();
  expect(done).toEqual(['other work', 'placed']);
});

test('no copies are an empty answer', async () => {
  expect(await placer.placePathsInRemnant([], square, null)).toMatchObject({ placements: [[]], unplaced: [] });
});

describe('when copies end up outside the remnant', () => {
  const outside = { valid: true, x: 1e4, y: 1e4, rotation: 0 };
  const nothing = { valid: false, x: 0, y: 0, rotation: 0 };
  const sheet = shapes.strip(300, 300);

  // In each run copies 1 and 2 get no position nearby and are placed by the full scan, which
  // resets the count of failures. Copy 3 then lands outside and causes a restart. After four
  // restarts the fifth run keeps its three copies.
  test('restarts come to an end, even if each goes like the one before', async () => {
    // One copy is placed by a search of the whole remnant, which makes the next restart look like the first.
    next.mockImplementation(({ placed }) => (placed.length < 3 ? nothing : outside));
    const { outlines } = await place(square, 8, sheet, { groupIndex: 1 });
    expect(outlines).toHaveLength(3);
    expect(warn).toHaveBeenCalledWith(expect.stringContaining('restart limit'));
  });

  // The first run places five copies and the second only two before one lands outside again. That
  // second restart brings the failure count to its limit, so the third run places nothing and the
  // five come back.
  test('a restart that places fewer copies is undone', async () => {
    let restarted = false;
    next.mockImplementation(({ placed }) => {
      if (placed.length < (restarted ? 2 : 5)) return { ...outside, x: 1 + placed.length * (units(40) + GAP), y: 1 };
      restarted = true;
      return outside;
    });
    const { placements, unplaced } = await place(square, 8, sheet, { groupIndex: 1 });
    expect(placements[0]!.map(({ id }) => id)).toEqual([0, 1, 2, 3, 4]);
    expect(unplaced.map(({ id }) => id)).toEqual([5, 6, 7]);
  });
});
