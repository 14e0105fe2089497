/*
 * Loads the copies of a group, has a row placer lay them out on the sheet or in a remnant, and
 * turns the result into the group's record. Both ways share the same path: gap in units, copies,
 * placer, record. Null means that nothing was placed, and in that case the job's list of unplaced
 * parts is left alone. Otherwise the leftovers are registered there before the record is made.
 */
import { type BinPolygon, getPolygonBounds } from '../../shared/geometry/polygon.ts';
import type { NestItem } from '../../shared/nest/groupedItems.ts';
import { perMM } from '../../shared/units.ts';
import type { SheetBounds } from '../grid/rowRecords.ts';
import type { GroupPlacement, GroupPlacerOptions, PlacedPart, PlacementJob } from '../nesting/records.ts';
import type { OutlinedPlacement, PlacementPath, PlacementResult } from '../placement/records.ts';
import { loadCopies } from './partOutlines.ts';

/** The copies of one part, laid in rows: on the sheet, or in what earlier groups left of it. */

type RowResult = Pick<PlacementResult, 'unplaced'> & { placements: OutlinedPlacement[][] };

export async function placePartsThreePhase(
  job: PlacementJob,
  items: readonly NestItem[],
  bin: BinPolygon,
  { padding, groupIndex = 1 }: GroupPlacerOptions,
): Promise<GroupPlacement | null> {
  const gap = gapInUnits(job, padding);
  const copies = await loadCopies(job, items, job.getGroupPlacementRotations());
  // Parts that cannot be read are skipped while loading, so the list may be empty even when there
  // are items. Leaving here also keeps the fitness from being divided by zero.
  if (copies.length === 0) {
    job.logger.warn('No parts loaded for 3-Phase placement');
    return null;
  }
  // The gap goes in twice: as padding between parts and as an extension of the bounds.
  const result = await job.placementAlgorithm.placePathsThreePhase(copies, bin, reachOf(bin, gap), {
    padding: gap,
    externalExclusions: job.placedPartsExclusions,
    scanStep: 1,
    fineStep: job.nestOptions.gridScanStep,
    groupIndex,
  });
  return groupPlacement(job, copies, result, bin, `3-Phase G${groupIndex}`);
}

export async function placePartsInRemnant(
  job: PlacementJob,
  items: readonly NestItem[],
  remnantBin: BinPolygon,
  { padding, groupIndex = 2 }: GroupPlacerOptions,
): Promise<GroupPlacement | null> {
  const gap = gapInUnits(job, padding);
  const copies = await loadCopies(job, items, job.getGroupPlacementRotations());
  if (copies.length === 0) {
    job.logger.warn('No parts loaded for remnant placement');
    return null;
  }
  // The bounds come from the whole sheet and not from the remnant, which is passed separately.
  const sheet = reachOf(job.getOutlineBin(), gap);
  const result = await job.remnantPlacement.placePathsInRemnant(copies, remnantBin, sheet, {
    padding: gap,
    externalExclusions: job.placedPartsExclusions,
    scanStep: job.nestOptions.gridScanStep ?? 0.2,
    coarseScanStep: job.nestOptions.coarseScanStep,
    groupIndex,
  });
  return groupPlacement(job, copies, result, remnantBin, `Remnant G${groupIndex}`);
}

/** A gap of 0 is one. */
export function gapInUnits(job: PlacementJob, millimetres = job.config.spacing): number {
  // The default applies only when the argument is undefined, so an explicit 0 stays 0 and parts
  // may touch.
  return millimetres * perMM * job.nestOptions.nestRatio;
}

function reachOf(bin: BinPolygon, gap: number): SheetBounds {
  const { maxX, maxY } = getPolygonBounds(bin);
  // Right and bottom lie one gap beyond the bin: 100 wide with a gap of 2 reaches to 102. The left
  // and top are fixed at 0, wherever the bin's box begins.
  return { minX: 0, minY: 0, maxX: maxX + gap, maxY: maxY + gap };
}

function groupPlacement(
  job: PlacementJob,
  copies: readonly PlacementPath[],
  result: RowResult | null,
  bin: BinPolygon,
  name: string,
): GroupPlacement | null {
  // Only the first list of placements is used.
  const [placed] = result?.placements ?? [];
  if (!result || !placed?.length) {
    // The group loop offers the copies to another placer: registered here as well, they would be placed twice.
    job.logger.warn(`${name}: nothing placed of ${copies.length} copies`);
    return null;
  }
  // Must come after the check for null, since from here on the leftovers belong to the job.
  job.unplacedParts.registerPaths(result.unplaced, name);
  // The id is the place in the list of placed parts, not the id the copy was loaded with; `source`
  // carries the part's uuid.
  const polygons = placed.map(({ x, y, rotation, polygon, source = '' }, id) => {
    return { id, x, y, rotation, polygon, uuid: source };
  });
  return rowPlacement(polygons, copies.length, bin);
}

/**
 * Expects at least one copy. With 3 of 4 placed, fitness is 0.75 and 1 is unplaced; the area is
 * that of the bin's box, notches included.
 */
export function rowPlacement(polygons: PlacedPart[], copies: number, bin: BinPolygon): GroupPlacement {
  const { width, height } = getPolygonBounds(bin);
  const fitness = polygons.length / copies;
  return { placements: [polygons], polygons, fitness, unplaced: copies - polygons.length, area: width * height };
}
