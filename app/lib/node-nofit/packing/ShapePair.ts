import type { RegionDepth } from './RegionDepth.ts';
import { directionOf } from './turning.ts';

/** How deep two shapes overlap: a known region, seen from where the second one is turned to. */
export class ShapePair {
  private readonly cos: number;
  private readonly sin: number;
  private readonly shiftX: number;
  private readonly shiftY: number;
  private readonly borders = new Map<1 | -1, Float64Array>();
  outX = 0;
  outY = 0;

  constructor(
    private readonly region: RegionDepth,
    turn: number,
    dx: number,
    dy: number,
  ) {
    const { cos, sin } = directionOf(turn);
    this.cos = cos;
    this.sin = sin;
    this.shiftX = cos * dx - sin * dy;
    this.shiftY = sin * dx + cos * dy;
  }

  /** The first shape stands at (dx, dy) from the second. */
  depth(dx: number, dy: number): number {
    const { cos, sin } = this;
    return this.region.at(cos * dx - sin * dy + this.shiftX, sin * dx + cos * dy + this.shiftY);
  }

  /** The ends of all edges of the region, as positions of the first shape from the second; or the other way round. */
  border(side: 1 | -1): Float64Array {
    const known = this.borders.get(side);
    if (known) return known;
    const { cos, sin, shiftX, shiftY } = this;
    const ends = this.region.edgeEnds();
    for (let i = 0; i < ends.length; i += 2) {
      const x = ends[i]! - shiftX;
      const y = ends[i + 1]! - shiftY;
      ends[i] = side * (cos * x + sin * y);
      ends[i + 1] = side * (cos * y - sin * x);
    }
    this.borders.set(side, ends);
    return ends;
  }

  /** The same, and in outX and outY the shortest way out for the first shape. */
  wayOut(dx: number, dy: number): number {
    const { cos, sin, region } = this;
    const depth = region.wayOut(cos * dx - sin * dy + this.shiftX, sin * dx + cos * dy + this.shiftY);
    if (depth > 0) {
      this.outX = cos * region.outX + sin * region.outY;
      this.outY = cos * region.outY - sin * region.outX;
    }
    return depth;
  }
}
