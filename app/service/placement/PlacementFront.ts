import type { BinPolygon } from '../../shared/geometry/polygon.ts';
import { createLogger } from '../base/ServiceLogger.ts';
import { GridPlacement } from '../grid/GridPlacement.ts';
import { NFPPlacement } from './NFPPlacement.ts';
import type { NfpCache } from './nfpCache.ts';
import { PlacementBase, type PlacementConfig } from './PlacementBase.ts';
import type { PlacementPath } from './records.ts';

const log = createLogger('PlacementAlgorithm');

/**
 * What the nesting job places parts with. The front and its placers each hold a configuration of their own: a new gap
 * is written into the `spacing` of every one.
 */
export class PlacementFront extends PlacementBase {
  readonly gridPlacement: GridPlacement;
  readonly nfpPlacement: NFPPlacement;

  constructor(config: Partial<PlacementConfig> = {}) {
    super(config);
    this.setLogger(log);
    this.gridPlacement = new GridPlacement(this.config);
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

  async placePathsThreePhase(...order: Parameters<GridPlacement['placePathsThreePhase']>) {
    return this.gridPlacement.placePathsThreePhase(...order);
  }
}
