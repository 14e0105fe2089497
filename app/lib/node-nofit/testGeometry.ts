// Plain geometry for the tests: slow, obvious, and sharing nothing with the code it judges.
import type { Point, Polygon } from './types.ts';

/**
 * Starts at (x, y), so that corner is the first point, to which no-fit positions refer.
 */
export const rectangle = (x: number, y: number, w: number, h: number): Polygon => [
  { x, y },
  { x: x + w, y },
  { x: x + w, y: y + h },
  { x, y: y + h },
];

/** The same random numbers in every run. */
export function randomFrom(seed: number): () => number {
  let state = seed;
  return () => {
    // `Math.imul` and `| 0` keep the state within 32 bits, so no precision is lost and the
    // sequence repeats exactly.
    state = (Math.imul(state, 1664525) + 1013904223) | 0;
    // Read as unsigned, the state gives a number from 0 up to but not including 1.
    return (state >>> 0) / 2 ** 32;
  };
}

/**
 * The order of the entries matters to tests that pick shapes by their index.
 */
export const shapes: Record<string, (random: () => number) => Polygon> = {
  jagged(random) {
    // From 5 to 34 corners. Their angles only increase, so the outline never crosses itself,
    // however much the radius jumps between 4 and 12.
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
    // A whole number from 1 to `most`.
    const whole = (most: number) => 1 + Math.floor(random() * most);
    const points: Polygon = [{ x: 0, y: 0 }];
    let x = 0;
    for (let tooth = whole(4); tooth > 0; tooth--) {
      const depth = whole(8);
      const width = whole(3);
      // From x = 0, depth 5 and width 2 give (0, -5), (2, -5) and (2, 0); a gap of 1 then puts the
      // next tooth at x = 3.
      points.push({ x, y: -depth }, { x: x + width, y: -depth }, { x: x + width, y: 0 });
      x += width + whole(3);
      points.push({ x, y: 0 });
    }
    return [...points, { x, y: 2 }, { x: 0, y: 2 }];
  },
  // A bay behind a gap that many parts fit into but not through.
  bay(random) {
    // The ranges keep the outline simple: half the size is at least 4, while half the gap and the
    // wall both stay below 2, so the opening never reaches the side walls.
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

/**
 * Counts the edges to the right of the point; an odd number means inside. A point on the outline
 * can go either way: for a square from 0 to 10, (0, 5) is inside and (10, 5) is not.
 */
export function contains(polygon: Point[], p: Point): boolean {
  let inside = false;
  polygon.forEach((a, i) => {
    const b = polygon[(i + 1) % polygon.length]!;
    // Comparing with `>` at both ends counts a corner shared by two edges correctly and skips
    // level edges, which would divide by zero.
    if (a.y > p.y !== b.y > p.y && p.x < ((b.x - a.x) * (p.y - a.y)) / (b.y - a.y) + a.x) inside = !inside;
  });
  return inside;
}

/**
 * Positive on one side of the line from a to b, negative on the other, 0 on the line.
 */
const side = (a: Point, b: Point, p: Point) => (b.x - a.x) * (p.y - a.y) - (b.y - a.y) * (p.x - a.x);

export function edgesCross(a: Point[], b: Point[]): boolean {
  return a.some((p, i) => {
    const q = a[(i + 1) % a.length]!;
    return b.some((r, j) => {
      const s = b[(j + 1) % b.length]!;
      // Each edge must have its ends on different sides of the other. Edges that lie along each
      // other give 0 throughout and do not cross, so parts may touch.
      return side(p, q, r) > 0 !== side(p, q, s) > 0 && side(r, s, p) > 0 !== side(r, s, q) > 0;
    });
  });
}

export function overlap(a: Polygon, b: Polygon): boolean {
  const outlines = (polygon: Polygon): Point[][] => [polygon, ...(polygon.children ?? [])];
  // Exactly one ring around the point means inside the outline but in none of its holes.
  const covers = (polygon: Polygon, p: Point) => outlines(polygon).filter((ring) => contains(ring, p)).length === 1;
  // Where no rings cross, a polygon lies wholly in or out of the other, so one point of each is
  // enough.
  return (
    covers(a, b[0]!) ||
    covers(b, a[0]!) ||
    outlines(a).some((ringA) => outlines(b).some((ringB) => edgesCross(ringA, ringB)))
  );
}

/**
 * Moves the polygon so that its first point lands on p, and its holes by the same amount.
 */
export const movedTo = (b: Polygon, p: Point): Polygon => {
  const move = (ring: Point[]) => ring.map(({ x, y }) => ({ x: x + p.x - b[0]!.x, y: y + p.y - b[0]!.y }));
  return Object.assign(move(b), { children: (b.children ?? []).map(move) });
};

/**
 * Turns about the origin, not the middle of the outline: 90 degrees take (1, 0) to (0, 1).
 */
export function turned(points: Point[], degrees: number): Point[] {
  const [cos, sin] = [Math.cos((degrees * Math.PI) / 180), Math.sin((degrees * Math.PI) / 180)];
  return points.map(({ x, y }) => ({ x: x * cos - y * sin, y: x * sin + y * cos }));
}

export function extent(points: Point[]) {
  const [xs, ys] = [points.map((p) => p.x), points.map((p) => p.y)];
  return { minX: Math.min(...xs), minY: Math.min(...ys), maxX: Math.max(...xs), maxY: Math.max(...ys) };
}

/**
 * Kept by array, not by content, so an outline must not be changed once it has been measured.
 */
const extents = new WeakMap<Point[], ReturnType<typeof extent>>();

function extentOf(points: Point[]) {
  const known = extents.get(points) ?? extent(points);
  extents.set(points, known);
  return known;
}

/** The outline turned, with the upper left corner of its bounding box at (x, y). */
export function standing(points: Point[], x: number, y: number, degrees = 0): Point[] {
  // Turned before it is measured, as turning changes the bounding box.
  const outline = turned(points, degrees);
  const { minX, minY } = extent(outline);
  return outline.map((p) => ({ x: p.x - minX + x, y: p.y - minY + y }));
}

/** Exact up to `most`; outlines whose boxes are further apart need no closer look. */
export function distance(a: Point[], b: Point[], most = Infinity): number {
  const [boxA, boxB] = [extentOf(a), extentOf(b)];
  // The wider of the gaps along x and y, negative when the boxes overlap. The outlines cannot be
  // closer than this.
  const apart = Math.max(boxA.minX - boxB.maxX, boxB.minX - boxA.maxX, boxA.minY - boxB.maxY, boxB.minY - boxA.maxY);
  if (apart >= most) return most;
  if (overlap(a, b)) return 0;
  const fromPoints = (points: Point[], ring: Point[]) =>
    Math.min(...points.flatMap((p) => ring.map((q, i) => toSegment(p, q, ring[(i + 1) % ring.length]!))));
  // The shortest way between outlines that do not cross starts at a corner of one of them, so both
  // directions are needed.
  return Math.min(fromPoints(a, b), fromPoints(b, a));
}

export function toSegment(p: Point, a: Point, b: Point): number {
  const length2 = (b.x - a.x) ** 2 + (b.y - a.y) ** 2;
  // Clamped so that the nearest point stays on the segment. When a and b coincide, t is 0 and the
  // distance to a remains.
  const t = Math.min(1, Math.max(0, ((p.x - a.x) * (b.x - a.x) + (p.y - a.y) * (b.y - a.y)) / (length2 || 1)));
  return Math.hypot(p.x - a.x - t * (b.x - a.x), p.y - a.y - t * (b.y - a.y));
}

export function liesInside(part: Point[], bin: Point[]): boolean {
  // Corners alone are not enough: a part could reach across a notch of the bin with all its
  // corners inside. Children of the bin are not looked at.
  return !edgesCross(part, bin) && part.every((p) => contains(bin, p)) && !bin.some((p) => contains(part, p));
}
