/*
 * Checks the sampling methods of the earlier placement front with boxes small enough to work out
 * the results by hand. One front with a silent logger serves all tests, and methods that need a
 * gap get it as an argument. The groups follow the way a copy takes: positions are proposed, the
 * region already taken is measured, a place is accepted or refused, and its closeness to the
 * neighbours is scored. Throughout, y grows downwards, so a new row has the larger y. Several
 * expected values sit just on either side of a tolerance, so a changed tolerance shows up here
 * first.
 */
import { expect, test } from 'vitest';
import type { Path } from '../../../shared/geometry/path.ts';
import { type BinPolygon, getPolygonBounds, type Polygon } from '../../../shared/geometry/polygon.ts';
import { silentLogger } from '../../grid/sampleSheets.ts';
import { rectangle } from '../../groupflow/sampleJob.ts';
import { PlacementAlgorithm } from './PlacementAlgorithm.ts';

const front = new PlacementAlgorithm({ spacing: 2 });
front.setLogger(silentLogger);
/**
 * Takes the corner first and the size second, the reverse of `rectangle`, so that cases read as a
 * place and then an extent.
 */
const box = (x: number, y: number, width: number, height: number) => rectangle(width, height, x, y);
const bin = box(0, 0, 100, 60);
/**
 * The extra corner makes the bounds run from x -10 to 10 while the outline fills less than that,
 * so a check of bounds alone cannot decide whether a part is inside.
 */
const slanted = [...box(0, 0, 10, 10), { x: -10, y: 0 }];

/** Of a copy 20 wide and 10 high, with the present row at y 0 and up to 50 to the right. */
function candidates(padding: number, isFirst: boolean, exclusions: Polygon[] = [], reach = 50) {
  const size = getPolygonBounds(box(0, 0, 20, 10));
  // Right end, top and bottom of the present row, then the tallest part, which the method does not
  // read. For a first copy none of the four matters.
  const row = [reach, 0, 10, 10] as const;
  // Exclusions are passed on by the method only with this flag set; without it the cases with
  // earlier parts would run as if the sheet were empty.
  const isRemnant = exclusions.length > 0;
  const found = front.generateRowBasedCandidates(
    bin,
    size,
    getPolygonBounds(bin),
    ...row,
    padding,
    isFirst,
    [],
    [],
    isRemnant,
    exclusions,
  );
  return found.map(({ x, y, priority }) => [x, y, priority]);
}

test('a first copy is tried on a grid, under the parts of earlier groups where there are some', () => {
  expect(candidates(2, true).slice(0, 2)).toEqual([
    [2, 2, 0],
    [7, 2, 0],
  ]);
  expect(candidates(8, true).slice(0, 2)).toEqual([
    [8, 8, 0],
    [16, 8, 0],
  ]);
  // With steps of 45 the next column would start at 90 and end at 110, past the bin's 100, and the
  // next row would start below its 60, so one position remains.
  expect(candidates(45, true)).toEqual([[45, 45, 0]]);

  // The earlier part covers x 0 to 42: eight columns begin right under it, at 20 + 2; the grid below it fills the rest.
  const below = candidates(2, true, [box(0, 0, 42, 20)]);
  expect(below.slice(0, 2)).toEqual([
    [0, 22, 0],
    [0, 27, 0],
  ]);
  expect(below.filter(([x]) => x === 45)[0]).toEqual([45, 22, 1]);
});

test('a later copy is tried beside the last one, then along a new row', () => {
  const found = candidates(6, false);
  // Beside the last copy, x is 50 + 6 and a margin of 0.001; the new row starts at 10 + 6 and the
  // same margin. The third value ranks the place beside before the new row.
  expect(found.slice(0, 3)).toEqual([
    [56.001, 0, 1],
    [0, 16.001, 2],
    [3, 16.001, 2],
  ]);
  // Here 74 + 6.001 + 20 comes to 100.001, just past the bin, so the place beside the last copy
  // drops out. In the next case that copy would end at 76.001, less than 6 away from the part at
  // 80.
  expect(candidates(6, false, [], 74)[0]).toEqual([0, 16.001, 2]);
  // A corner of an earlier part within the gap is in the way.
  expect(candidates(6, false, [box(80, 0, 5, 5)])[0]).toEqual([0, 16.001, 2]);
});

test('earlier parts are told apart by rows', () => {
  const rows = (...bands: [number, number][]) =>
    front.analyzeExclusionZoneRows(bands.map(([top, bottom]) => box(0, top, 5, bottom - top)));
  // The third band shares only 2 with the first, yet joins through the second. Below, two bands
  // share exactly half their height, 5 of 10, and stay apart; the rows come back from top to
  // bottom although the lower one was given first.
  expect(rows([0, 10], [4, 14], [8, 18])).toEqual([{ minX: 0, maxX: 5, minY: 0, maxY: 18, partCount: 3 }]);
  expect(rows([5, 15], [0, 10]).map(({ minY, partCount }) => [minY, partCount])).toEqual([
    [0, 1],
    [5, 1],
  ]);
});

test('the region that copies take up can be measured', () => {
  const virtualBin = front.unionExclusionZones([
    box(0, 0, 100, 10),
    box(0, 10, 106, 10),
    box(0, 20, 103, 10).reverse(),
  ])!;
  const bounds = getPolygonBounds(bin);
  expect(front.getVirtualBinRightEdges(virtualBin)).toEqual([
    { x: 103, y: 15 },
    { x: 106, y: 15 },
  ]);
  // The band from 2 to 8 meets only the first box, so the wider ones below have no say. A band
  // beneath the whole region has no edge, hence null.
  expect(front.getVirtualBinRightEdgeAtY(virtualBin, 2, 8)).toBe(100);
  expect(front.getVirtualBinRightEdgeAtY(virtualBin, 40, 50)).toBeNull();
  expect(front.getVirtualBinRightEdge(virtualBin, bounds)).toHaveLength(31);

  const grown: Path[] = [];
  // The sign of the gap is dropped: the square from 20 to 30 grows by 2 on every side and spans 18
  // to 32.
  front.updateVirtualBin(grown, box(0, 0, 10, 10), { x: 20, y: 20 }, -2);
  expect(front.getVirtualBinBounds(grown)).toMatchObject({ minX: 18, minY: 18, maxX: 32, maxY: 32 });
  expect(front.getVirtualBinBounds([])).toBeNull();
});

test('a few positions around the copies placed say where the first point goes', () => {
  const part = box(-1, -1, 20, 10);
  const around = (placed: Polygon | null) =>
    front
      .generateGridCandidatesFast(
        part,
        getPolygonBounds(part),
        bin,
        getPolygonBounds(bin),
        [],
        placed && getPolygonBounds(placed),
        [],
        2,
        5,
        false,
      )
      .map(({ x, y }) => [x, y]);
  expect(around(null)).toEqual([[2, 2]]);
  // Beside the region x is its right edge, 40. Under it, y is 14 + 2, and five positions are
  // spread evenly from 2 to 78, the last being 100 - 20 - 2.
  expect(around(box(0, 0, 40, 14))).toEqual([
    [40, 0],
    [40, 2.5],
    [40, 5],
    [2, 16],
    [21, 16],
    [40, 16],
    [59, 16],
    [78, 16],
  ]);
});

test.each<[string, Polygon, boolean, { bin?: BinPolygon; taken?: Polygon[]; exclusions?: Polygon[] }]>([
  ['a little over the bin’s edge', box(80.05, 0, 20, 10), true, {}],
  ['too far over it', box(80.11, 0, 20, 10), false, {}],
  ['beside a copy', box(10, 0, 10, 10), true, { taken: [box(0, 0, 10, 10)] }],
  [
    'two slivers, each too small to count',
    box(10, 0, 10, 10),
    true,
    { taken: [box(0, 0, 10.006, 1), box(0, 9, 10.006, 1)] },
  ],
  ['a hair into a copy', box(10, 0, 10, 10), false, { taken: [box(0, 0, 10.006, 10)] }],
  ['on an earlier part', box(10, 0, 10, 10), false, { exclusions: [box(15, 5, 1, 1)] }],
  ['nearly all of it in a bin that is no rectangle', box(0, 0, 10, 10.05), true, { bin: slanted }],
  ['less of it', box(0, 0, 10, 10.2), false, { bin: slanted }],
])('a place is checked: %s', (_name, part, valid, { bin: shape = bin, taken = [], exclusions = [] }) => {
  // The copies are joined without a gap, so these cases measure bare contact. One sliver covers
  // 0.006 and passes, while the full-height strip covers 0.06 and is refused. The union can be
  // null, which stands for nothing taken.
  const virtualBin = front.unionExclusionZones(taken) ?? [];
  const checked = front.validatePlacementFast(
    part,
    { x: 0, y: 0 },
    shape,
    getPolygonBounds(shape),
    new Float64Array(),
    virtualBin,
    null,
    exclusions,
  );
  expect(checked).toBe(valid);
});

test('with a gap the least overlap counts, and slivers add up without one', () => {
  const overlap = (other: Polygon, gap: number) => front.polygonsOverlap(box(0, 0, 10, 10), 0, 0, other, 0, 0, gap);
  // An overlap of 0.0005 by 10 is let through, one of 0.002 by 10 is not. In the line below, the
  // boxes stand 2 apart: asking for 0.0001 more already fails, though the overlap is then only
  // 0.001 in area.
  expect([overlap(box(9.9995, 0, 5, 10), 0), overlap(box(9.998, 0, 5, 10), 0)]).toEqual([false, true]);
  expect([overlap(box(12, 0, 5, 10), 1.9999), overlap(box(12, 0, 5, 10), -2.0001)]).toEqual([false, true]);
});

test('the closer a copy is to its neighbours, the lower its score', () => {
  const score = (x: number) =>
    front.calculateInterlockingScore(box(0, 0, 10, 10), { x, y: 0 }, [{ polygon: box(0, 0, 10, 10), x: 0, y: 0 }], 2);
  expect([score(12), score(13)]).toEqual([5, 6]);
  expect(front.calculateInterlockingScore(bin, { x: 0, y: 0 }, [], 2)).toBe(0);
  // A neighbour without points gives the worst score there is, unlike an empty list of neighbours,
  // which gives 0.
  expect(front.calculateInterlockingScore(bin, { x: 0, y: 0 }, [{ polygon: [], x: 0, y: 0 }], 2)).toBe(Infinity);
});

test('what is no longer offered says so; clipping paths can be sent as plain records', async () => {
  await expect(front.placePathsTwoPhase()).rejects.toThrow('deprecated. Use placePathsThreePhase');
  expect(front._serializeClipperPaths([[{ X: 1, Y: 2, Z: 3 } as never]])).toEqual([[{ X: 1, Y: 2 }]]);
  expect(front._serializeClipperPaths(null)).toEqual([]);
});
