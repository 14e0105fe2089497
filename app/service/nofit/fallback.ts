import { minkowskiSum } from '../../shared/geometry/clipper.ts';
import type { NfpPair, NoFit } from '../../shared/geometry/nofit.ts';
import { type Path, reversed, signedArea, toPath, toPolygon } from '../../shared/geometry/path.ts';
import type { Polygon, PolygonWithChildren } from '../../shared/geometry/polygon.ts';

/** No-fit polygons by the clipping library, for pairs that the no-fit module fails on. Much slower. */

const SCALE = 10_000;

export function fallbackFor({ inside }: Pick<NfpPair, 'inside'>): typeof noFitFallback {
  return inside ? innerFitFallback : noFitFallback;
}

/**
 * Null when there is no answer. A ring where B fits inside A comes with the winding of the others: read as a hole it
 * would let a small part lie on a large one.
 */
export function noFitFallback(A: Polygon, B: Polygon): NoFit | null {
  return asPositions(
    sweep(A, B).map((ring) => (signedArea(ring) < 0 ? reversed(ring) : ring)),
    B,
  );
}

/**
 * Null for a container with exclusions too: the answer would ignore them, while without one the placement works the
 * inner fit out itself.
 */
export function innerFitFallback(A: PolygonWithChildren, B: Polygon): NoFit | null {
  if (A.children?.length) return null;
  // Where B lies inside, the swept band leaves a hole.
  return asPositions(
    sweep(A, B)
      .filter((ring) => signedArea(ring) < 0)
      .map(reversed),
    B,
  );
}

/** The band that A's outline covers while it travels along B's, mirrored. */
function sweep(A: Polygon, B: Polygon): Path[] {
  return minkowskiSum(toPath(A, SCALE), toPath(B, -SCALE)).filter((ring) => ring.length >= 6);
}

function asPositions(rings: readonly Path[], B: Polygon): NoFit | null {
  if (rings.length === 0) return null;
  const { x, y } = B[0]!;
  return rings.map((ring) => toPolygon(ring, SCALE).map((point) => ({ x: point.x + x, y: point.y + y })));
}
