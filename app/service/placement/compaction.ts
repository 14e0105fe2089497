/*
 * Tightens a finished sheet by trial shifts. The constructor turns placements and exclusions into
 * obstacles, insets a bin of more than four corners, and files the parts in a grid by their boxes.
 * Each pass then visits the parts from the smallest y on and tests their shifts against near
 * neighbours, exclusions and bin. An accepted shift updates the placement, the derived geometry
 * and the grid together, so that the parts that follow are tested against the new position.
 */
import { offset } from '../../shared/geometry/clipper.ts';
import { overlaps } from '../../shared/geometry/overlap.ts';
import { type Path, toPath, toPolygon, translated } from '../../shared/geometry/path.ts';
import {
  type BinPolygon,
  type Bounds,
  boxesOverlap,
  getPolygonBounds,
  type Polygon,
  translatePolygon,
} from '../../shared/geometry/polygon.ts';
import type { TurnedPath } from './oneByOne.ts';
import { grow, type PlacementBase } from './PlacementBase.ts';
import type { PartPlacement } from './records.ts';
import { SpatialGrid } from './SpatialGrid.ts';

/**
 * Pushes every part up and then left, as far as it stays in the bin and keeps the gap: a no-fit placer only knows the
 * corners of its free regions and leaves small spaces between irregular neighbours. The placements are changed in place.
 */
export function compactPlacements(
  placements: PartPlacement[],
  paths: readonly TurnedPath[],
  bin: BinPolygon,
  placer: PlacementBase,
): PartPlacement[] {
  if (placements?.length) new Compaction(placements, paths, bin, placer).run();
  return placements;
}

/** What a part must keep clear of: its outline, and the same grown by the gap. */
interface Obstacle {
  outline: Polygon;
  bounds: Bounds;
  /** Empty when growing the outline left nothing. */
  padded: Path[];
}

/**
 * `outline`, `bounds`, `path` and `padded` describe the same position and must change together, as
 * `#move` does. `path` is not grown: a moving part is tested ungrown against grown obstacles, so
 * the gap counts once.
 */
interface Entry extends Obstacle {
  placement: PartPlacement;
  path: Path;
}

class Compaction {
  readonly #scale: number;
  readonly #padding: number;
  readonly #binBounds: Bounds;
  readonly #steps: readonly [coarse: number, fine: number];
  /** The bin less the gap along its edge; a rectangular bin needs none. */
  readonly #regions: readonly Polygon[];
  readonly #exclusions: readonly Obstacle[];
  readonly #entries: Entry[];
  readonly #grid: SpatialGrid<Entry>;

  constructor(
    placements: readonly PartPlacement[],
    paths: readonly TurnedPath[],
    bin: BinPolygon,
    private readonly placer: PlacementBase,
  ) {
    this.#scale = placer.config.clipperScale;
    this.#padding = placer.config.spacing || 0;
    this.#binBounds = getPolygonBounds(bin);
    const span = Math.max(this.#binBounds.width, this.#binBounds.height);
    // A bin 170 wide and 113.4 high gets steps of 1.7 and 0.17; for small bins the floors of 0.5
    // and 0.1 limit the number of trials.
    const coarse = Math.max(span * 0.01, 0.5);
    this.#steps = [coarse, Math.max(coarse * 0.1, 0.1)];
    this.#regions = bin.length > 4 ? this.#containmentRegions(bin) : [];
    this.#exclusions = (bin.children ?? []).map((outline) => this.#obstacle(outline));

    const pathsById = new Map(paths.map((path) => [path.id, path]));
    // A placement whose path is not in the list gets no entry and stays where it is.
    this.#entries = placements.flatMap((placement) => {
      const path = pathsById.get(placement.id);
      if (!path) return [];
      const outline = translatePolygon(path.polygon, placement.x, placement.y);
      return [{ placement, path: toPath(outline, this.#scale), ...this.#obstacle(outline) }];
    });
    const sides = this.#entries.reduce((sum, { bounds }) => sum + bounds.width + bounds.height, 0);
    // The cell is about as wide as the average side of a part: two parts of 10 × 10 give 40 / 4 =
    // 10. `|| 1` avoids dividing 0 by 0 without entries, and `span / 50` keeps tiny parts from
    // making very many cells.
    this.#grid = new SpatialGrid(Math.max(sides / (2 * this.#entries.length || 1), span / 50, 1));
    for (const entry of this.#entries) this.#grid.add(entry, entry.bounds);
  }

  run(): void {
    const { logger } = this.placer;
    const [coarse, fine] = this.#steps;
    const passes = this.#entries.length > 80 ? 2 : 3;
    const total = { x: 0, y: 0 };
    let pass = 0;
    while (pass < passes) {
      pass++;
      const { x, y, moves } = this.#pass();
      total.x += x;
      total.y += y;
      const distance = Math.abs(x) + Math.abs(y);
      logger.fileOnly(`[COMPACT] Pass ${pass}: ${distance.toFixed(2)} in all; ${moves.join(', ') || 'no long move'}`);
      // Shifts are never positive, so the sums cannot cancel out: a small distance means that the
      // pass really moved little.
      if (distance < Math.max(coarse * 0.5, 0.5)) break;
    }
    logger.log(
      `[COMPACT] ${pass} passes, moved by ${total.x.toFixed(2)}, ${total.y.toFixed(2)} in steps of ${coarse} and ${fine}`,
    );
  }

  #pass() {
    const sum = { x: 0, y: 0, moves: [] as string[] };
    // Parts nearest the top left go first and vacate room that those behind them can use in the
    // same pass.
    this.#entries.sort((a, b) => a.bounds.minY - b.bounds.minY || a.bounds.minX - b.bounds.minX);
    for (const entry of this.#entries) {
      const dy = this.#slide((shift) => this.#isFree(entry, 0, shift));
      // Tested with `dy` already applied, so the accepted pair of shifts has been checked as one
      // position.
      const dx = this.#slide((shift) => this.#isFree(entry, shift, dy));
      if (dx === 0 && dy === 0) continue;
      this.#move(entry, dx, dy);
      sum.x += dx;
      sum.y += dy;
      const long = this.#steps[0] / 2;
      if (-dx >= long || -dy >= long)
        sum.moves.push(`part ${entry.placement.id} by ${dx.toFixed(2)}, ${dy.toFixed(2)}`);
    }
    return sum;
  }

  /** The way to smaller coordinates: in coarse steps as far as they go, then in fine ones. */
  #slide(isFree: (shift: number) => boolean): number {
    let shift = 0;
    // With steps of 1.7 and 0.17 and 4 units of free way, two coarse steps reach 3.4 and three
    // fine ones 3.91. The bin's edge ends the loop at the latest. The starting position is not
    // tested: a part without a free step stays put.
    for (const step of this.#steps) while (isFree(shift - step)) shift -= step;
    return shift;
  }

  #isFree(entry: Entry, dx: number, dy: number): boolean {
    const bounds = shifted(entry.bounds, dx, dy);
    // The tiny allowance lets a part that stands exactly one gap from the edge pass despite
    // rounding. Only the left and top sides are compared, because shifts only lower the
    // coordinates.
    const margin = this.#padding - 0.000001;
    if (bounds.minX < this.#binBounds.minX + margin || bounds.minY < this.#binBounds.minY + margin) return false;

    let outline: Polygon | undefined;
    // Built on first need and then reused: many trials are settled by the boxes alone.
    const movedOutline = () => {
      outline ??= translatePolygon(entry.outline, dx, dy);
      return outline;
    };
    let path: Path | undefined;
    const collides = (obstacle: Obstacle) => {
      if (!boxesOverlap(bounds, obstacle.bounds, this.#padding)) return false;
      // Without a grown outline to compare with, `polygonsIntersect` applies the gap itself and
      // can fall back on distances between corners.
      if (obstacle.padded.length === 0) {
        return this.placer.polygonsIntersect(movedOutline(), obstacle.outline, this.#padding);
      }
      path ??= this.#shifted(entry.path, dx, dy);
      return overlaps(path, obstacle.padded);
    };
    for (const neighbour of this.#grid.near(bounds, this.#padding)) {
      // The entry is still filed at its old position and would otherwise block its own short
      // moves.
      if (neighbour !== entry && collides(neighbour)) return false;
    }
    if (this.#exclusions.some(collides)) return false;
    // One region has to hold the whole part; lying partly in two of them is not enough.
    return (
      this.#regions.length === 0 || this.#regions.some((region) => this.placer.polygonInsideBin(movedOutline(), region))
    );
  }

  #move(entry: Entry, dx: number, dy: number): void {
    // Must come before `bounds` changes: the grid works out the cells from the box, and with the
    // new box the entry would linger in its old cells.
    this.#grid.remove(entry, entry.bounds);
    entry.placement.x += dx;
    entry.placement.y += dy;
    entry.outline = translatePolygon(entry.outline, dx, dy);
    entry.bounds = shifted(entry.bounds, dx, dy);
    entry.path = this.#shifted(entry.path, dx, dy);
    // Shifting the grown pieces saves growing the outline again after each move.
    entry.padded = entry.padded.map((piece) => this.#shifted(piece, dx, dy));
    this.#grid.add(entry, entry.bounds);
  }

  #obstacle(outline: Polygon): Obstacle {
    const path = toPath(outline, this.#scale);
    const padded = this.#padding > 0 ? grow(path, this.#padding * this.#scale) : [path];
    return { outline, bounds: getPolygonBounds(outline), padded };
  }

  #containmentRegions(bin: BinPolygon): Polygon[] {
    if (!(this.#padding > 0)) return [bin];
    const { logger } = this.placer;
    try {
      // The inset can split a bin with a narrow neck into several regions. Paths are flat lists of
      // x and y, so 6 numbers are the three corners a region needs at least.
      const regions = offset([toPath(bin, this.#scale)], -this.#padding * this.#scale)
        .filter((piece) => piece.length >= 6)
        .map((piece) => toPolygon(piece, this.#scale));
      // When the inset leaves nothing, or fails, the bin's own outline serves as the region.
      if (regions.length === 0) return [bin];
      logger.log(`[COMPACT] Bin inset by ${this.#padding}: ${regions.length} regions`);
      return regions;
    } catch (error) {
      logger.warn(`[COMPACT] The bin could not be inset: ${(error as Error).message}`);
      return [bin];
    }
  }

  #shifted(path: Path, dx: number, dy: number): Path {
    // Paths hold scaled whole numbers, so the shift is scaled and rounded too: −1.7 becomes
    // −17,000,000 at a scale of 10,000,000.
    return translated(path, Math.round(dx * this.#scale), Math.round(dy * this.#scale));
  }
}

function shifted({ minX, minY, maxX, maxY, width, height }: Bounds, dx: number, dy: number): Bounds {
  return { minX: minX + dx, minY: minY + dy, maxX: maxX + dx, maxY: maxY + dy, width, height };
}
