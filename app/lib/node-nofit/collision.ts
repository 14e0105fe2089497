import { forgetWhenFull, noFitOf, placedShape } from './shapes.ts';
import type { Point } from './types.ts';

export interface CollisionRequest {
  /** Before any turn; X and Y are where the upper left corner of the turned part's bounding box stands. */
  poly1: Point[];
  poly1X: number;
  poly1Y: number;
  poly1Rotation: number;
  poly2: Point[];
  poly2X: number;
  poly2Y: number;
  poly2Rotation: number;
  padding: number;
}

/** Parts at exactly the padding do not collide, whatever the last digits say. */
const TOLERANCE = 1e-6;

/** Whether two parts overlap or come closer than `padding`. */
export function checkPolygonCollision(request: CollisionRequest): boolean {
  forgetWhenFull();
  const fixed = placedShape(request.poly1, request.poly1Rotation).shape;
  const moving = placedShape(request.poly2, request.poly2Rotation).shape;
  const x = request.poly2X - request.poly1X;
  const y = request.poly2Y - request.poly1Y;
  const distance = request.padding - TOLERANCE;
  if (x >= fixed.width + distance || -x >= moving.width + distance) return false;
  if (y >= fixed.height + distance || -y >= moving.height + distance) return false;
  const barrier = noFitOf(fixed, moving, 0);
  if (!barrier) return false;
  return distance > 0 ? barrier.reaches(x, y, distance) : barrier.holds(x, y, -distance);
}
