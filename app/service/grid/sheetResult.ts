/*
 * Turns the final state of a row placement into its result: copies outside the bin are taken out,
 * the rest are scored, and the numbers are logged.
 */
import { getPolygonBounds } from '../../shared/geometry/polygon.ts';
import type { ServiceLogger } from '../base/ServiceLogger.ts';
import { placedOutlines } from '../placement/records.ts';
import type { RowPlacementResult } from './rowRecords.ts';
import type { ThreePhaseState } from './ThreePhaseState.ts';

/** What lies in the bin stays; the rest counts as unplaced, after the copies that found no place at all. */
export function rowResult(state: ThreePhaseState, total: number, logger: ServiceLogger): RowPlacementResult {
  const { sheet, skippedPaths } = state;
  const { binArea, allPlacements } = sheet;
  // `placeOf` goes by the index in `allPlacements`, so the test has to run on the full list,
  // before anything is filtered out.
  const removed = new Set(allPlacements.filter((_, index) => !sheet.isInsideBin(sheet.placeOf(index))));
  const placements = allPlacements.filter((entry) => !removed.has(entry));
  const unplaced = [...skippedPaths, ...Array.from(removed, ({ path }) => path)];
  for (const { id } of removed) logger.debug(`Part ${id} REMOVED: outside bin bounds`);
  if (removed.size > 0) logger.log(`[BIN FILTER] Removed ${removed.size}, ${placements.length} remain`);
  if (skippedPaths.length > 0) {
    logger.log(`[UNPLACED] ${skippedPaths.length} skipped + ${removed.size} outside = ${unplaced.length}`);
  }

  const { width } = getPolygonBounds(placedOutlines(placements).flat());
  // Each copy without a place adds 2. With a bin area of 5000, a width of 80 and 10 of 12 copies
  // placed, this is 1 + 0.016 + 4 = 5.016.
  const fitness = 1 + width / binArea + 2 * (total - placements.length);
  const counts = `${placements.length}/${total} placed, ${unplaced.length} unplaced`;
  logger.log(`3-Phase Placement complete: ${counts}, fitness ${fitness.toFixed(4)}`);
  // One sheet, hence a single inner list.
  return { placements: [placements], fitness, unplaced, area: binArea };
}
