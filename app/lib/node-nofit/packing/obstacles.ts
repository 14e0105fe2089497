import { ringsWithout } from '../nofit.ts';
import { ringOf } from '../polygons.ts';
import { boxOf, doubleArea, positive, type Ring } from '../ring.ts';
import type { Polygon } from '../types.ts';

/** Slivers that rounding leaves are none. */
const LEAST_AREA = 1e-6;

/** What lies in the bin's box but not in the bin: the notches at register marks, what earlier parts took, its children. */
export function obstaclesIn(bin: Polygon): Ring[] {
  const outline = ringOf(bin);
  const { minX, minY, maxX, maxY } = boxOf(outline);
  const box = Float64Array.of(minX, minY, maxX, minY, maxX, maxY, minX, maxY);
  const outside = ringsWithout([box], [positive(outline)]);
  return [...outside, ...(bin.children ?? []).map(ringOf)].filter((ring) => Math.abs(doubleArea(ring)) > LEAST_AREA);
}
