/*
 * Keeps the earlier placement methods callable under their old names and argument lists, while the
 * work is done by functions in the neighbouring modules. The methods that place whole lists of
 * paths hand over the front itself or its `gridPlacement`, so settings and logger come from there.
 * The smaller ones translate arguments: they drop what is no longer read, turn a signed gap into a
 * distance, move polygons to their place and add `clipperScale`. That scale ties the calls
 * together, since a virtual bin built by one method holds scaled integer coordinates and must be
 * read by the others with the same scale.
 */
import type { Path } from '../../../shared/geometry/path.ts';
import {
  type BinPolygon,
  type Bounds,
  type Box,
  type Point,
  type Polygon,
  pointToSegmentDistance,
  translatePolygon,
} from '../../../shared/geometry/polygon.ts';
import type { RowPlacementOptions } from '../../grid/GridPlacement.ts';
import type { SheetBounds } from '../../grid/rowRecords.ts';
import type { NfpCache } from '../nfpCache.ts';
import type { ClipperPoint } from '../PlacementBase.ts';
import { PlacementFront } from '../PlacementFront.ts';
import type { PlacementPath } from '../records.ts';
import { fillSheets } from './fillSheets.ts';
import { edgeCandidates, generateGridCandidatesFast } from './sampling/edgeCandidates.ts';
import { analyzeExclusionZoneRows, type ExclusionZones, unionExclusionZones } from './sampling/exclusionZones.ts';
import { type GridSamplingOptions, looseness, placePathsGridSampling } from './sampling/gridSampling.ts';
import { placePathsGridSamplingParallel } from './sampling/parallelSampling.ts';
import { rotationWorkerPool } from './sampling/RotationWorkerPool.ts';
import {
  getExclusionBottomEdge,
  getVirtualBinRightEdge,
  getVirtualBinRightEdgeAtY,
  getVirtualBinRightEdges,
} from './sampling/regionEdges.ts';
import type { RowCandidate } from './sampling/rowCandidates.ts';
import { addCopy, boundsOfPaths, polygonsOverlap, VirtualBin } from './sampling/VirtualBin.ts';
import { placeInThreePhases } from './threePhases.ts';
import { placeInTwoPhases, type TwoPhaseOptions } from './twoPhases.ts';

type Paths = readonly PlacementPath[];
type Bin = BinPolygon | null | undefined;

/**
 * The placement front with all methods that it ever had, for code that still names them. Nothing live calls them or
 * loads this folder: the nesting job makes do with `PlacementFront`.
 *
 * Methods whose names end in `_ORIGINAL` were replaced by the one of the same name without it. Arguments with an
 * underscore are no longer read. A virtual bin is the region that the copies placed so far take up, each grown by the gap.
 */
export class PlacementAlgorithm extends PlacementFront {
  /**
   * Being async, it reports the error as a rejected promise, not as a throw at the call; the
   * warning is logged before that.
   */
  async placePathsTwoPhase(): Promise<never> {
    const message = 'placePathsTwoPhase is deprecated. Use placePathsThreePhase instead.';
    this.logger.warn('placePathsTwoPhase is DEPRECATED. Use placePathsThreePhase instead.');
    throw new Error(message);
  }

  /**
   * The front goes along because `fillSheets` takes both `config` and `logger` from it. The answer
   * is null when the bin is missing or has no points.
   */
  async placePaths_ORIGINAL(paths: Paths, bin: Bin, nfpCache: NfpCache) {
    return fillSheets(paths, bin, nfpCache, this);
  }

  async placePathsTwoPhase_ORIGINAL(paths: Paths, bin: Bin, options: TwoPhaseOptions = {}) {
    return placeInTwoPhases(paths, bin, options, this);
  }

  async placePathsThreePhase_ORIGINAL(
    paths: Paths,
    bin: Bin,
    sheetBounds: SheetBounds,
    options: RowPlacementOptions = {},
  ) {
    return placeInThreePhases(paths, bin, sheetBounds, options, this);
  }

  /**
   * Differs from the `_ORIGINAL` variant in two arguments: this one passes on the front's
   * `gridPlacement` and names no source of candidates, the other passes the front itself together
   * with `edgeCandidates`.
   */
  async placePathsGridSampling(paths: Paths, bin: Bin, options: GridSamplingOptions = {}) {
    return placePathsGridSampling(paths, bin, options, this.gridPlacement);
  }

  async placePathsGridSampling_ORIGINAL(paths: Paths, bin: Bin, options: GridSamplingOptions = {}) {
    return placePathsGridSampling(paths, bin, options, this, edgeCandidates);
  }

  async placePathsGridSamplingParallel(paths: Paths, bin: BinPolygon, options: GridSamplingOptions = {}) {
    return placePathsGridSamplingParallel(paths, bin, options, this);
  }

  /** Ends the threads that `placePathsGridSamplingParallel` has started. */
  async terminateWorkerPool(): Promise<void> {
    // The pool belongs to the module and not to this object, so ending it here ends it for all
    // fronts of the process.
    await rotationWorkerPool.terminate();
  }

  /** Paths as plain records, which can be sent to a thread. */
  _serializeClipperPaths(paths: readonly (readonly ClipperPoint[])[] | null | undefined): ClipperPoint[][] {
    // Null and undefined become an empty list. New records are built with X and Y alone, so
    // further fields such as Z are left behind and the caller's points stay untouched.
    if (!Array.isArray(paths)) return [];
    return paths.map((path: readonly ClipperPoint[]) => path.map(({ X, Y }) => ({ X, Y })));
  }

  generateRowBasedCandidates(
    _polygon: Polygon,
    size: Bounds,
    bin: Bounds,
    currentRowX: number,
    currentRowY: number,
    currentRowMaxY: number,
    _tallest: number,
    padding: number,
    isFirst: boolean,
    _rows: readonly unknown[] = [],
    _virtualBin: readonly Path[] = [],
    isRemnant = false,
    exclusions: ExclusionZones = [],
  ): RowCandidate[] {
    // A null row is what marks the first copy, so the three row values are ignored then. `right`
    // is where the last copy ends and `bottom` is the lowest edge of the row, from which the next
    // row is measured.
    const row = isFirst ? null : { y: currentRowY, right: currentRowX, bottom: currentRowMaxY };
    // The gap may come with either sign. Exclusions count only on a remnant: a caller that passes
    // them but leaves `isRemnant` false gets candidates that take no notice of them.
    const scene = { bin, gap: Math.abs(padding), keepOff: isRemnant ? exclusions : [] };
    return edgeCandidates(size, row, scene, this.logger);
  }

  generateGridCandidatesFast(
    polygon: Polygon,
    size: Bounds,
    _binPolygon: Polygon,
    bin: Bounds,
    _virtualBin: readonly Path[],
    virtualBinBounds: Box | null,
    _exclusions: ExclusionZones,
    padding: number,
    _gridStep: number,
    isFirst: boolean,
  ): RowCandidate[] {
    // For the first copy the bounds are withheld even if given, which leads to the single starting
    // position, the same as when nothing has been placed yet.
    return generateGridCandidatesFast(polygon, size, bin, isFirst ? null : virtualBinBounds, padding);
  }

  /**
   * The result can be null, so callers need a fallback such as an empty list before they use it as
   * a virtual bin. With the default padding of 0 the outlines are joined at their own size.
   */
  unionExclusionZones(exclusions: ExclusionZones, padding = 0): Path[] | null {
    return unionExclusionZones(exclusions, padding, this.logger, this.config.clipperScale);
  }

  analyzeExclusionZoneRows(exclusions: ExclusionZones) {
    return analyzeExclusionZoneRows(exclusions);
  }

  /**
   * A null union, as `unionExclusionZones` may return it, is treated like an empty one.
   */
  getExclusionBottomEdge(union: readonly Path[] | null, bin: Bounds, step: number): Point[] {
    return getExclusionBottomEdge(union ?? [], bin, step, this.config.clipperScale);
  }

  /**
   * `yMin` and `yMax` are in sheet units, although the paths are scaled. Null means that the
   * region does not reach into that band, which is not the same as an edge at 0.
   */
  getVirtualBinRightEdgeAtY(virtualBin: readonly Path[], yMin: number, yMax: number): number | null {
    return getVirtualBinRightEdgeAtY(virtualBin, yMin, yMax, this.config.clipperScale);
  }

  getVirtualBinRightEdges(virtualBin: readonly Path[]): Point[] {
    return getVirtualBinRightEdges(virtualBin, this.config.clipperScale);
  }

  getVirtualBinRightEdge(virtualBin: readonly Path[], bin: Bounds): Point[] {
    return getVirtualBinRightEdge(virtualBin, bin, this.config.clipperScale);
  }

  /** Adds a copy in place. */
  updateVirtualBin(virtualBin: Path[], polygon: Polygon, { x, y }: Point, padding: number): void {
    // The polygon is moved before it is grown, and the caller's array is changed, so a list that
    // must stay as it is has to be copied first.
    addCopy(virtualBin, translatePolygon(polygon, x, y), Math.abs(padding), this.config.clipperScale);
  }

  /**
   * An empty region has no bounds and gives null, which `generateGridCandidatesFast` accepts as
   * its `virtualBinBounds`.
   */
  getVirtualBinBounds(virtualBin: readonly Path[]): Bounds | null {
    return boundsOfPaths(virtualBin, this.config.clipperScale);
  }

  validatePlacementFast(
    polygon: Polygon,
    { x, y }: Point,
    bin: BinPolygon,
    _binBounds: Bounds,
    _binPath: Path,
    virtualBin: Path[],
    virtualBinBounds: Box | null | undefined,
    exclusions: ExclusionZones,
  ): boolean {
    const { clipperScale } = this.config;
    // The region is wrapped anew on every call, so nothing is remembered between checks. Bounds
    // the caller already has are passed on; null becomes undefined, as the parameter is optional.
    const filled = new VirtualBin(bin, exclusions, virtualBin, clipperScale, virtualBinBounds ?? undefined);
    // The part is tested at its own size, because the copies in the virtual bin have already been
    // grown by the gap. Growing it here as well would count the gap twice.
    return filled.hasRoomFor(translatePolygon(polygon, x, y));
  }

  polygonsOverlap(
    one: Polygon,
    oneX: number,
    oneY: number,
    other: Polygon,
    otherX: number,
    otherY: number,
    padding: number,
  ): boolean {
    // Both polygons are brought into sheet coordinates first, as the offsets are separate for
    // each; the gap is then measured between the moved outlines.
    const outlines = [translatePolygon(one, oneX, oneY), translatePolygon(other, otherX, otherY)] as const;
    return polygonsOverlap(...outlines, Math.abs(padding), this.config.clipperScale);
  }

  calculateInterlockingScore(
    polygon: Polygon,
    { x, y }: Point,
    placed: readonly (Point & { polygon: Polygon })[],
    padding: number,
  ): number {
    // Copies are moved but not turned, so each `polygon` in `placed` must already have its
    // rotation applied.
    const neighbours = placed.map((copy) => translatePolygon(copy.polygon, copy.x, copy.y));
    return looseness(translatePolygon(polygon, x, y), neighbours, padding);
  }

  pointToSegmentDistance(point: Point, start: Point, end: Point): number {
    return pointToSegmentDistance(point, start, end);
  }
}
