/*
 * Runs `nfpPlacePathsC2` on whole sheets and judges the answers with the plain geometry of
 * `testGeometry.ts`. The first test sends the same parts with and without precomputed polygons,
 * moves each placed outline by its offset and measures it against the others, the bin and the
 * marks. The other two use rectangles, whose positions and counts can be worked out by hand. Ids
 * equal the index in `paths`, which is what lets a placement be traced back to its polygon.
 */
import { expect, test } from 'vitest';
import { calculateIFP, calculateNFP, nfpPlacePathsC2, type Polygon, type SheetRequest } from './index.ts';
import { distance, extent, liesInside, randomFrom, rectangle, shapes } from './testGeometry.ts';

const config = { spacing: 0.5, maxConsecutiveFailures: 10, timeoutMs: 0, useBinAspectScore: false };

/** Parts of all shapes, three copies each, with everything a caller may have computed before. */
function mixedSheet(bin: Polygon, given: boolean): SheetRequest {
  const random = randomFrom(9);
  // The four generators take turns, so each appears three times, with other random numbers. The
  // seed is fixed, so both rounds of the test get the same parts.
  const kinds = Array.from({ length: 12 }, (_, i) => Object.values(shapes)[i % 4]!(random));
  const paths = kinds.flatMap((polygon, k) =>
    [0, 1, 2].map((copy) => ({ polygon, id: k * 3 + copy, rotation: 0, source: `part ${k}` })),
  );
  const binChildren = bin.children ?? [];
  const request = { paths, binPolygon: bin, binChildren, nfpCache: [], ifpCache: [], config };
  if (!given) return request;
  // Copies share source and rotation, so a polygon given for the first copy (ids 0, 3, 6 and so
  // on) serves all three.
  return {
    ...request,
    // Only one half of the pairs: the other follows from it.
    nfpCache: paths.flatMap((a) =>
      paths
        .filter((b) => b.id >= a.id && b.id % 3 === 0 && a.id % 3 === 0)
        .map((b) => ({
          A: a.id,
          B: b.id,
          Arotation: 0,
          Brotation: 0,
          nfp: calculateNFP({ A: a.polygon, B: b.polygon }),
        })),
    ),
    ifpCache: kinds.map((B, k) => ({ source: `part ${k}`, rotation: 0, ifp: calculateIFP({ A: bin, B }) })),
  };
}

const sheets: [string, Polygon][] = [
  ['a plain sheet', rectangle(0, 0, 110, 70)],
  [
    'a sheet with marks',
    Object.assign(rectangle(5, 5, 110, 70), { children: [rectangle(20, 20, 4, 4), rectangle(5, 40, 30, 2)] }),
  ],
  [
    'what an earlier group left',
    [
      { x: 0, y: 30 },
      { x: 60, y: 30 },
      { x: 60, y: 0 },
      { x: 130, y: 0 },
      { x: 130, y: 70 },
      { x: 0, y: 70 },
    ],
  ],
];

test.each(sheets)('mixed parts fill %s without overlap and keep the gap', (_, bin) => {
  for (const given of [false, true]) {
    const request = mixedSheet(bin, given);
    const answer = nfpPlacePathsC2(request);
    const outlines = answer.placements.map(({ id, x, y }) =>
      request.paths[id]!.polygon.map((p) => ({ x: p.x + x, y: p.y + y })),
    );
    expect(answer.numPlaced).toBe(outlines.length);
    expect(answer.numPlaced + answer.numUnplaced).toBe(36);
    expect(answer.numPlaced).toBeGreaterThan(28);
    // `distance` stops measuring at 1, well above the gap of 0.5. The 1e-9 only allows for
    // rounding in the sums.
    outlines.forEach((outline, i) => {
      expect(liesInside(outline, bin)).toBe(true);
      for (const other of [...outlines.slice(0, i), ...(bin.children ?? [])]) {
        expect(distance(outline, other, 1)).toBeGreaterThan(0.5 - 1e-9);
      }
    });
    // A second run on the same request must find the same places, so neither run may leave
    // anything behind that changes the result.
    expect(nfpPlacePathsC2(request)).toEqual({ ...answer, durationMs: expect.any(Number) });
  }
});

test('columns are filled from the left; a wide sheet of stickers in rows from the top', () => {
  const paths = Array.from({ length: 6 }, (_, id) => ({
    polygon: rectangle(3, 3, 10, 10),
    id,
    rotation: 0,
    source: 'a',
  }));
  const sheet = { paths, binPolygon: rectangle(0, 0, 80, 31.5), binChildren: [], nfpCache: [], ifpCache: [] };
  const used = (useBinAspectScore: boolean) => {
    const answer = nfpPlacePathsC2({ ...sheet, config: { ...config, useBinAspectScore } });
    // The polygon's far corner is at 3 + 10 = 13, so offset plus 13 is where the placed square
    // ends.
    const { maxX, maxY } = extent(answer.placements.map(({ x, y }) => ({ x: x + 13, y: y + 13 })));
    return [Math.round(maxX * 10) / 10, Math.round(maxY * 10) / 10];
  };
  // Three squares and two gaps make a column of 31, which fits into 31.5; two columns are 10 + 0.5
  // + 10 = 20.5 wide.
  expect(used(false)).toEqual([20.5, 31]);
  // All six fit into one row: 6 × 10 + 5 × 0.5 = 62.5, below 80.
  expect(used(true)).toEqual([62.5, 10]);
});

test('copies that find no room do not keep smaller parts off the sheet', () => {
  const large = Array.from({ length: 30 }, (_, id) => ({
    polygon: rectangle(0, 0, 40, 40),
    id,
    rotation: 0,
    source: 'a',
  }));
  const small = { polygon: rectangle(0, 0, 5, 5), id: 30, rotation: 0, source: 'b' };
  const bin = { binPolygon: rectangle(0, 0, 50, 50), binChildren: [], nfpCache: [], ifpCache: [] };
  const answer = nfpPlacePathsC2({ paths: [...large, small], ...bin, config });
  // The second large copy fails and marks its kind as out. The other 28 are skipped without
  // counting as failures, so the limit of 10 is not reached and part 30 gets its turn.
  expect(answer.placements.map(({ id }) => id)).toEqual([0, 30]);
  // With 29 parts left over the fitness is about 1 + 40 / 2500 + 58, against 1 + 40 / 2500 when
  // both parts are placed.
  expect(answer.fitness).toBeGreaterThan(nfpPlacePathsC2({ paths: [large[0]!, small], ...bin, config }).fitness);
});
