/*
 * Looks for a free place near the one where a part was rejected, without turning the part. The
 * bin's room and a barrier for each obstacle near enough to matter go into one `CornerSearch`,
 * which is then asked once for the position closest to the old one. Everything must be added
 * before that question.
 */
import { Barrier } from './barrier.ts';
import { binFor, MARGIN } from './bin.ts';
import { CornerSearch } from './corners.ts';
import { forgetWhenFull, noFitOf, type Placed, placedShape } from './shapes.ts';
import type { Point, Polygon } from './types.ts';

export interface RelocationRequest {
  /** Turned, but not moved; (rejectedX, rejectedY) is what its place added to it. */
  rejectedPolygon: Point[];
  rejectedX: number;
  rejectedY: number;
  bin: Polygon;
  placedParts: { polygon: Point[]; x: number; y: number }[];
  exclusions: Point[][];
  gap: number;
  /** How many gaps (at least half a unit each) the part may move. */
  maxSteps: number;
  /** All directions are tried. */
  numDirections?: number;
}

export interface Relocation {
  success: boolean;
  /** What to add to the polygon's points now. */
  x: number;
  y: number;
  /**
   * The shift from the rejected place, already contained in `x` and `y`.
   */
  dx: number;
  dy: number;
}

const LEAST_STEP = 0.5;

/** Moves a part to the nearest free place around it. */
export function relocateRejectedPart(request: RelocationRequest): Relocation {
  forgetWhenFull();
  const { rejectedPolygon, rejectedX, rejectedY, bin, gap, maxSteps } = request;
  const own = placedShape(rejectedPolygon);
  const at = { x: own.x + rejectedX, y: own.y + rejectedY };
  const corners = new CornerSearch();
  const { limits, fit, x, y } = binFor(own.shape, placedShape(bin));
  if (limits.minX <= limits.maxX && limits.minY <= limits.maxY) {
    const { minX, minY, maxX, maxY } = limits;
    corners.setRoom(
      fit ?? new Barrier([Float64Array.of(minX, minY, maxX, minY, maxX, maxY, minX, maxY)]),
      fit ? x : 0,
      fit ? y : 0,
    );
    // With gap 0.2 and maxSteps 10 this is 0.5 * 10 = 5 units.
    const reach = Math.max(gap, LEAST_STEP) * maxSteps;
    const keepOff = ({ shape, x, y }: Placed) => {
      // Spares the no-fit polygon for outlines out of reach: with at.x 0, width 10, gap 2 and
      // reach 5, one beginning beyond x = 17 is skipped.
      const apart =
        x > at.x + own.shape.width + gap + reach ||
        x + shape.width + gap + reach < at.x ||
        y > at.y + own.shape.height + gap + reach ||
        y + shape.height + gap + reach < at.y;
      const barrier = apart ? null : noFitOf(shape, own.shape, gap + MARGIN);
      if (barrier) corners.add(barrier, x, y);
    };
    for (const outline of [...(bin.children ?? []), ...request.exclusions]) {
      if (outline.length >= 3) keepOff(placedShape(outline));
    }
    for (const part of request.placedParts) {
      // Placed polygons come unmoved, so their offset is added here; children and exclusions count
      // where they stand.
      const { shape, x, y } = placedShape(part.polygon);
      keepOff({ shape, x: x + part.x, y: y + part.y });
    }
    const free = corners.closest(at.x, at.y, reach);
    if (free) {
      const dx = free.x - at.x;
      const dy = free.y - at.y;
      return { success: true, x: rejectedX + dx, y: rejectedY + dy, dx, dy };
    }
  }
  // The old place comes back, so only `success` tells this from a shift of zero.
  return { success: false, x: rejectedX, y: rejectedY, dx: 0, dy: 0 };
}
