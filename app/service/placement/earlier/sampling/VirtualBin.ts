import { intersect, offset, unite } from '../../../../shared/geometry/clipper.ts';
import { CLIPPER_SCALE, type Path, signedArea, toPath, toPolygon } from '../../../../shared/geometry/path.ts';
import {
  type BinPolygon,
  type Bounds,
  type Box,
  getPolygonBounds,
  type Polygon,
  polygonArea,
} from '../../../../shared/geometry/polygon.ts';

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
  #takenBox: Box | null;
  readonly #shape: Path | null;

  constructor(
    bin: BinPolygon,
    private readonly exclusions: readonly Polygon[],
    /** Grows with every copy. */
    readonly taken: Path[] = [],
    private readonly scale = CLIPPER_SCALE,
    takenBox: Box | null = boundsOfPaths(taken, scale),
  ) {
    this.bounds = getPolygonBounds(bin);
    this.area = Math.abs(polygonArea(bin));
    const isRectangle = this.area > RECTANGULAR_ABOVE * this.bounds.width * this.bounds.height;
    this.#shape = isRectangle ? null : toPath(bin, scale);
    this.#takenBox = takenBox;
  }

  add(outline: Polygon, gap: number): void {
    addCopy(this.taken, outline, gap, this.scale);
    this.#takenBox = boundsOfPaths(this.taken, this.scale);
  }

  /** Whether a copy may be there. No gap is kept from the bin's edge and from exclusions. */
  hasRoomFor(outline: Polygon): boolean {
    const { scale, taken } = this;
    const box = getPolygonBounds(outline);
    if (!liesWithin(box, this.bounds, BIN_TOLERANCE)) return false;
    const path = toPath(outline, scale);
    if (this.#takenBox && meet(box, this.#takenBox)) {
      if (sharedAreas(path, taken, scale).some((area) => area > NEGLIGIBLE)) return false;
    }
    if (this.#shape) {
      const whole = Math.abs(signedArea(path)) / scale ** 2;
      if (sum(sharedAreas(path, [this.#shape], scale)) < LEAST_INSIDE * whole) return false;
    }
    return !this.exclusions.some((exclusion) => polygonsOverlap(outline, exclusion, 0, scale));
  }
}

/** Adds a copy, grown by the gap, to the region that is taken. */
export function addCopy(taken: Path[], outline: Polygon, gap: number, scale = CLIPPER_SCALE): void {
  const path = toPath(outline, scale);
  const grown = gap > 0 ? offset([path], gap * scale) : [];
  // United alone first: an outline of the other winding would cancel out what it overlaps.
  const copy = unite(grown.length > 0 ? grown : [path]);
  taken.splice(0, taken.length, ...(taken.length > 0 ? unite([...taken, ...copy]) : copy));
}

export function boundsOfPaths(paths: readonly Path[], scale = CLIPPER_SCALE): Bounds | null {
  return paths.length > 0 ? getPolygonBounds(paths.flatMap((path) => toPolygon(path, scale))) : null;
}

/** Without a gap, an overlap must be worth mentioning; with one, the least that comes too close counts. */
export function polygonsOverlap(one: Polygon, other: Polygon, gap = 0, scale = CLIPPER_SCALE): boolean {
  const path = toPath(one, scale);
  const obstacle = toPath(other, scale);
  const grown = gap > 0 ? offset([obstacle], gap * scale) : [];
  if (grown.length > 0) return intersect([path], grown).length > 0;
  return sum(sharedAreas(path, [obstacle], scale)) > NEGLIGIBLE;
}

export function liesWithin(box: Box, bin: Box, tolerance: number): boolean {
  return (
    box.minX >= bin.minX - tolerance &&
    box.minY >= bin.minY - tolerance &&
    box.maxX <= bin.maxX + tolerance &&
    box.maxY <= bin.maxY + tolerance
  );
}

/** Of each piece that a part and a region have in common. */
function sharedAreas(part: Path, region: readonly Path[], scale: number): number[] {
  return intersect([part], region).map((piece) => Math.abs(signedArea(piece)) / scale ** 2);
}

function sum(values: readonly number[]): number {
  return values.reduce((total, value) => total + value, 0);
}

function meet(a: Box, b: Box): boolean {
  return a.minX <= b.maxX && b.minX <= a.maxX && a.minY <= b.maxY && b.minY <= a.maxY;
}
