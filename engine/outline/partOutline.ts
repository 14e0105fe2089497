import { intersect, offset, unite } from '../../app/shared/geometry/clipper.ts';
import { type Path, signedArea, toPath, toPolygon } from '../../app/shared/geometry/path.ts';
import { cornersOf, getPolygonBounds, type Point } from '../../app/shared/geometry/polygon.ts';
import { type Curve, deviationOf, toRing } from '../pdf/curves.ts';
import { closeGaps } from './closeGaps.ts';
import { simplifyRing } from './simplifyRing.ts';

/** Lengths are in nesting units. */
export interface OutlineRules {
  /** Into how many lines a curve is divided at least. */
  samples: number;
  /** How far leaving out points may move the outline. */
  tolerance: number;
  /** How far it is grown, given how far the divided curves lie from the true ones. */
  growth(deviation: number): number;
  decimals: number;
}

/**
 * By so much, two thousandths of a millimetre, an outline is grown less than it should be. Files round their numbers,
 * and parts that fill a sheet exactly, alone or in a row, still have to fit.
 */
const ROUNDING = 0.0005;

/** At most into so many times the samples a curve is divided, so that it is as exact as that. */
const MOST_DIVIDED = 10;

/**
 * The one outline that nesting keeps free for a part: around all that is cut out together, without holes. Each side of
 * its box lies as far from the cut as the outline is grown, so that a part that is as large as the room for it fits.
 * `ratio` is nesting units per point of the curves.
 */
export function partOutline(curves: readonly Curve[], ratio: number, rules: OutlineRules): Float64Array {
  const scale = 10 ** rules.decimals;
  const divided = curves.map((curve) => {
    const samples = samplesFor(curve, ratio, rules.samples);
    const ring = toRing(curve, samples).map((value) => Math.round(value * ratio * scale));
    // Its short pieces are divided as finely as its longest, and clipping takes time for each point.
    return { ring: simplifyRing(ring, 2), deviation: deviationOf(curve, samples) * ratio };
  });
  // Each by itself first: where two that run in opposite directions overlap, they would cancel out.
  const shapes = outerOutlines(divided.flatMap(({ ring }) => outerOutlines([ring])));
  const around = inOnePiece(closeGaps(shapes, scale), scale);
  if (!around) throw new Error('The cut line encloses nothing');
  const growth = rules.growth(Math.max(...divided.map(({ deviation }) => deviation)));
  // No cut may leave the outline: what leaving out points takes of it, growing has to give back.
  const simple = simplified(around, Math.min(rules.tolerance, growth || rules.tolerance) * scale);
  return grown(simple, Math.max(0, growth - ROUNDING) * scale).map((value) => value / scale);
}

function samplesFor(curve: Curve, ratio: number, fewest: number): number {
  const finer = Math.sqrt((deviationOf(curve, fewest) * ratio) / ROUNDING);
  return Math.ceil(fewest * Math.min(MOST_DIVIDED, Math.max(1, finer)));
}

/** With sharp corners, but nowhere further than the box around it. */
function grown(path: Path, distance: number): Path {
  const { minX, minY, maxX, maxY } = getPolygonBounds(toPolygon(path, 1));
  const box = { minX: minX - distance, minY: minY - distance, maxX: maxX + distance, maxY: maxY + distance };
  const [outline] = outerOutlines(intersect(offset([path], distance), [toPath(cornersOf(box), 1)]));
  return simplifyRing(outline!, 2); // Cutting at the box leaves points that lie next to each other.
}

/** The union without its holes. */
function outerOutlines(paths: readonly Path[]): Path[] {
  return unite(paths).filter((path) => signedArea(path) > 0);
}

/**
 * Parts may be cut in several pieces, and print without a cut line is seldom in one. What lies close together is
 * joined by growing until all pieces touch and shrinking again, within a band around them all: sharp corners would
 * reach beyond it. Pieces that only face each other corner to corner never stay joined, and get the band itself.
 */
function inOnePiece(shapes: Path[], unit: number): Path | undefined {
  if (shapes.length < 2) return shapes[0];
  const band = bandAround(shapes);
  const { width, height } = getPolygonBounds(toPolygon(band, 1));
  let joined = shapes;
  for (let reach = unit; joined.length > 1 && reach < width + height; reach *= 2) {
    const closer = offset(outerOutlines(offset(joined, reach)), -reach);
    joined = outerOutlines([...intersect(closer, [band]), ...joined]);
  }
  return joined.length > 1 ? band : joined[0];
}

/** The convex hull, from its left end along one side and back along the other. */
function bandAround(shapes: readonly Path[]): Path {
  const points = shapes.flatMap((shape) => toPolygon(shape, 1)).sort((a, b) => a.x - b.x || a.y - b.y);
  const side = (ordered: readonly Point[]) => {
    const kept: Point[] = [];
    for (const point of ordered) {
      while (kept.length > 1 && !turnsRight(kept.at(-2)!, kept.at(-1)!, point)) kept.pop();
      kept.push(point);
    }
    return kept.slice(0, -1);
  };
  return toPath([...side(points), ...side(points.toReversed())], 1);
}

/** As drawn, with y pointing down. */
function turnsRight(from: Point, corner: Point, to: Point): boolean {
  return (corner.x - from.x) * (to.y - corner.y) > (corner.y - from.y) * (to.x - corner.x);
}

/** A part smaller than the tolerance must still be an area, and a narrow place must not come apart. */
function simplified(path: Path, tolerance: number): Path {
  for (let allowed = tolerance; allowed >= 1; allowed /= 2) {
    const [simple, another] = outerOutlines([simplifyRing(path, allowed)]);
    if (simple && !another && signedArea(simple) > signedArea(path) / 2) return simple;
  }
  return path;
}
