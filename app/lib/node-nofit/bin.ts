import type { Barrier } from './barrier.ts';
import type { Bin } from './room.ts';
import { innerFitOf, isRectangle, type Placed, type Shape } from './shapes.ts';

/**
 * Parts keep this much more than the distance asked for, and this much from the bin's edge: callers check again, some
 * without any tolerance.
 */
export const MARGIN = 1e-6;
/** What a part may be too large and still count as an exact fit. */
const SNUG = 1e-5;

/**
 * Where a part may be in an empty bin. `snug` lets in a part that is exactly as large as the room for it; it then
 * touches the edge. A `known` inner fit saves the work.
 */
export function binFor(part: Shape, { shape, x, y }: Placed, snug = false, known?: () => Barrier | null): Bin {
  const across = between(x, shape.width - part.width, snug);
  const down = between(y, shape.height - part.height, snug);
  const limits = { minX: across.min, maxX: across.max, minY: down.min, maxY: down.max };
  const empty = across.min > across.max || down.min > down.max;
  if (empty || isRectangle(shape)) return { limits, fit: null, x, y };
  const fit = known?.() ?? innerFitOf(shape, part, MARGIN) ?? (snug ? innerFitOf(shape, part, -SNUG) : null);
  if (!fit) limits.maxX = -Infinity;
  return { limits, fit, x, y };
}

function between(from: number, room: number, snug: boolean): { min: number; max: number } {
  if (room >= 2 * MARGIN) return { min: from + MARGIN, max: from + room - MARGIN };
  const middle = from + room / 2;
  return room > 0 || (snug && room >= -SNUG) ? { min: middle, max: middle } : { min: 0, max: -1 };
}
