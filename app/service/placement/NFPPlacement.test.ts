/*
 * Tests the placer with the real native library, wrapped in a mock that records its requests and
 * can be made to fail for one call. The job function builds paths and a matching cache of no-fit
 * polygons, the placer turns them into placements, and checkSheet measures the result on the
 * sheet. Other tests look at what is passed to the native placer, at bins that are too small or
 * absent, and at the compaction and thinning helpers directly.
 */
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import { calculateIFP, calculateNFP, nfpPlacePathsC2 } from '../../lib/node-nofit/index.ts';
import { type Polygon, translatePolygon } from '../../shared/geometry/polygon.ts';
import { compactPlacements } from './compaction.ts';
import { NFPPlacement } from './NFPPlacement.ts';
import { type NfpCache, nfpKey } from './nfpCache.ts';
import { thinnedOut } from './oneByOne.ts';
import type { PartPlacement, PlacementPath } from './records.ts';
import { checkSheet } from './sheetCheck.ts';

vi.mock(import('../../lib/node-nofit/index.ts'), async (original) => {
  const actual = await original();
  // The real function stays the default behind the mock, so a test that sets nothing up gets true
  // placements.
  return { ...actual, nfpPlacePathsC2: vi.fn(actual.nfpPlacePathsC2) };
});

const GAP = 0.6;
const polygon = (...points: [number, number][]): Polygon => points.map(([x, y]) => ({ x, y }));
const rectangle = (w: number, h: number) => polygon([0, 0], [w, 0], [w, h], [0, h]);
const sheet = rectangle(100, 70);
/** With a notch of depth 6 in its top edge, as a register mark leaves it. */
const notched = polygon([0, 0], [40, 0], [40, 6], [100, 6], [100, 70], [0, 70]);

/**
 * The radius swings three times around the outline: 6 with wave 0.25 runs between 4.5 and 7.5.
 * Without a wave it is a regular polygon, close to a circle.
 */
const round = (radius: number, wave: number, corners = 24): Polygon =>
  Array.from({ length: corners }, (_, index) => {
    const angle = (index / corners) * 2 * Math.PI;
    const r = radius * (1 + wave * Math.sin(3 * angle));
    return { x: r * Math.cos(angle), y: r * Math.sin(angle) };
  });
const shapes = [
  round(6, 0.25),
  round(4, 0),
  rectangle(9, 5),
  polygon([0, 0], [10, 0], [10, 3], [3, 3], [3, 9], [0, 9]),
  polygon([0, 0], [9, 2], [1, 8]),
  round(5, 0.35, 36),
];

/** Copies of the shapes in turn, with the no-fit polygons of every two of them. */
function job(count: number, bin: Polygon): { paths: PlacementPath[]; cache: NfpCache } {
  // With the first corner at the origin, the x and y of a placement say where that corner lies.
  const outlines = shapes.map((shape) => translatePolygon(shape, -shape[0]!.x, -shape[0]!.y));
  // Six ids in a row give the kinds 0, 5, 4, 3, 2, 1, so each shape comes once in every six parts.
  const kindOf = (id: number) => (id * 5) % outlines.length;
  const paths = Array.from({ length: count }, (_, id) => ({
    id,
    polygon: outlines[kindOf(id)]!,
    source: `part${kindOf(id)}_r0`,
  }));
  // Computed once for each pair of shapes. The cache entries of all copies then refer to the same
  // list, and by that identity the placer drops the repeated ones.
  const between = outlines.map((A) => outlines.map((B) => calculateNFP({ A, B })));
  const inside = outlines.map((B) => calculateIFP({ A: bin, B }));
  const rotations = { Arotation: 0, Brotation: 0 };
  const cache: NfpCache = new Map();
  for (const { id: B } of paths) {
    cache.set(nfpKey({ A: -1, B, inside: true, ...rotations }), inside[kindOf(B)]!);
    for (const { id: A } of paths) {
      if (A !== B) cache.set(nfpKey({ A, B, inside: false, ...rotations }), between[kindOf(A)]![kindOf(B)]!);
    }
  }
  return { paths, cache };
}

/**
 * Looks a path up by its id as an index, so ids must count from 0 in the order of the paths.
 */
const outlinesOf = (placements: readonly PartPlacement[], paths: readonly PlacementPath[]) =>
  placements.map(({ id, x, y }) => translatePolygon(paths[id]!.polygon, x, y));

beforeEach(() => {
  for (const channel of ['log', 'warn', 'error'] as const)
    vi.spyOn(console, channel).mockImplementation(() => undefined);
});
// Forgets the recorded calls, so that the first call a test reads is its own.
afterEach(() => vi.mocked(nfpPlacePathsC2).mockClear());

const placer = new NFPPlacement({ spacing: GAP });
const native = vi.mocked(nfpPlacePathsC2);
const fails = () => {
  throw new Error('no such luck');
};

describe.each([
  ['a sheet', sheet],
  ['a notched sheet', notched],
])('on %s', (_name, bin) => {
  test.each([
    ['the native placer', () => undefined],
    ['part by part when the native placer fails', () => native.mockImplementationOnce(fails)],
  ])('more parts than fit are placed without overlap and with their gap: %s', async (_how, prepare) => {
    const { paths, cache } = job(110, bin);
    prepare();
    const { placements, unplaced, area } = (await placer.placePaths(paths, bin, cache))!;
    const found = checkSheet(outlinesOf(placements[0]!, paths), bin);
    expect(found).toMatchObject({ overlap: 0, outside: 0 });
    // Simplified outlines may cost a hundredth of a unit.
    expect(found.smallestGap).toBeGreaterThan(GAP - 0.011);
    expect(found.yield).toBeGreaterThan(0.55);
    // Every id must turn up as placed or as unplaced; none may get lost.
    expect(new Set([...placements[0]!, ...unplaced].map(({ id }) => id)).size).toBe(110);
    expect(unplaced.length).toBeGreaterThan(0);
    // The notched sheet measures 7000 - 60 × 6 = 6640. Filling it 0.15 inside an outline 340 long
    // costs about 51 more, which still leaves it above this limit.
    expect(area).toBeGreaterThan(6500);
  });
});

test('the native placer gets each no-fit polygon once, and the parts in their order', async () => {
  const { paths, cache } = job(12, sheet);
  // An entry whose key cannot be read must be skipped, not counted or fatal.
  cache.set('no key', [sheet]);
  await placer.placePaths(paths, sheet, cache, { productType: 'Sticker' });
  const request = native.mock.calls[0]![0];
  // Twelve parts make 12 × 11 = 132 entries for pairs and 12 inner fits. Six shapes with two
  // copies each leave 6 × 6 = 36 distinct lists and 6 inner fits.
  expect([request.nfpCache.length, request.ifpCache.length]).toEqual([36, 6]);
  expect(request.config).toEqual({
    spacing: GAP,
    maxConsecutiveFailures: 10,
    timeoutMs: 30_000,
    useBinAspectScore: true,
  });
  // Largest area first, and equal areas keep their order: 0 and 6 are copies of the largest shape,
  // 1 and 7 of the next.
  expect(request.paths.slice(0, 4).map(({ id }) => id)).toEqual([0, 6, 1, 7]);

  // The notched sheet fills 6640 / 7000 = 0.95 of its box, below the limit of 0.98, so it counts
  // as concave. Only the rectangle of height 5 fits the notch depth of 6.
  await placer.placePaths(paths, notched, cache);
  const onNotched = native.mock.calls[1]![0];
  // What fits into the notch comes first. The bin is filled inside its outline, where the known inner fits do not hold.
  expect(onNotched.paths.map(({ source }) => source).slice(0, 3)).toEqual(['part2_r0', 'part2_r0', 'part0_r0']);
  // The distance is a quarter of the gap, 0.25 × 0.6 = 0.15, which moves the left edge from 0 to
  // there.
  expect([onNotched.ifpCache, Math.min(...onNotched.binPolygon.map(({ x }) => x))]).toEqual([[], 0.15]);
});

test('a part almost as wide as a notched sheet lies below the notch', async () => {
  // Drawn in by 0.15 on both sides the sheet is 99.7 wide, too narrow for 99.9. The part is placed
  // only because the placer tries again with the full outline; its height of 63 fits into the 64
  // below the notch.
  const paths = [{ id: 0, polygon: rectangle(99.9, 63), source: 'wide' }];
  const { placements } = (await placer.placePaths(paths, notched, new Map()))!;
  expect(checkSheet(outlinesOf(placements[0] ?? [], paths), notched)).toMatchObject({ overlap: 0, outside: 0 });
  expect(placements[0]).toHaveLength(1);
});

test('nothing that fits is an empty answer, and no bin is none', async () => {
  const { paths, cache } = job(3, rectangle(3, 3));
  expect(await placer.placePaths(paths, rectangle(3, 3), cache)).toMatchObject({ placements: [], area: 9 });
  // The way part by part must give the same empty list, with all three parts unplaced.
  native.mockImplementationOnce(fails);
  const { placements, fitness, unplaced } = (await placer.placePaths(paths, rectangle(3, 3), cache))!;
  expect([placements, fitness, unplaced.length]).toEqual([[], 7, 3]);
  // An empty outline ends the call before anything is placed.
  expect(await placer.placePaths(paths, [], cache)).toBeNull();
});

test('compaction closes gaps upward, then to the left, and keeps the list as it was', () => {
  const box = rectangle(10, 10);
  const paths = [0, 1, 2].map((id) => ({ id, polygon: box, rotation: 0, source: 'box' }));
  // No path has the id 7, so that record must stay where it is. The list is deliberately not in
  // order of position.
  const placements = [
    { id: 2, x: 30, y: 40, rotation: 0 },
    { id: 7, x: 50, y: 50, rotation: 0 },
    { id: 0, x: 1, y: 1, rotation: 0 },
    { id: 1, x: 30, y: 5, rotation: 0 },
  ];
  // toBe demands the same array: the records are moved in place. With a gap of 1, box 1 ends up at
  // x = 1 + 10 + 1 = 12 and box 2 at 12 + 10 + 1 = 23.
  expect(compactPlacements(placements, paths, rectangle(100, 100), new NFPPlacement({ spacing: 1 }))).toBe(placements);
  const rounded = placements.map(({ id, x, y }) => [id, Math.round(x * 10) / 10, Math.round(y * 10) / 10]);
  // One box goes up to the edge and left to the first, the next finds its column free and follows.
  expect(rounded).toEqual([
    [2, 23, 1],
    [7, 50, 50],
    [0, 1, 1],
    [1, 12, 1],
  ]);
});

test('a crowd of candidates is thinned out evenly, its last one kept', () => {
  const crowd = (count: number) => Array.from({ length: count }, (_, x) => ({ x, y: 0 }));
  // Every second of 399 runs from 0 to 398, which is 200 with the last one included. Every second
  // of 400 also stops at 398, so keeping 399 makes it 201.
  expect([200, 399, 400].map((count) => thinnedOut(crowd(count)).length)).toEqual([200, 200, 201]);
  expect(thinnedOut(crowd(400)).at(-1)!.x).toBe(399);
});
