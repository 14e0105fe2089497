import { type Polygon, translatePolygon } from '../../shared/geometry/polygon.ts';
import type { PlacedPart } from './records.ts';

/** The outlines as they lie on the sheet. */
export function outlinesOf(parts: readonly PlacedPart[]): Polygon[] {
  return parts.map(({ polygon, x, y }) => translatePolygon(polygon, x, y));
}
