import { checkPolygonCollision } from '../../lib/node-nofit/index.ts';
import { subtract } from '../../shared/geometry/clipper.ts';
import { overlaps } from '../../shared/geometry/overlap.ts';
import { type Path, toPath, toPolygon } from '../../shared/geometry/path.ts';
import {
  type BinPolygon,
  type Bounds,
  type Box,
  boxesOverlap,
  cornersOf,
  getPolygonBounds,
  type Polygon,
  polygonArea,
  translatePolygon,
} from '../../shared/geometry/polygon.ts';
import type { ServiceLogger } from '../base/ServiceLogger.ts';
import type { RowPartPlacement, SheetBounds } from './rowRecords.ts';
import type { Place } from './turnedPart.ts';

/** What the last digits of a sum may differ by. */
const ROUNDING = 1e-7;

/** The sheet while rows are laid on it: what lies where, and whether one more copy may lie somewhere. */
export class RowSheet {
  readonly binBounds: Bounds;
  readonly binArea: number;
  /** Where rows end. */
  readonly rowLimit: number;
  /** In the order in which they were placed; `placedPolygons` holds the outline of each where it lies. */
  readonly allPlacements: RowPartPlacement[] = [];
  readonly placedPolygons: Polygon[] = [];
  private readonly placedBoxes: Bounds[] = [];
  private readonly exclusionBoxes: Bounds[];
  /** What the bin's outline leaves out of its box, as the notches for register marks. */
  private readonly cutOuts: { path: Path; box: Bounds }[];

  constructor(
    readonly bin: BinPolygon,
    readonly sheetBounds: SheetBounds,
    readonly exclusions: Polygon[],
    readonly padding: number,
    private readonly logger: ServiceLogger,
  ) {
    this.binBounds = getPolygonBounds(bin);
    this.binArea = Math.abs(polygonArea(bin));
    this.rowLimit = sheetBounds.maxX - padding;
    this.exclusionBoxes = exclusions.map(getPolygonBounds);
    this.cutOuts = subtract([toPath(cornersOf(this.binBounds))], [toPath(bin)]).map((path) => {
      return { path, box: getPolygonBounds(toPolygon(path)) };
    });
  }

  add({ part, x, y }: Place, row: Pick<RowPartPlacement, 'rowNumber' | 'partIndexInRow'>): number {
    const { path, rotation, polygon, minX, minY } = part;
    const { id, source } = path;
    const entry = { x: x - minX, y: y - minY, id, rotation, polygon, source, path, ...row };
    const index = this.allPlacements.push(entry) - 1;
    this.outline(index);
    return index;
  }

  move(index: number, { part, x, y }: Place): void {
    const { rotation, polygon, minX, minY } = part;
    Object.assign(this.allPlacements[index]!, { x: x - minX, y: y - minY, rotation, polygon });
    this.outline(index);
  }

  placeOf(index: number): Place {
    const { path, rotation, polygon, x, y } = this.allPlacements[index]!;
    const bounds = getPolygonBounds(polygon);
    return { part: { path, rotation, polygon, ...bounds }, x: x + bounds.minX, y: y + bounds.minY };
  }

  outlinesWithout(indices: readonly number[]): Polygon[] {
    return this.placedPolygons.filter((_, index) => !indices.includes(index));
  }

  boxOf(index: number): Bounds {
    return this.placedBoxes[index]!;
  }

  fitsRow({ width }: { width: number }, x: number): boolean {
    return x + width <= this.rowLimit + ROUNDING;
  }

  isInsideBin(place: Place): boolean {
    return this.isInsideBox(place) && !this.reachesIntoCutOut(place);
  }

  /** Whatever the bin leaves out of its box. */
  isInsideBox(place: Place): boolean {
    const box = boxAt(place);
    const { minX, minY, maxX, maxY } = this.binBounds;
    if (box.minX < minX - ROUNDING || box.maxX > maxX + ROUNDING) return false;
    return box.minY >= minY - ROUNDING && box.maxY <= maxY + ROUNDING;
  }

  private reachesIntoCutOut(place: Place): boolean {
    const box = boxAt(place);
    const near = this.cutOuts.filter((cutOut) => tooClose(box, cutOut.box, 0));
    if (near.length === 0) return false;
    const outline = toPath(outlineAt(place));
    return near.some(({ path }) => overlaps(outline, [path]));
  }

  /** The first placed copy, but for those to ignore, that the copy would hit or come too close to. */
  hit(place: Place, ignoring: readonly number[] = []): number | undefined {
    const box = boxAt(place);
    const index = this.placedBoxes.findIndex((other, at) => {
      return tooClose(box, other, this.padding) && !ignoring.includes(at) && this.collides(place, at);
    });
    return index < 0 ? undefined : index;
  }

  /** The box of the first exclusion that the copy's own box comes too close to. */
  exclusionNear(place: Place): Bounds | undefined {
    const box = boxAt(place);
    return this.exclusionBoxes.find((exclusion) => tooClose(box, exclusion, this.padding));
  }

  /** The first placed copy, but for the one to ignore, whose box the copy's own box comes too close to. */
  boxHit(place: Place, ignoring?: number): number | undefined {
    const box = boxAt(place);
    const index = this.placedBoxes.findIndex((other, at) => tooClose(box, other, this.padding) && at !== ignoring);
    return index < 0 ? undefined : index;
  }

  /** Stricter than `hit`: no box may come too close to any other. */
  isClearOfBoxes(place: Place, ignoring?: number): boolean {
    return this.boxHit(place, ignoring) === undefined && !this.exclusionNear(place);
  }

  isFree(place: Place, ignoring: readonly number[] = []): boolean {
    return this.isInsideBin(place) && !this.exclusionNear(place) && this.hit(place, ignoring) === undefined;
  }

  private outline(index: number): void {
    const { polygon, x, y } = this.allPlacements[index]!;
    this.placedPolygons[index] = translatePolygon(polygon, x, y);
    this.placedBoxes[index] = getPolygonBounds(this.placedPolygons[index]);
  }

  private collides({ part, x, y }: Place, index: number): boolean {
    const { path, rotation } = this.allPlacements[index]!;
    const { minX, minY } = this.boxOf(index);
    try {
      return checkPolygonCollision({
        poly1: path.polygon,
        poly1X: minX,
        poly1Y: minY,
        poly1Rotation: rotation,
        poly2: part.path.polygon,
        poly2X: x,
        poly2Y: y,
        poly2Rotation: part.rotation,
        padding: this.padding,
      });
    } catch (error) {
      this.logger.warn(`checkPolygonCollision error (fallback to AABB): ${(error as Error).message}`);
      return true;
    }
  }
}

export function outlineAt({ part, x, y }: Place): Polygon {
  return translatePolygon(part.polygon, x - part.minX, y - part.minY);
}

function boxAt({ part, x, y }: Place): Box {
  return { minX: x, minY: y, maxX: x + part.width, maxY: y + part.height };
}

/** Boxes at exactly the padding are not too close. */
function tooClose(a: Box, b: Box, padding: number): boolean {
  return boxesOverlap(a, b, padding - ROUNDING);
}
