import { getPolygonBounds, type Polygon } from '../../../shared/geometry/polygon.ts';

/** Lower is better: a copy without a place costs more than any width that the others take. */
export function sheetFitness(placed: readonly Polygon[], binArea: number, unplaced: number): number {
  const spread = placed.length > 0 ? getPolygonBounds(placed.flat()).width / binArea : 0;
  return 1 + spread + 2 * unplaced;
}
