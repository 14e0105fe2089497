import { coverTeeth } from '../../lib/node-nofit/index.ts';
import { messageOf } from '../../shared/errors.ts';
import { offset } from '../../shared/geometry/clipper.ts';
import { signedArea, toPath, toPolygon } from '../../shared/geometry/path.ts';
import type { Polygon } from '../../shared/geometry/polygon.ts';
import type { ServiceLogger } from '../base/ServiceLogger.ts';
import { simplifyPolygon } from '../remnant/simplifyPolygon.ts';

/** The time for a no-fit polygon grows with the product of both outlines' points, and much faster with their teeth. */
const MANY_POINTS = 120;
const FIRST_TOLERANCE = 0.05;
const LARGEST_TOLERANCE = 5;
const SCALE = 100_000;

/** An outline with fewer points that covers the true one; one with few points stays as it is. */
export function simplerOutline(own: Polygon, logger: Pick<ServiceLogger, 'warn'>): Polygon {
  const outline = coverTeeth(own);
  let simpler = outline;
  let tolerance = FIRST_TOLERANCE;
  while (simpler.length > MANY_POINTS && tolerance < LARGEST_TOLERANCE) {
    simpler = simplifyPolygon(outline, tolerance);
    tolerance *= 1.5;
  }
  return simpler === outline ? outline : inflatePolygonForNfp(simpler, tolerance, logger);
}

export function inflatePolygonForNfp(polygon: Polygon, amount: number, logger: Pick<ServiceLogger, 'warn'>): Polygon {
  if (!(amount > 0) || polygon.length < 3) return polygon;
  try {
    const pieces = offset([toPath(polygon, SCALE)], amount * SCALE).filter(({ length }) => length >= 6);
    const sizes = pieces.map((piece) => Math.abs(signedArea(piece)));
    const largest = pieces[sizes.indexOf(Math.max(...sizes))];
    if (largest) return toPolygon(largest, SCALE);
  } catch (error) {
    logger.warn(`[NFP simplify] Clipper inflate failed (${messageOf(error)}), using radial fallback`);
  }
  return movedFromCentre(polygon, amount, 0.001);
}

/** Points at a distance of `still` or less stay where they are. */
export function movedFromCentre(polygon: Polygon, amount: number, still: number): Polygon {
  const centreX = polygon.reduce((sum, { x }) => sum + x, 0) / polygon.length;
  const centreY = polygon.reduce((sum, { y }) => sum + y, 0) / polygon.length;
  return polygon.map(({ x, y }) => {
    const distance = Math.hypot(x - centreX, y - centreY);
    const factor = distance <= still ? 1 : (distance + amount) / distance;
    return { x: centreX + (x - centreX) * factor, y: centreY + (y - centreY) * factor };
  });
}
