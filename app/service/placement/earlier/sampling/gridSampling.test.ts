/*
 * Runs grid sampling with both sources of positions and measures the sheets that come out. The
 * place helper rebuilds the outlines from the returned placements instead of taking them from the
 * placer, so a wrong offset or turn shows up as an overlap or a lost gap. Some tests fill a sheet
 * and ask for a least number of copies; others pin down exact positions or what is left unplaced.
 */
import { expect, test } from 'vitest';
import {
  type BinPolygon,
  getPolygonBounds,
  rotatePolygon,
  translatePolygon,
} from '../../../../shared/geometry/polygon.ts';
import { copiesOf, GAP, sampleBin, shapes, silentLogger } from '../../../grid/sampleSheets.ts';
import { rectangle as box } from '../../../groupflow/sampleJob.ts';
import type { PlacementPath } from '../../records.ts';
import { checkSheet } from '../../sheetCheck.ts';
import { edgeCandidates } from './edgeCandidates.ts';
import { type GridSamplingOptions, placePathsGridSampling } from './gridSampling.ts';
import { rowCandidates } from './rowCandidates.ts';

async function place(
  paths: PlacementPath[],
  bin: BinPolygon | null,
  options: GridSamplingOptions = {},
  candidatesFor = rowCandidates,
) {
  const placer = { config: { spacing: GAP }, logger: silentLogger };
  const result = await placePathsGridSampling(paths, bin, options, placer, candidatesFor);
  // Turned first and moved afterwards, as the placer does, since x and y apply to the turned
  // polygon. The id serves as index into paths, so tests that look at outlines need ids that match
  // the positions in the list.
  const outlines = (result?.placements[0] ?? []).map(({ id, x, y, rotation }) => {
    return translatePolygon(rotatePolygon(paths[id]!.polygon, rotation), x, y);
  });
  return { result, outlines, boxes: outlines.map(getPolygonBounds) };
}

test.each([
  ['hearts', shapes.heart(40), [], rowCandidates, 45],
  ['letters, clear of earlier parts', shapes.letterT(45), [box(60, 20, 40, 30)], rowCandidates, 45],
  ['hearts, by the earlier positions', shapes.heart(40), [], edgeCandidates, 45],
  ['letters, below earlier parts', shapes.letterT(45), [box(60, 20, 40, 3)], edgeCandidates, 35],
])('%s fill a sheet with register marks, a gap apart', async (_name, shape, earlier, candidatesFor, least) => {
  const { bin } = sampleBin();
  const { outlines, result } = await place(copiesOf(shape, 60), bin, { externalExclusions: earlier }, candidatesFor);
  // Without the earlier parts, because copies keep a gap from each other but not from exclusions.
  // Those are checked for overlap alone, further down.
  const { smallestGap, overlap } = checkSheet(outlines, bin);
  expect(smallestGap).toBeGreaterThan(GAP - 0.01);
  expect(overlap).toBe(0);
  expect(checkSheet([...outlines, ...earlier], bin).overlap).toBeLessThan(0.01);
  expect(result!.unplaced.length + outlines.length).toBe(60);
  expect(outlines.length).toBeGreaterThan(least);
});

test.each([rowCandidates, edgeCandidates])(
  'rows are filled to the right before a new one begins below',
  async (candidatesFor) => {
    const { boxes, result } = await place(copiesOf(box(20, 10), 6, [0]), box(70, 36), { padding: 2 }, candidatesFor);
    const places = boxes.map(({ minX, minY }) => [Math.round(minX), Math.round(minY)]);
    // The third copy ends at 66, and a fourth would need 68 + 20 = 88 of 70. The new row starts at
    // 2 + 10 + 2 = 14, right at the bin's edge, as no gap is kept from it.
    expect(places).toEqual([
      [2, 2],
      [24, 2],
      [46, 2],
      [0, 14],
      [22, 14],
      [44, 14],
    ]);
    expect(result!.fitness).toBeCloseTo(1 + 66 / (70 * 36), 2);
  },
);

test('copies that fit nowhere, or have no rotation to try, are unplaced; no bin is no answer', async () => {
  // The first is longer than the bin in either direction. The second allows only 45 degrees, which
  // the default angle step of 90 filters out, so it is never tried at all. The third fits, which
  // shows that a failure does not stop the run.
  const paths = [...copiesOf(box(90, 10), 1), ...copiesOf(box(10, 10), 1, [45]), ...copiesOf(box(10, 10), 1)];
  const { result } = await place(paths, box(50, 50));
  expect(result!.unplaced).toEqual(paths.slice(0, 2));
  expect((await place(paths, null)).result).toBeNull();
  expect((await place([], box(50, 50))).result).toMatchObject({ placements: [[]], fitness: 1, area: 2500 });
});

test('up to a hundredth of a copy may lie outside a bin that is no rectangle', async () => {
  // An L of area 600 in a box of 800, so three quarters full and below the share at which a bin
  // counts as a rectangle.
  const step = [...box(40, 20).slice(0, 2), { x: 40, y: 10 }, { x: 20, y: 10 }, { x: 20, y: 20 }, { x: 0, y: 20 }];
  const placed = async (height: number) =>
    (await place(copiesOf(box(36, height), 1, [0]), step, { padding: 0 })).outlines;
  // In the corner, a strip 16 wide hangs out below y 10. At height 10.1 that is 1.6 of 363.6,
  // under a hundredth; at 10.6 it is 9.6 of 381.6, about 2.5 percent.
  expect([(await placed(10.1)).length, (await placed(10.6)).length]).toEqual([1, 0]);
});
