import { intersect, offset, unite } from '../../app/shared/geometry/clipper.ts';
import { type Path, signedArea, toPath, toPolygon } from '../../app/shared/geometry/path.ts';
import { cornersOf, getPolygonBounds, type Point } from '../../app/shared/geometry/polygon.ts';
import { type Curve, deviationOf, toRing } from '../pdf/curves.ts';
import { closeGaps } from './closeGaps.ts';
import { simplifyOutline } from './simplifyRing.ts';

/** Lengths are in nesting units. */
export interface OutlineRules {
  /** Into how many lines a curve is divided at least. */
  samples: number;
  /** How far leaving out points may move the outline. */
  tolerance: number;
  /** How far it may stand out for that, given how far the divided curves lie from the true ones. */
  growth(deviation: number): number;
  decimals: number;
}

/**
 * By so much, two thousandths of a millimetre, an outline is narrower on each side than its cut. Files round their
 * numbers, and parts that fill a sheet exactly, alone or in a row, still have to fit.
 */
const ROUNDING = 0.0005;

/** A curve is divided until it is as exact as that, into at most so many times the samples. */
const MOST_DIVIDED = 10;

/**
 * The one outline that nesting keeps free for a part: around all that is cut out together, without holes. No cut leaves
 * it, and its box is theirs: a part that is exactly as large as the room for it fits.
 * `ratio` is nesting units per point of the curves.
 */
export function partOutline(curves: readonly Curve[], ratio: number, rules: OutlineRules): Float64Array {
  const scale = 10 ** rules.decimals;
  const deviation = Math.max(...curves.map((curve) => deviationOf(curve, rules.samples))) * ratio;
  const samples = Math.ceil(rules.samples * Math.min(MOST_DIVIDED, Math.max(1, Math.sqrt(deviation / ROUNDING))));
  const rings = curves.map((curve) => toRing(curve, samples).map((value) => Math.round(value * ratio * scale)));
  // Each by itself first: where two that run in opposite directions overlap, they would cancel out.
  const shapes = outerOutlines(rings.flatMap((ring) => outerOutlines([ring])));
  const tolerance = Math.min(rules.tolerance, rules.growth(deviation)) * scale;
  const around = inOnePiece(closeGaps(shapes, scale), tolerance);
  if (!around) throw new Error('The cut line encloses nothing');
  return narrower(simplified(around, tolerance), ROUNDING * scale).map((value) => Math.round(value) / scale);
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
function inOnePiece(shapes: Path[], narrowest: number): Path | undefined {
  if (shapes.length < 2) return shapes[0];
  const band = bandAround(shapes);
  const { width, height } = getPolygonBounds(toPolygon(band, 1));
  let joined = shapes;
  for (let reach = Math.max(1, narrowest); joined.length > 1 && reach < width + height; reach *= 2) {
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
    const { simple, missed } = simplifyOutline(path, allowed);
    const [outline, another] = outerOutlines([simple]);
    if (outline && !another && signedArea(outline) > signedArea(path) / 2) return covering(path, outline, missed);
  }
  return path;
}

/** The simpler outline, grown by what it misses of the true one, but not beyond the box around that. */
function covering(path: Path, simple: Path, missed: number): Path {
  if (missed <= 1) return simple;
  const box = toPath(cornersOf(getPolygonBounds(toPolygon(path, 1))), 1);
  return outerOutlines(intersect(offset([simple], missed), [box]))[0]!;
}

/** Drawn together a little, so that the box around it loses so much on each side. */
function narrower(path: Path, loss: number): Path {
  const { minX, minY, width, height } = getPolygonBounds(toPolygon(path, 1));
  return path.map((at, index) => at + loss * (1 - 2 * (index % 2 ? (at - minY) / height : (at - minX) / width)));
}
