/*
 * Takes one group of copies through a fixed series of steps that all work on the same Remnant,
 * whose `placed` list they fill and rearrange. The main loop places copies, then stragglers are
 * reattached and heights refined; from the second group on, copies are also moved up and closer,
 * and leftovers get another try. Each step reports how many copies it touched, which decides
 * whether the compaction runs. At the end the copies are reduced to plain records and rated by the
 * area of their bounding boxes.
 */
import { inTurns } from '../../node/inTurns.ts';
import { type BinPolygon, getPolygonBounds, type Point, type Polygon } from '../../shared/geometry/polygon.ts';
import { config } from '../../shared/mediator/Config.ts';
import { createLogger } from '../base/ServiceLogger.ts';
import { PlacementBase, type PlacementConfig } from '../placement/PlacementBase.ts';
import type { OutlinedPlacement, PlacementPath, PlacementResult } from '../placement/records.ts';
import { fillRemnant } from './fillRemnant.ts';
import { pointInPolygon } from './gapChecks.ts';
import { reattachIsolatedParts } from './isolatedReattachment.ts';
import { nestleCompaction } from './nestleCompaction.ts';
import { recordOf } from './PlacedCopy.ts';
import type { Remnant } from './Remnant.ts';
import { retryUnplaced } from './retryUnplaced.ts';
import { staircaseYScanAllParts } from './staircaseScan.ts';
import { refineYPositions } from './yRefinement.ts';

export interface RemnantOptions {
  /** The gap between parts; by default the placer's own `spacing`. */
  padding?: number;
  /** The parts of earlier groups, where they stand. */
  externalExclusions?: Polygon[];
  /** The group's number, counted from 1. */
  groupIndex?: number;
  /**
   * In nesting units; 0.2 if left out.
   */
  scanStep?: number;
  /** By default that of the configuration. */
  coarseScanStep?: number;
}

export interface RemnantResult extends PlacementResult {
  placements: OutlinedPlacement[][];
}

const log = createLogger('RemnantPlacement');

/** Places the copies of one part into what earlier groups left of a sheet. */
export class RemnantPlacement extends PlacementBase {
  /**
   * The parameter hides the imported `config` in here only; #remnant reads both, the placer's own
   * as `this.config`.
   */
  constructor(config: Partial<PlacementConfig> = {}) {
    super(config);
    this.setLogger(log);
  }

  /**
   * Can run several times at once on one placer, since all working state lives in the remnant
   * created here. The third argument is ignored.
   */
  async placePathsInRemnant(
    paths: readonly PlacementPath[],
    binPolygon: BinPolygon,
    _sheetBounds: unknown,
    options: RemnantOptions = {},
  ): Promise<RemnantResult> {
    const remnant = this.#remnant(binPolygon, options);
    const { placed, padding, scanStep, externalExclusions, groupIndex, binBounds, logger } = remnant;
    logger.log(`Group ${groupIndex}: ${paths.length} parts, padding ${padding}, scanStep ${scanStep}`);
    logger.log(`${externalExclusions.length} external exclusions`);
    const area = binBounds.width * binBounds.height;
    // Has to come before the rotations are read, which takes a first path for granted.
    if (paths.length === 0) return { placements: [[]], fitness: Number.POSITIVE_INFINITY, unplaced: [], area };

    // Copies that name no rotations follow the first copy, and 0 and 180 apply if that one names
    // none either.
    const groupRotations = paths[0]!.allowedRotations ?? [0, 180];
    const rotationsOf = ({ allowedRotations }: PlacementPath) => allowedRotations ?? groupRotations;
    const step = async (name: string, outcome: string, work: () => Promise<number>) => {
      const started = performance.now();
      const count = await work();
      logger.log(`${name}: ${(performance.now() - started).toFixed(0)} ms`);
      if (count > 0) logger.log(`>>> ${outcome} ${count} part(s)`);
      return count;
    };

    let unplaced: PlacementPath[] = [];
    await step('Main loop', 'Placed', async () => {
      // Assigned from within the step, because a step itself returns only a count.
      unplaced = await fillRemnant(remnant, paths, rotationsOf);
      return placed.length;
    });
    // A single copy has no other to be attached to.
    if (placed.length >= 2) await step('Step 1', 'Reattached', () => reattachIsolatedParts(remnant));
    await step('Step 2', 'Refined', () => refineYPositions(remnant));
    if (groupIndex >= 2) {
      const raised = await step('Step 3', 'Staircase Y-scan moved', () => staircaseYScanAllParts(remnant));
      if (raised > 0) await step('Step 3.5', 'Nestle compaction moved', () => nestleCompaction(remnant));
      // Comes last to profit from the room the moves have made. Only a count comes back, and this
      // same array goes into the result, so retryUnplaced must itself take out the copies it
      // places.
      if (unplaced.length > 0)
        await step('Step 4', 'Retry placed', () => retryUnplaced(remnant, unplaced, rotationsOf));
    }
    return this._buildResult(placed.map(recordOf), unplaced, area, paths.length);
  }

  /**
   * Fitness is the remnant's bounding box divided by the sum of the copies' boxes: 5000 over two
   * boxes of 20 × 25 gives 5, and a third such copy lowers it to about 3.3. With nothing placed it
   * is infinite, which also avoids a division by zero.
   */
  _buildResult(
    allPlacements: OutlinedPlacement[],
    unplaced: PlacementPath[],
    binArea: number,
    totalParts: number,
  ): RemnantResult {
    const covered = allPlacements.reduce((sum, { polygon }) => {
      const { width, height } = getPolygonBounds(polygon);
      return sum + width * height;
    }, 0);
    this.logger.log(`Placed: ${allPlacements.length}/${totalParts}, Unplaced: ${unplaced.length}`);
    const fitness = covered > 0 ? binArea / covered : Number.POSITIVE_INFINITY;
    return { placements: [allPlacements], fitness, unplaced, area: binArea };
  }

  /** Without boundary or tolerance: on the remnant's right and lower edges a point is outside. */
  override pointInPolygon(point: Point, polygon: readonly Point[]): boolean {
    // The bare name is the imported function, so the method does not call itself.
    return pointInPolygon(point, polygon);
  }

  /**
   * The defaults replace only undefined, so a padding of 0 stays 0, whereas a coarse step of 0
   * becomes 5. Without a group number the steps for later groups run as well.
   */
  #remnant(
    binPolygon: BinPolygon,
    {
      padding = this.config.spacing,
      externalExclusions = [],
      groupIndex = 2,
      scanStep = 0.2,
      coarseScanStep = config.nestOptions.coarseScanStep,
    }: RemnantOptions,
  ): Remnant {
    return {
      binPolygon,
      binBounds: getPolygonBounds(binPolygon),
      padding,
      externalExclusions: externalExclusions.map((outline) => ({ outline, bounds: getPolygonBounds(outline) })),
      groupIndex,
      scanStep,
      coarseScanStep: coarseScanStep || 5,
      placed: [],
      logger: this.logger,
      isInsideBin: (outline) => this.polygonInsideBin(outline, binPolygon),
      pause: inTurns(),
    };
  }
}
