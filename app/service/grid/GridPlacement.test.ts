/*
 * Lays sample shapes on a bin with notches for register marks and measures the finished sheets. A
 * shared check looks for overlaps, gaps that are too small and copies lost or doubled, then hands
 * back how many were placed, so that a test can also ask for a density. Other cases store copies
 * by hand to see the bad ones removed, or give parts and bins that allow no layout. The bin is
 * built once and shared.
 */
import { expect, test } from 'vitest';
import { getPolygonBounds, type Polygon, translatePolygon } from '../../shared/geometry/polygon.ts';
import { placedOutlines } from '../placement/records.ts';
import { checkSheet } from '../placement/sheetCheck.ts';
import { RowSheet } from './RowSheet.ts';
import type { RowPlacementResult } from './rowRecords.ts';
import { copiesOf, GAP, layRows, sampleBin, shapes, silentLogger, units } from './sampleSheets.ts';
import { rowResult } from './sheetResult.ts';
import { ThreePhaseState } from './ThreePhaseState.ts';
import { turned } from './turnedPart.ts';

const { bin, marks } = sampleBin();
/** A notch has straight sides, which let parts a hair's breadth closer to the mark than its corners do. */
const MARK_GAP = GAP - 0.02;

function expectSound({ placements, unplaced }: RowPlacementResult, copies: number, exclusions: Polygon[] = []) {
  const [placed = []] = placements;
  const outlines = placedOutlines(placed);
  // Earlier parts are measured together with the new copies, so a gap to one of them counts like a
  // gap between two copies.
  const report = checkSheet([...outlines, ...exclusions], bin, marks);
  expect(report).toMatchObject({ overlap: 0, outside: 0 });
  expect(report.smallestGap).toBeGreaterThan(GAP - 1e-5);
  expect(report.markGap).toBeGreaterThan(MARK_GAP);
  // Sorted, the ids must run from 0 to copies - 1, so a copy that is lost, or both placed and
  // unplaced, fails here.
  const ids = [...placed, ...unplaced].map(({ id }) => id).sort((a, b) => a - b);
  expect(ids).toEqual(Array.from({ length: copies }, (_, id) => id));
  return { placed: placed.length, yield: report.yield };
}

/** How many copies a sheet takes when each has a box of its own. */
function inBoxes(shape: Polygon): number {
  const room = getPolygonBounds(bin);
  const { width, height } = getPolygonBounds(shape);
  // A row of n copies needs n widths but only n - 1 gaps, hence the one gap added to the room: 100
  // of room, a width of 30 and a gap of 5 give floor(105 / 35) = 3, and 3 × 30 + 2 × 5 is just
  // 100.
  return Math.floor((room.width + GAP) / (width + GAP)) * Math.floor((room.height + GAP) / (height + GAP));
}

test.each([
  ['circles', shapes.circle(25), 300, 1],
  ['small circles', shapes.circle(23), 400, 0.98],
  ['squares down to the lower marks', shapes.strip(37, 37), 200, 0.98],
  ['hearts', shapes.heart(30), 300, 1.1],
  ['letters that reach into each other', shapes.letterT(40), 300, 1.2],
  ['triangles that make squares in pairs', shapes.triangle(34), 300, 1.6],
  ['small letters', shapes.letterL(22), 300, 0],
  ['strips as long as the sheet', shapes.strip(585, 9), 60, 0.9],
  ['three strips in a row', shapes.strip(180, 12), 100, 0.95],
  ['upright strips', shapes.strip(8, 120), 300, 0.98],
  ['twenty large hearts', shapes.heart(95), 20, 0],
])('%s lie in rows, a gap apart and clear of the register marks', async (_name, shape, copies, timesBoxes) => {
  const sheet = expectSound(await layRows(copiesOf(shape, copies), bin), copies);
  // A factor of 0 asks for every copy to be placed. Any other is a multiple of the box count: 1.2
  // with 96 boxes asks for at least floor(115.2) = 115.
  expect(sheet.placed).toBeGreaterThanOrEqual(timesBoxes ? Math.floor(timesBoxes * inBoxes(shape)) : copies);
});

test('rows after the first repeat how its copies reach into each other', async () => {
  const { placements } = await layRows(copiesOf(shapes.heart(30), 120), bin);
  const row = (wanted: number) => {
    const copies = placements[0]!.filter(({ rowNumber }) => rowNumber === wanted);
    // The x of a placement is the shift of its polygon, not its left edge, and minX can change
    // with the rotation.
    const lefts = copies.map(({ x, polygon }) => x + getPolygonBounds(polygon).minX);
    return copies.map(({ rotation }, at) => `${rotation}° at ${(lefts[at]! - lefts[0]!).toFixed(3)}`);
  };
  // The first row has less room: it starts and ends beside a register mark.
  expect(row(2).slice(0, row(1).length)).toEqual(row(1));
  expect(row(3)).toEqual(row(2));
  expect(new Set(placements[0]!.map(({ rotation }) => rotation))).toEqual(new Set([0, 180]));
});

// Group 1 tries to open each new row at the bin's left edge, later groups where a scan finds room,
// so both ways have to avoid the same hearts.
test.each([1, 2])('group %i keeps clear of the parts of earlier groups', async (groupIndex) => {
  const earlier = placedOutlines((await layRows(copiesOf(shapes.heart(95), 9), bin)).placements[0]!);
  const options = { externalExclusions: earlier, groupIndex };
  const result = await layRows(copiesOf(shapes.letterL(40), 150), bin, options);
  expect(expectSound(result, 150, earlier).placed).toBeGreaterThan(80);
});

test('a copy that has to pass an earlier part does not end on a register mark', async () => {
  const earlier = translatePolygon(shapes.strip(484, 60), units(62), units(5));
  // A copy that meets the strip jumps to the right end of its box plus the padding, and that
  // landing place must be tested against the notches again.
  const result = await layRows(copiesOf(shapes.strip(40, 40), 3), bin, {
    externalExclusions: [earlier],
    groupIndex: 2,
  });
  expect(expectSound(result, 3, [earlier]).placed).toBe(3);
});

test('what reaches into a notch for a mark, or out of the bin, is taken out again', () => {
  const { minX, minY } = getPolygonBounds(bin);
  const sheet = new RowSheet(bin, getPolygonBounds(bin), [], GAP, silentLogger);
  const state = new ThreePhaseState(sheet, 1);
  const places = [
    [minX, minY],
    [minX, 20],
    [minX - 0.001, 40],
  ] as const;
  // Storing checks nothing, so even impossible places get onto the sheet; only the result sorts
  // them out.
  for (const [id, [x, y]] of places.entries()) {
    const [path] = copiesOf(shapes.strip(40, 40), 1);
    state.store({ part: turned({ ...path!, id }, 0), x, y });
  }
  const { placements, unplaced, fitness } = rowResult(state, 4, silentLogger);
  expect(placements).toMatchObject([[{ id: 1 }]]);
  expect(unplaced).toMatchObject([{ id: 0 }, { id: 2 }]);
  expect(fitness).toBeCloseTo(1 + units(40) / sheet.binArea + 2 * 3);
});

test('what fits only when turned is turned; what fits nowhere is unplaced', async () => {
  const upright = await layRows(copiesOf(shapes.strip(20, 450), 1, [0, 90]), bin);
  expect(upright.placements[0]).toMatchObject([{ rotation: 90 }]);
  expectSound(upright, 1);

  // Without a place for the first copy the others are not tried, and the whole job comes back
  // unplaced.
  const tooLarge = await layRows(copiesOf(shapes.strip(20, 450), 1, [0]), bin);
  expect(tooLarge).toMatchObject({ placements: [[]], fitness: Number.POSITIVE_INFINITY, unplaced: [{ id: 0 }] });
  const manyTooHigh = await layRows(copiesOf(shapes.strip(20, 391), 5), bin);
  expect(manyTooHigh).toMatchObject({ placements: [[]] });
  expect(manyTooHigh.unplaced).toHaveLength(5);

  expect(await layRows([], bin)).toMatchObject({ placements: [[]], unplaced: [] });
  // Null stands for a missing bin alone; an empty job still yields one empty sheet.
  expect(await layRows(copiesOf(shapes.circle(20), 1), [])).toBeNull();
});
