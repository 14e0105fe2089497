import { intersect, offset, unite } from '../../shared/geometry/clipper.ts';
import { CLIPPER_SCALE, type Path, signedArea, toPath } from '../../shared/geometry/path.ts';
import {
  type BinPolygon,
  type Bounds,
  getPolygonBounds,
  type Polygon,
  polygonArea,
} from '../../shared/geometry/polygon.ts';

/** In square nesting units: smaller overlaps come from rounding. */
const NEGLIGIBLE = 0.01;
/** A bin that fills more of its box counts as a rectangle. */
const RECTANGULAR_ABOVE = 0.95;
/** Of a part's area, in a bin of any other shape. */
const LEAST_INSIDE = 0.99;
const BIN_TOLERANCE = 0.1;

/**
 * A bin that fills up: the copies placed so far, each grown by the gap, are one region. A copy that does not overlap it
 * keeps its distance from all of them.
 */
export class VirtualBin {
  readonly bounds: Bounds;
  readonly area: number;
  #taken: Path[] = [];
  #takenBox: Bounds | null = null;
  readonly #shape: Path | null;
  readonly #exclusions: readonly Path[];

  constructor(bin: BinPolygon, exclusions: readonly Polygon[]) {
    this.bounds = getPolygonBounds(bin);
    this.area = Math.abs(polygonArea(bin));
    const isRectangle = this.area > RECTANGULAR_ABOVE * this.bounds.width * this.bounds.height;
    this.#shape = isRectangle ? null : toPath(bin);
    this.#exclusions = exclusions.map((exclusion) => toPath(exclusion));
  }

  add(outline: Polygon, gap: number): void {
    const path = toPath(outline);
    const grown = gap > 0 ? offset([path], gap * CLIPPER_SCALE) : [];
    this.#taken = unite([...this.#taken, ...(grown.length > 0 ? grown : [path])]);
    const box = getPolygonBounds(outline);
    const before = this.#takenBox ?? box;
    // Corners grow to twice the gap at most.
    const minX = Math.min(before.minX, box.minX - 2 * gap);
    const minY = Math.min(before.minY, box.minY - 2 * gap);
    const maxX = Math.max(before.maxX, box.maxX + 2 * gap);
    const maxY = Math.max(before.maxY, box.maxY + 2 * gap);
    this.#takenBox = { minX, minY, maxX, maxY, width: maxX - minX, height: maxY - minY };
  }

  /** Whether a copy may be there. No gap is kept from the bin's edge and from exclusions. */
  hasRoomFor(outline: Polygon): boolean {
    const box = getPolygonBounds(outline);
    if (!liesWithin(box, this.bounds)) return false;
    const path = toPath(outline);
    if (this.#takenBox && meet(box, this.#takenBox) && Math.max(0, ...sharedAreas(path, this.#taken)) > NEGLIGIBLE) {
      return false;
    }
    if (this.#shape) {
      const whole = Math.abs(signedArea(path)) / CLIPPER_SCALE ** 2;
      if (sum(sharedAreas(path, [this.#shape])) < LEAST_INSIDE * whole) return false;
    }
    return !this.#exclusions.some((exclusion) => sum(sharedAreas(path, [exclusion])) > NEGLIGIBLE);
  }
}

/** Of each piece that a part and a region have in common. */
function sharedAreas(part: Path, region: readonly Path[]): number[] {
  return intersect([part], region).map((piece) => Math.abs(signedArea(piece)) / CLIPPER_SCALE ** 2);
}

function sum(values: readonly number[]): number {
  return values.reduce((total, value) => total + value, 0);
}

function liesWithin(box: Bounds, bin: Bounds): boolean {
  return (
    box.minX >= bin.minX - BIN_TOLERANCE &&
    box.minY >= bin.minY - BIN_TOLERANCE &&
    box.maxX <= bin.maxX + BIN_TOLERANCE &&
    box.maxY <= bin.maxY + BIN_TOLERANCE
  );
}

function meet(a: Bounds, b: Bounds): boolean {
  return a.minX <= b.maxX && b.minX <= a.maxX && a.minY <= b.maxY && b.minY <= a.maxY;
}
