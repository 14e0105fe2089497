/*
 * Checks the no-fit polygon and the inner fit against a direct test of the shapes themselves, on
 * many random pairs, and then on a few plain cases with known results. For each pair, `probes`
 * picks positions around the calculated regions, and `compare` asks both the regions and the plain
 * geometry about each, throwing where they differ. The counts in `seen` add up over all pairs of a
 * test, so that it can't pass on positions of one kind alone.
 */
import { expect, test } from 'vitest';
import { calculateIFP, calculateNFP, type Point, type Polygon } from './index.ts';
import {
  contains,
  edgesCross,
  extent,
  movedTo,
  overlap,
  randomFrom,
  rectangle,
  shapes,
  toSegment,
} from './testGeometry.ts';

const rings = (regions: Polygon[]): Polygon[] => regions.flatMap((ring) => [ring, ...(ring.children ?? [])]);

/** Points just beside every edge of the answer, where a wrong answer shows first, and some anywhere around. */
function probes(regions: Polygon[], random: () => number): Point[] {
  const beside = rings(regions).flatMap((ring) =>
    ring.flatMap((a, i) => {
      const b = ring[(i + 1) % ring.length]!;
      const length = Math.hypot(b.x - a.x, b.y - a.y);
      const along = random();
      // The edge's direction turned by a right angle, 2e-5 long; added and subtracted, it gives
      // one point on either side.
      const [nx, ny] = [((b.y - a.y) / length) * 2e-5, ((a.x - b.x) / length) * 2e-5];
      const [x, y] = [a.x + along * (b.x - a.x), a.y + along * (b.y - a.y)];
      // On very short edges the offset could land beyond a neighbouring edge, and for a length of
      // 0 it isn't a number.
      return length > 1e-3
        ? [
            { x: x + nx, y: y + ny },
            { x: x - nx, y: y - ny },
          ]
        : [];
    }),
  );
  return [...beside, ...Array.from({ length: 40 }, () => ({ x: random() * 60 - 30, y: random() * 60 - 30 }))];
}

const nearEdge = (regions: Polygon[], p: Point, distance: number) =>
  rings(regions).some((ring) => ring.some((a, i) => toSegment(p, a, ring[(i + 1) % ring.length]!) < distance));

/**
 * Even and odd: a point in a hole lies in the outer ring and in the child, which makes 2, so it is
 * outside.
 */
const inRegions = (regions: Polygon[], p: Point) => rings(regions).filter((ring) => contains(ring, p)).length % 2 === 1;

/** Compares an answer with the truth beside all its edges and anywhere around; counts what it saw of each kind. */
function compare(answer: Polygon[], truth: (p: Point) => boolean, random: () => number, seen: [number, number]): void {
  for (const p of probes(answer, random)) {
    // A probe is 2e-5 from its own edge and passes, unless another edge runs closer, where
    // rounding could decide the answer.
    if (nearEdge(answer, p, 1e-5)) continue;
    const said = inRegions(answer, p);
    seen[said ? 1 : 0]++;
    if (said !== truth(p)) throw new Error(`says ${said} at ${p.x}, ${p.y}`);
  }
}

test('the no-fit polygon says overlap exactly where the parts overlap', () => {
  const random = randomFrom(7);
  const names = Object.keys(shapes);
  const seen: [number, number] = [0, 0];
  for (let pair = 0; pair < 1500; pair++) {
    // Sixteen pairs in a row go through all combinations of the first four shapes: pair 6 takes
    // names 2 and 1.
    const [nameA, nameB] = [names[pair % 4]!, names[(pair >> 2) % 4]!];
    const A = shapes[nameA]!(random);
    const B = shapes[nameB]!(random);
    const holed = pair % 3 === 0 ? A : B;
    // The hole stays only if it lies wholly within the outline; corners inside aren't enough, as a
    // notch may still cut through it.
    holed.children = [rectangle(-2, -2, 4, 3)].filter(
      (hole) => hole.every((p) => contains(holed, p)) && !edgesCross(holed, hole),
    );
    try {
      compare(calculateNFP({ A, B }), (p) => overlap(A, movedTo(B, p)), random, seen);
    } catch (error) {
      throw new Error(`pair ${pair} (${nameA}, ${nameB})`, { cause: error });
    }
  }
  expect(Math.min(...seen)).toBeGreaterThan(15000);
});

test('the inner fit holds exactly the positions inside the bin and off its children', () => {
  const random = randomFrom(11);
  const seen: [number, number] = [0, 0];
  const bins = [shapes['bay']!, shapes['jagged']!, shapes['comb']!, () => rectangle(-10, -10, 20, 12)];
  for (let pair = 0; pair < 1000; pair++) {
    const A = bins[pair % 4]!(random).map(({ x, y }) => ({ x: x * 3, y: y * 3 })) as Polygon;
    const B = shapes[pair & 4 ? 'small' : 'jagged']!(random).map(({ x, y }) => ({ x: x / 2, y: y / 2 }));
    A.children = pair & 8 ? [rectangle(random() * 20, random() * 20, 4, 4), rectangle(-9, -9, 4, 30)] : [];
    const truth = (p: Point) => {
      const part = movedTo(B, p);
      // When no edges cross, the part is wholly inside or wholly outside, so one of its points
      // decides.
      const outside = edgesCross(A, part) || !contains(A, part[0]!);
      return !outside && !A.children?.some((child) => overlap(child, part));
    };
    compare(calculateIFP({ A, B }), truth, random, seen);
  }
  expect(Math.min(...seen)).toBeGreaterThan(5000);
});

test('plain cases come out to the digit', () => {
  const square = rectangle(0, 0, 10, 10);
  const sheet = rectangle(0, 0, 100, 50);
  const summary = (regions: Polygon[]) => {
    const { minX, minY, maxX, maxY } = extent(regions.flat());
    return [regions.length, regions.flat().length, minX, minY, maxX, maxY];
  };
  expect(summary(calculateNFP({ A: square, B: square }))).toEqual([1, 4, -10, -10, 10, 10]);
  expect(summary(calculateIFP({ A: sheet, B: rectangle(0, 0, 10, 20) }))).toEqual([1, 4, 0, 0, 90, 30]);
  // A part as high as the sheet can still slide along it: the region is flat, with a height of 0,
  // but not dropped.
  expect(summary(calculateIFP({ A: sheet, B: rectangle(0, 0, 10, 50) }))).toEqual([1, 4, 0, 0, 90, 0]);
  expect(calculateIFP({ A: sheet, B: rectangle(0, 0, 10, 50.01) })).toEqual([]);
  // An outline that crosses itself counts as all that it encloses: here two triangles, tip to tip.
  const hourglass = [
    { x: 0, y: 0 },
    { x: 10, y: 10 },
    { x: 0, y: 10 },
    { x: 10, y: 0 },
  ];
  const around = calculateNFP({ A: hourglass, B: rectangle(0, 0, 1, 1) });
  // The unit square at 4.5, 2 and at 4.5, 8 lies in a triangle; at 1, 5 it is left of the tips and
  // free.
  const overlaps = [2, 8, 5].map((y, i) => inRegions(around, { x: i === 2 ? 1 : 4.5, y }));
  expect(overlaps).toEqual([true, true, false]);
  expect(() => calculateNFP({ A: square.slice(2), B: square })).toThrow('Polygon A needs at least 3 points, got 2');
  expect(() => calculateNFP({ A: [...square, { x: Number.NaN, y: 5 }], B: square })).toThrow('without a place');
});
