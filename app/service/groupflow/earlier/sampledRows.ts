/*
 * Loads the group's copies, has the grid sampler place them, and turns its answer into a group
 * placement. Null means that no copy was loaded or the sampler gave no result; both are logged. A
 * result without a sheet gives an empty list instead.
 */
import { type BinPolygon, rotatePolygon } from '../../../shared/geometry/polygon.ts';
import type { NestItem } from '../../../shared/nest/groupedItems.ts';
import type { GroupPlacement, GroupPlacerOptions, PlacementJob } from '../../nesting/records.ts';
import { placePathsGridSampling } from '../../placement/earlier/sampling/gridSampling.ts';
import { loadCopies } from '../partOutlines.ts';
import { gapInUnits, rowPlacement } from '../rowGroups.ts';

/** Lays copies in rows by trying a few positions for each. Copies without a place are counted, and no more. */
export async function placePartsGridSampling(
  job: PlacementJob,
  items: readonly NestItem[],
  bin: BinPolygon,
  { padding, angleStep = 90 }: Pick<GroupPlacerOptions, 'padding'> & { angleStep?: number } = {},
): Promise<GroupPlacement | null> {
  const { logger, placedPartsExclusions: externalExclusions, placementAlgorithm } = job;
  const copies = await loadCopies(job, items, job.getGroupPlacementRotations());
  if (copies.length === 0) {
    logger.warn('No parts loaded for Grid Sampling');
    return null;
  }
  const options = { angleStep, padding: gapInUnits(job, padding), externalExclusions };
  const { config } = placementAlgorithm;
  const result = await placePathsGridSampling(copies, bin, options, { config, logger });
  if (!result) {
    logger.warn('Grid Sampling failed');
    return null;
  }
  // Only the sampler's first sheet is read, as a group is placed on one bin.
  const polygons = (result.placements[0] ?? []).map(({ id, x, y, rotation }) => {
    // The id is the copy's index in `copies`, so that array must keep its order until here. The
    // polygon is turned but not moved, as x and y are handed on beside it.
    const { polygon, source = '' } = copies[id]!;
    return { id, x, y, rotation, uuid: source, polygon: rotatePolygon(polygon, rotation) };
  });
  return rowPlacement(polygons, copies.length, bin);
}
