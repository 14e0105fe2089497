import { type BinPolygon, getPolygonBounds, translatePolygon } from '../../shared/geometry/polygon.ts';
import { outlinesOf } from '../nesting/placedParts.ts';
import type { GroupPlacement, PlacedPart, PlacementJob, PolygonInstance } from '../nesting/records.ts';
import { freeRegions } from './freeRegions.ts';
import { areaWithGap, fitsBox, noFitGap } from './gaps.ts';
import { placePartsWithGridScan } from './gridScan.ts';
import { areaOf } from './partOutlines.ts';
import { fillRegions, scanLimits, takeOut } from './regionLoop.ts';

/** A part that needs more of a region than this is not tried in it. */
const LARGEST_SHARE = 0.6;

/**
 * Puts the copies that no-fit placement left, and those that the area filter held back, into the free regions of the
 * group's bin. What is still without a place is registered for the last scan.
 */
export async function gridScanRemainingSpace(
  job: PlacementJob,
  placement: GroupPlacement,
  instances: readonly PolygonInstance[],
  heldBack: readonly PolygonInstance[],
  bin: BinPolygon,
): Promise<void> {
  const waiting = [...withoutPlace(instances, placement.polygons), ...heldBack];
  if (waiting.length === 0) return;
  const gap = noFitGap(job);
  const exclusions = [...job.placedPartsExclusions, ...outlinesOf(placement.polygons)];
  const regions = freeRegions(bin, exclusions, gap).filter(({ width, height }) => Math.min(width, height) > 3 * gap);
  const areaFor = (part: PolygonInstance) => areaWithGap(areaOf(job, part), getPolygonBounds(part.polygon), gap);
  const needed = waiting.reduce((sum, part) => sum + areaFor(part), 0);
  const free = regions.reduce((sum, { area }) => sum + area, 0);
  job.logger.log(`[GridScan-Retry] ${waiting.length} parts need ${needed.toFixed(0)} of ${free.toFixed(0)} free`);

  const before = waiting.length;
  const isWorthwhile = free > 0 && needed / free <= (job.nestOptions.areaEfficiency ?? 0.8);
  const limits = scanLimits(job);
  fillRegions(isWorthwhile ? regions : [], limits, (region) => {
    const fits = (part: PolygonInstance) => {
      return areaFor(part) <= LARGEST_SHARE * region.area && fitsBox(getPolygonBounds(part.polygon), region);
    };
    const candidates = waiting.filter(fits).slice(0, limits.partsInRegion);
    if (candidates.length === 0) return null;
    const placed = placePartsWithGridScan(job, candidates, bin, { padding: gap, exclusions, range: region });
    for (const part of placed) {
      placement.polygons.push(part);
      exclusions.push(translatePolygon(part.polygon, part.x, part.y));
      takeOut(waiting, part.uuid);
    }
    return placed.length;
  });
  placement.placed = (placement.placed ?? 0) + before - waiting.length;
  job.unplacedParts.registerPaths(waiting, 'GridScan-Retry');
}

/** Of the copies of one part, the first ones in the list count as placed. */
function withoutPlace(instances: readonly PolygonInstance[], placed: readonly PlacedPart[]): PolygonInstance[] {
  const left = [...instances];
  for (const { uuid } of placed) takeOut(left, uuid);
  return left;
}
