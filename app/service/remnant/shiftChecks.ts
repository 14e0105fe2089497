import { getPolygonBounds, type Polygon } from '../../shared/geometry/polygon.ts';
import { boxGap, pointInPolygon, polygonsOverlap } from './gapChecks.ts';
import type { Remnant, Standing } from './Remnant.ts';

/** Whether an outline may be where it was moved to: in the remnant, and `distance` from others and earlier groups. */
export function mayStand(remnant: Remnant, outline: Polygon, others: readonly Standing[], distance: number): boolean {
  const bounds = getPolygonBounds(outline);
  const collides = (other: Standing) =>
    boxGap(bounds, other.bounds) <= distance && polygonsOverlap(outline, other.outline, distance);
  return (
    !others.some(collides) &&
    remnant.isInsideBin(outline) &&
    edgesStayInside(outline, remnant.binPolygon) &&
    !remnant.externalExclusions.some(collides)
  );
}

/** An edge between two corners of the remnant's outline can cut across a third one without a proper crossing. */
function edgesStayInside(outline: Polygon, binPolygon: Polygon): boolean {
  return outline.every((point, index) => {
    const before = outline.at(index - 1)!;
    return pointInPolygon({ x: (before.x + point.x) / 2, y: (before.y + point.y) / 2 }, binPolygon);
  });
}
