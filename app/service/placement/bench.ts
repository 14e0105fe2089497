/*
 * Times the no-fit placer on a sheet of 300 copies and compares it with a plain method that
 * rebuilds the union of the blocked ground for each part. Both work from the same no-fit polygons,
 * computed before either clock starts, so that only the placing is measured. The reported value is
 * the placer's shortest round in milliseconds; `ratio` is the plain method's time divided by it,
 * so a ratio above 1 means that the placer is faster.
 */
import { calculateIFP, calculateNFP } from '../../lib/node-nofit/index.ts';
import { offset, subtract, unite } from '../../shared/geometry/clipper.ts';
import type { NoFit } from '../../shared/geometry/nofit.ts';
import { type Path, toPath, toPolygon, translated } from '../../shared/geometry/path.ts';
import {
  getPolygonBounds,
  type Point,
  type Polygon,
  rotatePolygon,
  translatePolygon,
} from '../../shared/geometry/polygon.ts';
import { NFPPlacement } from './NFPPlacement.ts';
import { type NfpCache, nfpKey } from './nfpCache.ts';
import type { PlacementPath } from './records.ts';

export const benchmarks = [{ name: 'one sheet of 300 copies (a full union for every part)', run: fullSheet }];

const COPIES = 300;
const GAP = 0.57;
const SCALE = 1e7;
/** 600 × 400 mm in nesting units. */
const bin: Polygon = [
  { x: 0, y: 0 },
  { x: 170, y: 0 },
  { x: 170, y: 113.4 },
  { x: 0, y: 113.4 },
];

async function fullSheet() {
  const { kinds, between, inside } = twoRotations();
  const paths: PlacementPath[] = [];
  const cache: NfpCache = new Map();
  const rotations = { Arotation: 0, Brotation: 0 };
  // Fills the cache for each ordered pair, 300 × 299 = 89,700 entries, which share just four
  // no-fit results because copies differ only by being even or odd. The rotations in the keys stay
  // 0, as the outlines are already turned.
  for (let B = 0; B < COPIES; B++) {
    paths.push({ id: B, polygon: kinds[B % 2]!, source: `part_r${B % 2}` });
    cache.set(nfpKey({ A: -1, B, inside: true, ...rotations }), inside[B % 2]!);
    for (let A = 0; A < COPIES; A++) {
      if (A !== B) cache.set(nfpKey({ A, B, inside: false, ...rotations }), between[A % 2]![B % 2]!);
    }
  }
  const placer = new NFPPlacement({ spacing: GAP });
  const silent = () => undefined;
  placer.setLogger({ log: silent, warn: silent, error: silent, debug: silent, fileOnly: silent });
  let shortest = Number.POSITIVE_INFINITY;
  for (let round = 0; round < 4; round++) {
    const started = performance.now();
    const result = await placer.placePaths(paths, bin, cache);
    shortest = Math.min(shortest, performance.now() - started);
    // A round that left copies out would do less work and could pass for a faster one.
    if (result?.placements[0]?.length !== COPIES) throw new Error('The sheet should take every copy');
  }
  const started = performance.now();
  placeWithFullUnions(kinds, between, inside);
  return { value: Math.round(shortest), unit: 'ms', ratio: (performance.now() - started) / shortest };
}

function twoRotations() {
  const part = Array.from({ length: 60 }, (_, corner) => {
    const angle = (corner / 60) * 2 * Math.PI;
    const radius = 3.6 + 0.7 * Math.sin(3 * angle) + 0.35 * Math.cos(5 * angle);
    return { x: radius * Math.cos(angle), y: radius * Math.sin(angle) };
  });
  const kinds = [0, 180].map((degrees) => {
    const turned = rotatePolygon(part, degrees);
    // Brings the first corner to the origin, so that a corner of the free region can be used
    // directly as the shift of the part.
    return translatePolygon(turned, -turned[0]!.x, -turned[0]!.y);
  });
  const between = kinds.map((A) => kinds.map((B): NoFit => calculateNFP({ A, B })));
  return { kinds, between, inside: kinds.map((B): NoFit => calculateIFP({ A: bin, B })) };
}

/** The plain method: unite all that blocks a part, take it from where the part could stand, take the best corner. */
function placeWithFullUnions(kinds: Polygon[], between: NoFit[][], inside: NoFit[]): void {
  const blocking = between.map((row) => row.map(([ring]) => toPath(ring!, SCALE)));
  const placed: { kind: number; at: Point }[] = [];
  for (let copy = 0; copy < COPIES; copy++) {
    const kind = copy % 2;
    const blocked = placed.map(({ kind: other, at }): Path => {
      return translated(blocking[other]![kind]!, Math.round(at.x * SCALE), Math.round(at.y * SCALE));
    });
    const room = inside[kind]!.map((ring) => toPath(ring, SCALE));
    // Growing the united no-fit polygons by the gap keeps the new part that far from the placed
    // ones; the first copy has nothing to subtract.
    const free = blocked.length > 0 ? subtract(room, offset(unite(blocked), GAP * SCALE)) : room;
    const corners = free.flatMap((piece) => toPolygon(piece, SCALE));
    if (corners.length === 0) continue;
    const outlines = placed.flatMap(({ kind: other, at }) => translatePolygon(kinds[other]!, at.x, at.y));
    const used = getPolygonBounds(outlines);
    // Growth in x costs twice as much as growth in y: with used bounds that end at (20, 10), a
    // corner at (25, 5) costs 60 and one at (5, 15) costs 55, so the latter wins. On a tie the
    // earlier corner stays.
    const cost = ({ x, y }: Point) => 2 * Math.max(used.maxX, x) + Math.max(used.maxY, y);
    placed.push({ kind, at: corners.reduce((best, corner) => (cost(corner) < cost(best) ? corner : best)) });
  }
}
