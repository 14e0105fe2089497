import type { BinPolygon, Polygon } from '../../shared/geometry/polygon.ts';
import { createLogger } from '../base/ServiceLogger.ts';
import { PlacementBase, type PlacementConfig } from '../placement/PlacementBase.ts';
import type { PlacementPath } from '../placement/records.ts';
import { placeFirst } from './firstPart.ts';
import { RowSheet } from './RowSheet.ts';
import { compactRow } from './rowCompaction.ts';
import { fillRows } from './rowFilling.ts';
import type { RowPlacementResult, SheetBounds } from './rowRecords.ts';
import { rowResult } from './sheetResult.ts';
import { ThreePhaseState } from './ThreePhaseState.ts';

const log = createLogger('GridPlacement');

export interface RowPlacementOptions {
  /** Gap between parts; the placer's own by default. */
  padding?: number;
  /** Parts of earlier groups, where they lie. */
  externalExclusions?: Polygon[];
  /** Of the scans for the first copy. */
  scanStep?: number;
  /** Of those for the others; that of the configuration by default. */
  fineStep?: number;
  /** From 1 on. */
  groupIndex?: number;
}

/** Lays the copies of one part in rows, each row interlocked and compacted. */
export class GridPlacement extends PlacementBase {
  constructor(config: Partial<PlacementConfig> = {}) {
    super(config);
    this.setLogger(log);
  }

  /** Nothing when there is no bin. The copies keep their order; those that find no place are `unplaced`. */
  async placePathsThreePhase(
    paths: readonly PlacementPath[],
    binPolygon: BinPolygon | null | undefined,
    sheetBounds: SheetBounds,
    options: RowPlacementOptions = {},
  ): Promise<RowPlacementResult | null> {
    const {
      padding = this.config.spacing,
      externalExclusions = [],
      scanStep = 0.5,
      groupIndex = 1,
      fineStep,
    } = options;
    const { logger } = this;
    if (!binPolygon?.length) {
      logger.error('[3-Phase] Invalid bin polygon');
      return null;
    }
    const sheet = new RowSheet(binPolygon, sheetBounds, externalExclusions, padding, logger);
    const nothing = { placements: [[]], fitness: Number.POSITIVE_INFINITY, area: sheet.binArea };
    if (!paths.length) {
      logger.warn('[3-Phase] No paths to place');
      return { ...nothing, unplaced: [] };
    }
    const state = new ThreePhaseState(sheet, groupIndex, fineStep);
    const first = placeFirst(state, paths, scanStep, logger);
    if (!first) {
      logger.error('[3-Phase] Phase 1 failed: Could not place Part 1');
      return { ...nothing, unplaced: [...paths] };
    }
    state.startRow(first);
    state.store(first);
    fillRows(state, paths, logger);
    compactRow(state, logger, true);
    return rowResult(state, paths.length, logger);
  }
}
