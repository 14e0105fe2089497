import { offsetRound, subtract, unite } from '../../app/shared/geometry/clipper.ts';
import { type Path, signedArea } from '../../app/shared/geometry/path.ts';
import { getPolygonBounds } from '../../app/shared/geometry/polygon.ts';
import { perMM } from '../../app/shared/units.ts';
import { closeGaps } from '../outline/closeGaps.ts';
import { simplifyRing } from '../outline/simplifyRing.ts';
import { type Curve, toCurve, toRing } from '../pdf/curves.ts';
import { fitCurve } from './fitCurve.ts';

/** Parts of a point that are told apart for clipping. */
export const FINE = 1000;
/** How far round corners may lie from true arcs. */
const ARCS = 0.01 * perMM * FINE;
/** What holds the pieces of a sticker together is at least twice as wide, in millimetres. */
const FIRM = 1.5;

/** Half as wide are the gaps that rounding leaves along an outline, in millimetres. */
const SLIVER = 0.05;

/** Of what leaving out points may cost, the part that the picture's edge takes; the cut line has the rest. */
export const SHARE_OF_EDGE = 0.4;

export interface LineRules {
  /** Inner corners get at least this radius, in millimetres. */
  cusp_round_mm: number;
  /** How far leaving out points may move the line, and how far a smooth curve may lie from the points; 0: not at all. */
  simplify_tolerance_mm: number;
  bezier_fit_tolerance_mm: number;
}

/** Grows outlines by a length in millimetres, or shrinks them. */
export const grow = (paths: readonly Path[], millimetres: number) =>
  millimetres ? offsetRound(paths, millimetres * perMM * FINE, ARCS) : [...paths];

/** The union without its holes. */
export const outerOutlines = (paths: readonly Path[]) => unite(paths).filter((path) => signedArea(path) > 0);

/**
 * One closed line around all pieces of a picture for each of the distances, in millimetres. Lines of one picture never
 * come nearer to each other than their distances say.
 */
export function cutAround(pieces: readonly Path[], distances: readonly number[], rules: LineRules): Curve[] {
  const nearest = Math.min(...distances);
  const inner = Math.max(0, nearest - FIRM);
  const around = outerOutlines(grow(joinMany(pieces, nearest), inner));
  const core = inOnePiece(
    around.map((path) => simplifyRing(path, ARCS)),
    Math.max(0.01, FIRM - nearest),
  );
  return distances.map((distance) => {
    const round = rules.cusp_round_mm;
    const line = outerOutlines(grow(outerOutlines(grow(core, distance - inner + round)), -round));
    return smooth(largest(line), rules);
  });
}

/** Gaps that the line leaves out anyway are closed first: the dots of a print would take minutes. */
function joinMany(pieces: readonly Path[], distance: number): Path[] {
  return closeGaps([...pieces], Math.max(1, distance) * perMM * FINE);
}

/**
 * Joins pieces by filling the space between those that are nearest to each other. Growing all by `reach` and shrinking
 * them again would do too, but fill every bay of the picture as well. What is filled grows by `firmer` millimetres.
 */
function inOnePiece(pieces: Path[], firmer: number): Path[] {
  let joined = pieces;
  for (let reach = 1; joined.length > 1 && reach < 1e5; reach *= 1.5) {
    const closed = outerOutlines(grow(outerOutlines(grow(joined, reach)), -reach));
    const bridges = outerOutlines(subtract(closed, joined)).filter(
      (bridge) => outerOutlines([...joined, ...grow([bridge], 0.01)]).length < joined.length,
    );
    if (bridges.length)
      joined = outerOutlines([...joined, ...grow(bridges, 0.01), ...grow(grow(bridges, -SLIVER), SLIVER + firmer)]);
  }
  return joined;
}

const largest = (paths: readonly Path[]): Path => {
  const [first, ...others] = paths;
  if (!first) throw new Error('ERR_NO_PATHS');
  return others.reduce((one, other) => (signedArea(other) > signedArea(one) ? other : one), first);
};

/** In points. */
function smooth(path: Path, rules: LineRules): Curve {
  const ring = path.map((value) => value / FINE);
  const simplified = (1 - SHARE_OF_EDGE) * rules.simplify_tolerance_mm * perMM;
  const fitted = rules.bezier_fit_tolerance_mm * perMM;
  // Both at once: that takes fewer curves than one after the other.
  for (let tolerance = fitted && fitted + simplified; tolerance > 0.01; tolerance /= 2) {
    const curve = fitCurve(ring, tolerance);
    if (isSimple(curve)) return curve;
  }
  return toCurve(simplifyRing(ring, simplified));
}

/** A curve may cross itself where the line all but touches itself. */
function isSimple(curve: Curve): boolean {
  const ring = toRing(curve, 10).map((value) => Math.round(value * FINE));
  return unite([ring], 'EvenOdd').length === 1;
}

export function boundsOf(curve: Curve) {
  const ring = toRing(curve, 50);
  const points = Array.from({ length: ring.length / 2 }, (_, at) => ({ x: ring[2 * at]!, y: ring[2 * at + 1]! }));
  return getPolygonBounds(points);
}
