import { type Bounds, getPolygonBounds, type Polygon } from '../../shared/geometry/polygon.ts';
import type { PlacementBase } from '../placement/PlacementBase.ts';

/** Closer than this, a third of a thousandth of a millimetre, is rounding. */
const ROUNDING = 1e-4;

/** Outlines that stand on a sheet. Boxes are compared first: few of them are near each other. */
export class Obstacles {
  readonly #standing: { outline: Polygon; bounds: Bounds }[] = [];

  constructor(
    private readonly geometry: PlacementBase,
    private readonly gap: number,
    outlines: readonly Polygon[] = [],
  ) {
    for (const outline of outlines) this.add(outline);
  }

  add(outline: Polygon): void {
    this.#standing.push({ outline, bounds: getPolygonBounds(outline) });
  }

  /** Whether the outline overlaps one of them or comes closer than the gap. */
  hinder(outline: Polygon): boolean {
    const { minX, minY, maxX, maxY } = getPolygonBounds(outline);
    const { geometry, gap } = this;
    // Corners keep up to twice the gap.
    const reach = 2 * gap;
    return this.#standing.some(({ outline: other, bounds }) => {
      const near =
        minX < bounds.maxX + reach &&
        bounds.minX < maxX + reach &&
        minY < bounds.maxY + reach &&
        bounds.minY < maxY + reach;
      return near && geometry.polygonsIntersect(outline, other, gap - ROUNDING);
    });
  }
}
