/*
 * Hands each placing order to the placer that can carry it out and adds no geometry of its own.
 * No-fit orders go to a placer built in the constructor from the merged configuration; row and
 * grid orders go to one the caller passes in, looked up at the moment of the call. A missing row
 * placer therefore shows up only when such an order arrives, not at construction.
 */
import type { BinPolygon, Bounds, Polygon } from '../../shared/geometry/polygon.ts';
import { createLogger } from '../base/ServiceLogger.ts';
import { NFPPlacement } from './NFPPlacement.ts';
import type { NfpCache } from './nfpCache.ts';
import { type ClipperPoint, PlacementBase, type PlacementConfig } from './PlacementBase.ts';
import type { PartPlacement, PlacementPath, PlacementResult } from './records.ts';

const log = createLogger('PlacementAlgorithm');

/** Places copies of one part in rows. */
export interface RowPlacer {
  /**
   * The reference is fixed, but the values inside can still be written.
   */
  readonly config: PlacementConfig;
  placePathsThreePhase(
    paths: readonly PlacementPath[],
    binPolygon: BinPolygon,
    sheetBounds: Pick<Bounds, 'minX' | 'minY' | 'maxX' | 'maxY'>,
    options?: RowPlacementOptions,
  ): Promise<RowPlacementResult | null>;
  placePathsGridSampling(
    paths: readonly PlacementPath[],
    binPolygon: BinPolygon,
    options?: Record<string, unknown>,
  ): Promise<PlacementResult | null>;
}

export interface RowPlacementOptions {
  padding?: number;
  externalExclusions?: Polygon[];
  scanStep?: number;
  groupIndex?: number;
}

export interface RowPlacementResult extends PlacementResult {
  placements: (PartPlacement & { polygon: Polygon; source: string })[][];
}

/**
 * What the nesting job places parts with. The front and its placers each hold a configuration of their own: a new gap
 * is written into the `spacing` of every one.
 */
export class PlacementAlgorithm extends PlacementBase {
  readonly nfpPlacement: NFPPlacement;

  constructor(
    config: Partial<PlacementConfig> = {},
    readonly gridPlacement?: RowPlacer,
  ) {
    super(config);
    this.setLogger(log);
    // Has to follow `super`, which fills in the defaults: the placer thus starts with a complete
    // configuration even when `config` is empty.
    this.nfpPlacement = new NFPPlacement(this.config);
  }

  async placePaths(
    paths: readonly PlacementPath[],
    binPolygon: BinPolygon | null | undefined,
    nfpCache: NfpCache,
    options: { productType?: string | null } = {},
  ) {
    return this.nfpPlacement.placePaths(paths, binPolygon, nfpCache, options);
  }

  /**
   * Being async, it turns the error for a missing row placer into a rejected promise instead of a
   * throw at the call.
   */
  async placePathsThreePhase(...order: Parameters<RowPlacer['placePathsThreePhase']>) {
    return this.#rowPlacer().placePathsThreePhase(...order);
  }

  async placePathsGridSampling(...order: Parameters<RowPlacer['placePathsGridSampling']>) {
    return this.#rowPlacer().placePathsGridSampling(...order);
  }

  /**
   * Warns and then rejects; no placement is tried.
   */
  async placePathsTwoPhase(): Promise<never> {
    const message = 'placePathsTwoPhase is deprecated. Use placePathsThreePhase instead.';
    this.logger.warn('placePathsTwoPhase is DEPRECATED. Use placePathsThreePhase instead.');
    throw new Error(message);
  }

  /** Paths as plain records, which can be sent to a thread. */
  _serializeClipperPaths(paths: readonly (readonly ClipperPoint[])[] | null | undefined): ClipperPoint[][] {
    if (!Array.isArray(paths)) return [];
    // Picks out X and Y alone, so further properties of a point are left behind and the caller's
    // points are not shared.
    return paths.map((path: readonly ClipperPoint[]) => path.map(({ X, Y }) => ({ X, Y })));
  }

  #rowPlacer(): RowPlacer {
    if (!this.gridPlacement) throw new Error('This placement was built without row placement');
    return this.gridPlacement;
  }
}
