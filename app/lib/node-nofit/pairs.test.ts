import { expect, test } from 'vitest';
import { calculateIFP, calculateNFP, type Point, type Polygon } from './index.ts';

const rectangle = (x: number, y: number, w: number, h: number): Polygon => [
  { x, y },
  { x: x + w, y },
  { x: x + w, y: y + h },
  { x, y: y + h },
];

/** The same random numbers in every run. */
function randomFrom(seed: number): () => number {
  let state = seed;
  return () => {
    state = (Math.imul(state, 1664525) + 1013904223) | 0;
    return (state >>> 0) / 2 ** 32;
  };
}

const shapes: Record<string, (random: () => number) => Polygon> = {
  jagged(random) {
    const corners = 5 + Math.floor(random() * 30);
    const spread = random();
    return Array.from({ length: corners }, (_, i) => {
      const angle = (i / corners) * 2 * Math.PI;
      const radius = 4 + 8 * (1 - spread * random());
      return { x: radius * Math.cos(angle), y: radius * Math.sin(angle) };
    });
  },
  // Whole numbers make edges run along each other and points meet, as with real rectangles.
  comb(random) {
    const whole = (most: number) => 1 + Math.floor(random() * most);
    const points: Polygon = [{ x: 0, y: 0 }];
    let x = 0;
    for (let tooth = whole(4); tooth > 0; tooth--) {
      const depth = whole(8);
      const width = whole(3);
      points.push({ x, y: -depth }, { x: x + width, y: -depth }, { x: x + width, y: 0 });
      x += width + whole(3);
      points.push({ x, y: 0 });
    }
    return [...points, { x, y: 2 }, { x: 0, y: 2 }];
  },
  // A bay behind a gap that many parts fit into but not through.
  bay(random) {
    const gap = 1 + random() * 3;
    const wall = 1 + random();
    const size = 8 + random() * 8;
    const middle = size / 2;
    return [
      { x: 0, y: 0 },
      { x: middle - gap / 2, y: 0 },
      { x: middle - gap / 2, y: wall },
      { x: wall, y: wall },
      { x: wall, y: size - wall },
      { x: size - wall, y: size - wall },
      { x: size - wall, y: wall },
      { x: middle + gap / 2, y: wall },
      { x: middle + gap / 2, y: 0 },
      { x: size, y: 0 },
      { x: size, y: size },
      { x: 0, y: size },
    ];
  },
  small(random) {
    return [
      { x: 0, y: 0 },
      { x: 1 + random() * 3, y: random() },
      { x: random() * 2, y: 1 + random() * 3 },
    ];
  },
};

function contains(polygon: Point[], p: Point): boolean {
  let inside = false;
  polygon.forEach((a, i) => {
    const b = polygon[(i + 1) % polygon.length]!;
    if (a.y > p.y !== b.y > p.y && p.x < ((b.x - a.x) * (p.y - a.y)) / (b.y - a.y) + a.x) inside = !inside;
  });
  return inside;
}

const side = (a: Point, b: Point, p: Point) => (b.x - a.x) * (p.y - a.y) - (b.y - a.y) * (p.x - a.x);

function edgesCross(a: Point[], b: Point[]): boolean {
  return a.some((p, i) => {
    const q = a[(i + 1) % a.length]!;
    return b.some((r, j) => {
      const s = b[(j + 1) % b.length]!;
      return side(p, q, r) > 0 !== side(p, q, s) > 0 && side(r, s, p) > 0 !== side(r, s, q) > 0;
    });
  });
}

function overlap(a: Polygon, b: Polygon): boolean {
  const outlines = (polygon: Polygon): Point[][] => [polygon, ...(polygon.children ?? [])];
  const covers = (polygon: Polygon, p: Point) => outlines(polygon).filter((ring) => contains(ring, p)).length === 1;
  return (
    outlines(a).some((ringA) => outlines(b).some((ringB) => edgesCross(ringA, ringB))) ||
    covers(a, b[0]!) ||
    covers(b, a[0]!)
  );
}

const movedTo = (b: Polygon, p: Point): Polygon => {
  const move = (ring: Point[]) => ring.map(({ x, y }) => ({ x: x + p.x - b[0]!.x, y: y + p.y - b[0]!.y }));
  return Object.assign(move(b), { children: (b.children ?? []).map(move) });
};

const rings = (regions: Polygon[]): Polygon[] => regions.flatMap((ring) => [ring, ...(ring.children ?? [])]);

/** Points just beside every edge of the answer, where a wrong answer shows first, and some anywhere around. */
function probes(regions: Polygon[], random: () => number): Point[] {
  const beside = rings(regions).flatMap((ring) =>
    ring.flatMap((a, i) => {
      const b = ring[(i + 1) % ring.length]!;
      const length = Math.hypot(b.x - a.x, b.y - a.y);
      const along = random();
      const [nx, ny] = [((b.y - a.y) / length) * 2e-5, ((a.x - b.x) / length) * 2e-5];
      const [x, y] = [a.x + along * (b.x - a.x), a.y + along * (b.y - a.y)];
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
  rings(regions).some((ring) =>
    ring.some((a, i) => {
      const b = ring[(i + 1) % ring.length]!;
      const length2 = (b.x - a.x) ** 2 + (b.y - a.y) ** 2;
      const t = Math.min(1, Math.max(0, ((p.x - a.x) * (b.x - a.x) + (p.y - a.y) * (b.y - a.y)) / length2));
      return Math.hypot(p.x - a.x - t * (b.x - a.x), p.y - a.y - t * (b.y - a.y)) < distance;
    }),
  );

const inRegions = (regions: Polygon[], p: Point) => rings(regions).filter((ring) => contains(ring, p)).length % 2 === 1;

/** Compares an answer with the truth beside all its edges and anywhere around; counts what it saw of each kind. */
function compare(answer: Polygon[], truth: (p: Point) => boolean, random: () => number, seen: [number, number]): void {
  for (const p of probes(answer, random)) {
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
  for (let pair = 0; pair < 3000; pair++) {
    const [nameA, nameB] = [names[pair % 4]!, names[(pair >> 2) % 4]!];
    const A = shapes[nameA]!(random);
    const B = shapes[nameB]!(random);
    const holed = pair % 3 === 0 ? A : B;
    holed.children = [rectangle(-2, -2, 4, 3)].filter(
      (hole) => hole.every((p) => contains(holed, p)) && !edgesCross(holed, hole),
    );
    try {
      compare(calculateNFP({ A, B }), (p) => overlap(A, movedTo(B, p)), random, seen);
    } catch (error) {
      throw new Error(`pair ${pair} (${nameA}, ${nameB})`, { cause: error });
    }
  }
  expect(Math.min(...seen)).toBeGreaterThan(30000);
});

test('the inner fit holds exactly the positions inside the bin and off its children', () => {
  const random = randomFrom(11);
  const seen: [number, number] = [0, 0];
  const bins = [shapes['bay']!, shapes['jagged']!, shapes['comb']!, () => rectangle(-10, -10, 20, 12)];
  for (let pair = 0; pair < 2000; pair++) {
    const A = bins[pair % 4]!(random).map(({ x, y }) => ({ x: x * 3, y: y * 3 })) as Polygon;
    const B = shapes[pair & 4 ? 'small' : 'jagged']!(random).map(({ x, y }) => ({ x: x / 2, y: y / 2 }));
    A.children = pair & 8 ? [rectangle(random() * 20, random() * 20, 4, 4), rectangle(-9, -9, 4, 30)] : [];
    const truth = (p: Point) => {
      const part = movedTo(B, p);
      const outside = edgesCross(A, part) || !contains(A, part[0]!);
      return !outside && !A.children?.some((child) => overlap(child, part));
    };
    compare(calculateIFP({ A, B }), truth, random, seen);
  }
  expect(Math.min(...seen)).toBeGreaterThan(10000);
});

test('plain cases come out to the digit', () => {
  const square = rectangle(0, 0, 10, 10);
  const sheet = rectangle(0, 0, 100, 50);
  const extent = (regions: Polygon[]) => {
    const points = regions.flat();
    const [xs, ys] = [points.map((p) => p.x), points.map((p) => p.y)];
    return [regions.length, points.length, Math.min(...xs), Math.min(...ys), Math.max(...xs), Math.max(...ys)];
  };
  expect(extent(calculateNFP({ A: square, B: square }))).toEqual([1, 4, -10, -10, 10, 10]);
  expect(extent(calculateIFP({ A: sheet, B: rectangle(0, 0, 10, 20) }))).toEqual([1, 4, 0, 0, 90, 30]);
  expect(extent(calculateIFP({ A: sheet, B: rectangle(0, 0, 10, 50) }))).toEqual([1, 4, 0, 0, 90, 0]);
  expect(calculateIFP({ A: sheet, B: rectangle(0, 0, 10, 50.01) })).toEqual([]);
  expect(() => calculateNFP({ A: square.slice(2), B: square })).toThrow('Polygon A needs at least 3 points, got 2');
});
