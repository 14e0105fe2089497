import { calculateIFP } from '../../lib/node-nofit/index.ts';
import { offset, simplify, subtract, unite } from '../../shared/geometry/clipper.ts';
import type { NoFit } from '../../shared/geometry/nofit.ts';
import { type Path, reversed, signedArea, toPath, toPolygon } from '../../shared/geometry/path.ts';
import {
  type BinPolygon,
  type Bounds,
  cornersOf,
  getPolygonBounds,
  type Point,
  type Polygon,
  polygonArea,
  translatePolygon,
  withChildren,
} from '../../shared/geometry/polygon.ts';
import type { ServiceLogger } from '../base/ServiceLogger.ts';
import { type NfpCache, nfpKey } from './nfpCache.ts';
import type { PlacementConfig } from './PlacementBase.ts';
import type { PartPlacement, PlacementResult } from './records.ts';

/** A copy whose polygon is already turned. */
export interface TurnedPath {
  readonly id: number;
  readonly polygon: Polygon;
  readonly rotation: number;
  readonly source: string;
}

export interface SheetOrder {
  /** In the order in which they are placed. */
  readonly paths: readonly TurnedPath[];
  readonly bin: BinPolygon;
  readonly cache: NfpCache;
  readonly config: PlacementConfig;
  /** What the placed parts' box costs for its width and its height. */
  readonly weights: { readonly width: number; readonly height: number };
  readonly logger: ServiceLogger;
}

const TIME_BUDGET_MS = 30_000;
const MAX_FAILURES = 10;
const MAX_CANDIDATES = 200;
/** Regions below this area, in square nesting units, are leftovers of clipping. */
const SMALLEST_AREA = 0.1;

type Outcome = 'placed' | 'skipped' | 'noRoom';

/** Places part after part, each at the corner of its free region that keeps the placed parts' box smallest. */
export function placeOneByOne(order: SheetOrder): PlacementResult<TurnedPath> {
  const { paths, bin, logger } = order;
  const area = Math.abs(polygonArea(bin));
  if (paths.length === 0) return { placements: [], fitness: 0, unplaced: [], area };

  const sheet = new Sheet(order);
  sheet.fill(paths, TIME_BUDGET_MS);

  const placedIds = new Set(sheet.placed.map(({ path }) => path.id));
  const unplaced = paths.filter(({ id }) => !placedIds.has(id));
  const placements = sheet.placed.map(({ path: { id, rotation }, x, y }): PartPlacement => ({ x, y, id, rotation }));
  if (placements.length === 0) logger.warn('No placements made');
  const fitness = 1 + (placements.length > 0 ? sheet.box.width / area : 0) + 2 * unplaced.length;
  logger.log(
    `Placement complete: ${placements.length} placed, ${unplaced.length} unplaced, fitness ${fitness.toFixed(4)}`,
  );
  return { placements: placements.length > 0 ? [placements] : [], fitness, unplaced, area };
}

interface PlacedPath {
  readonly path: TurnedPath;
  readonly x: number;
  readonly y: number;
}

/** One sheet while it fills. Copies of one shape share their inner fit and the union of what blocks them. */
export class Sheet {
  readonly placed: PlacedPath[] = [];
  box: Bounds = getPolygonBounds([]);
  protected readonly scale: number;
  /** Free regions below this area, in square nesting units, are not worth a try. */
  protected readonly smallestRoom: number = SMALLEST_AREA;
  readonly #order: Omit<SheetOrder, 'paths'>;
  readonly #innerFits = new Map<string, NoFit>();
  readonly #blocked = new Map<string, { region: Path[]; covers: number }>();

  constructor(order: Omit<SheetOrder, 'paths'>) {
    this.#order = order;
    this.scale = order.config.clipperScale;
  }

  /** Until the time is over, or one copy after the other has found no room. */
  fill(paths: readonly TurnedPath[], longestMs = Number.POSITIVE_INFINITY): void {
    const { logger } = this.#order;
    const started = performance.now();
    let failures = 0;
    for (const [index, path] of paths.entries()) {
      const elapsed = performance.now() - started;
      if (index > 0 && index % 10 === 0 && elapsed > longestMs) {
        const state = `part ${index} of ${paths.length}, ${this.placed.length} placed`;
        logger.log(`[PLACEMENT] Timeout after ${(elapsed / 1000).toFixed(1)}s: ${state}`);
        return;
      }
      const outcome = this.place(path);
      if (outcome === 'placed') failures = 0;
      if (outcome === 'noRoom' && ++failures === MAX_FAILURES) {
        logger.log(`[PLACEMENT] Early exit: ${failures} consecutive failures (no free region), stopping placement`);
        return;
      }
    }
  }

  protected place(path: TurnedPath): Outcome {
    const { logger } = this.#order;
    const innerFit = this.#innerFit(path);
    if (!isUsable(innerFit)) {
      logger.fileOnly(`Part ${path.id} cannot fit in bin (invalid IFP)`);
      return 'skipped';
    }
    const unknown = this.placed.find((other) => !this.#noFit(other.path, path));
    if (unknown) {
      logger.warn(`Missing NFP: A=${unknown.path.id}, B=${path.id}`);
      return 'skipped';
    }
    const position = this.placed.length === 0 ? leftmost(innerFit.flat()) : this.#bestPosition(path, innerFit);
    if (position === 'skipped' || position === 'noRoom') return position;

    const reference = path.polygon[0]!;
    const x = position.x - reference.x;
    const y = position.y - reference.y;
    this.box = joined(this.placed.length > 0 ? this.box : undefined, getPolygonBounds(path.polygon), x, y);
    this.placed.push({ path, x, y });
    return 'placed';
  }

  /** Where the last copy of this shape could not go because of those before it, less the gap. */
  protected blockedFor(path: TurnedPath): Path[] | undefined {
    return this.#blocked.get(shapeKey(path))?.region;
  }

  #innerFit(path: TurnedPath): NoFit {
    const key = shapeKey(path);
    const known = this.#innerFits.get(key);
    if (known && isUsable(known)) return known;
    const { bin, logger } = this.#order;
    let innerFit: NoFit;
    try {
      innerFit = calculateIFP({ A: withChildren(bin, bin.children), B: path.polygon }) ?? [];
    } catch (error) {
      logger.error(`IFP of part ${path.id} failed: ${(error as Error).message}`);
      innerFit = boxInnerFit(bin, path.polygon);
      if (innerFit.length > 0) logger.warn(`Using fallback bounding box IFP for path ${path.id}`);
    }
    this.#innerFits.set(key, innerFit);
    return innerFit;
  }

  #noFit(fixed: TurnedPath, moving: TurnedPath): NoFit | null | undefined {
    return this.#order.cache.get(
      nfpKey({ A: fixed.id, B: moving.id, inside: false, Arotation: fixed.rotation, Brotation: moving.rotation }),
    );
  }

  #bestPosition(path: TurnedPath, innerFit: NoFit): Point | 'skipped' | 'noRoom' {
    let free: Path[];
    try {
      free = this.#freeRegion(path, innerFit);
    } catch (error) {
      this.#order.logger.warn(`NFP union failed for path ${path.id}: ${(error as Error).message}`);
      return 'skipped';
    }
    const candidates = thinnedOut(free.flatMap((piece) => toPolygon(piece, this.scale)));
    return candidates.length > 0 ? this.#cheapest(candidates, path.polygon) : 'noRoom';
  }

  #freeRegion(path: TurnedPath, innerFit: NoFit): Path[] {
    const { spacing } = this.#order.config;
    const blocked = this.#blockedRegion(path);
    const spaced = spacing > 0 && blocked.length > 0 ? this.widen(blocked, spacing * this.scale) : blocked;
    const obstacles = spaced.length > 0 ? spaced : blocked;
    // Holes of the inner fit are the bin's exclusions.
    const exclusions = innerFit.flatMap((ring) => ring.children ?? []);
    const free = subtract(
      innerFit.map((ring) => this.#region(ring)),
      [...obstacles, ...exclusions.map((ring) => this.#region(ring))],
    );
    return simplify(free, 0.0001 * this.scale).filter((piece) => this.#counts(piece, this.smallestRoom));
  }

  /** Only what was placed since the last copy of the same shape is added to the union. */
  #blockedRegion(path: TurnedPath): Path[] {
    const key = shapeKey(path);
    const known = this.#blocked.get(key) ?? { region: [], covers: 0 };
    if (known.covers === this.placed.length) return known.region;
    const added = this.placed
      .slice(known.covers)
      .flatMap((other) =>
        (this.#noFit(other.path, path) ?? [])
          .map((ring) => this.#region(translatePolygon(ring, other.x, other.y)))
          .filter((ring) => this.#counts(ring, SMALLEST_AREA)),
      );
    const region = this.join([...known.region, ...added]);
    this.#blocked.set(key, { region, covers: this.placed.length });
    return region;
  }

  protected join(regions: readonly Path[]): Path[] {
    return simplify(unite(regions), 0.01 * this.scale).filter((piece) => piece.length >= 6);
  }

  protected widen(region: readonly Path[], distance: number): Path[] {
    return offset(region, distance);
  }

  /** One winding for all: rings of opposite winding would cancel each other out where they overlap. */
  #region(ring: Polygon): Path {
    const path = toPath(ring, this.scale);
    return signedArea(path) < 0 ? reversed(path) : path;
  }

  #counts(piece: Path, smallestArea: number): boolean {
    return piece.length >= 6 && Math.abs(signedArea(piece)) >= smallestArea * this.scale ** 2;
  }

  #cheapest(candidates: readonly Point[], polygon: Polygon): Point {
    const { weights } = this.#order;
    const reference = polygon[0]!;
    const bounds = getPolygonBounds(polygon);
    let best = candidates[0]!;
    let lowest = Number.POSITIVE_INFINITY;
    for (const candidate of candidates) {
      const box = joined(this.box, bounds, candidate.x - reference.x, candidate.y - reference.y);
      const cost = box.width * weights.width + box.height * weights.height;
      if (cost < lowest || (Math.abs(cost - lowest) < 0.0001 && candidate.x < best.x)) {
        best = candidate;
        lowest = cost;
      }
    }
    return best;
  }
}

function shapeKey({ source, rotation }: TurnedPath): string {
  return `${source}_${rotation}`;
}

function isUsable(innerFit: NoFit): boolean {
  return (innerFit[0]?.length ?? 0) >= 3;
}

function leftmost(points: readonly Point[]): Point {
  return points.reduce((best, point) => (point.x < best.x ? point : best));
}

/** The positions at which the part's box lies in the bin's box. */
function boxInnerFit(bin: Polygon, polygon: Polygon): NoFit {
  const outer = getPolygonBounds(bin);
  const inner = getPolygonBounds(polygon);
  const reference = polygon[0]!;
  const minX = outer.minX - inner.minX + reference.x;
  const minY = outer.minY - inner.minY + reference.y;
  const maxX = outer.maxX - inner.maxX + reference.x;
  const maxY = outer.maxY - inner.maxY + reference.y;
  if (maxX < minX || maxY < minY) return [];
  return [cornersOf({ minX, minY, maxX, maxY })];
}

/** At most 201 candidates, spread evenly from left to right. */
export function thinnedOut(candidates: Point[]): Point[] {
  if (candidates.length <= MAX_CANDIDATES) return candidates;
  const sorted = candidates.sort((a, b) => a.x - b.x || a.y - b.y);
  const step = Math.ceil(sorted.length / MAX_CANDIDATES);
  return sorted.filter((_, index) => index % step === 0 || index === sorted.length - 1);
}

function joined(box: Bounds | undefined, part: Bounds, x: number, y: number): Bounds {
  const minX = Math.min(box?.minX ?? Number.POSITIVE_INFINITY, part.minX + x);
  const minY = Math.min(box?.minY ?? Number.POSITIVE_INFINITY, part.minY + y);
  const maxX = Math.max(box?.maxX ?? Number.NEGATIVE_INFINITY, part.maxX + x);
  const maxY = Math.max(box?.maxY ?? Number.NEGATIVE_INFINITY, part.maxY + y);
  return { minX, minY, maxX, maxY, width: maxX - minX, height: maxY - minY };
}
