/*
 * Runs the earlier no-fit placer on squares whose arrangement is known in advance, and measures
 * the sheets it returns with `checkSheet` instead of relying on exact positions. The helper builds
 * the parts, their no-fit polygons and the bin, then turns the offsets in the result back into
 * outlines for that check.
 */
import { expect, test } from 'vitest';
import { calculateNFP } from '../../../lib/node-nofit/index.ts';
import { translatePolygon } from '../../../shared/geometry/polygon.ts';
import { silentLogger } from '../../grid/sampleSheets.ts';
import { rectangle } from '../../groupflow/sampleJob.ts';
import { nfpKey } from '../nfpCache.ts';
import { checkSheet } from '../sheetCheck.ts';
import { PlacementAlgorithm } from './PlacementAlgorithm.ts';

/** Squares of side 10 with their no-fit polygons; the last part is larger than any sheet. */
async function fill(copies: number, spacing: number) {
  const front = new PlacementAlgorithm({ spacing });
  front.setLogger(silentLogger);
  const square = rectangle(10, 10);
  const paths = Array.from({ length: copies }, (_, id) => ({ id, polygon: square, source: 'square' }));
  const nofit = calculateNFP({ A: square, B: square });
  // Every ordered pair of ids needs its own key, also a copy with itself. All the keys share one
  // no-fit polygon since the squares are alike.
  const keys = paths.flatMap(({ id: A }) =>
    paths.map(({ id: B }) => nfpKey({ A, B, inside: false, Arotation: 0, Brotation: 0 })),
  );
  // Two squares and a gap take 10 + 1 + 10 = 21 of the 25, a third would need 32, so a sheet holds
  // four.
  const bin = rectangle(25, 25, 0, 5);
  const tooLarge = { id: copies, polygon: rectangle(30, 30) };
  const result = (await front.placePaths_ORIGINAL(
    [...paths, tooLarge],
    bin,
    new Map(keys.map((key) => [key, nofit])),
  ))!;
  const sheets = result.placements.map((sheet) => sheet.map(({ x, y }) => translatePolygon(square, x, y)));
  return { result, reports: sheets.map((outlines) => checkSheet(outlines, bin)) };
}

test('what finds no room on one sheet goes on the next', async () => {
  const { result, reports } = await fill(6, 1);
  expect(result.placements.map((sheet) => sheet.map(({ id }) => id))).toEqual([
    [0, 1, 2, 3],
    [4, 5],
  ]);
  for (const report of reports) {
    expect(report).toMatchObject({ overlap: 0, outside: 0 });
    // Slightly below the gap of 1, to allow for coordinates being rounded.
    expect(report.smallestGap).toBeGreaterThan(0.999);
  }
  // The first copy of a sheet has no `nfp` key at all, as nothing was there to block it.
  expect(result.placements[0]!.map(({ nfp }) => nfp?.length)).toEqual([undefined, 1, 1, 1]);
  expect(result.unplaced.map(({ id }) => id)).toEqual([6]);
  // Three sheets were opened, the last in vain; copies stand above one another before they take more width.
  expect(result.fitness).toBeCloseTo(3 + (21 + 10) / 625 + 2, 5);
});

test('without copies there is no sheet, without a bin no answer', async () => {
  const front = new PlacementAlgorithm();
  front.setLogger(silentLogger);
  // An empty list never opens a sheet, so the fitness stays 0, but the bin's area is still
  // reported.
  const nothing = { placements: [], fitness: 0, unplaced: [], area: 100 };
  expect(await front.placePaths_ORIGINAL([], rectangle(10, 10), new Map())).toEqual(nothing);
  expect(await front.placePaths_ORIGINAL([], null, new Map())).toBeNull();
});
