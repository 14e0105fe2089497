import { messageOf } from '../../shared/errors.ts';
import { getPolygonBounds } from '../../shared/geometry/polygon.ts';
import type { NestItem } from '../../shared/nest/groupedItems.ts';
import { perMM } from '../../shared/units.ts';
import { outlinesOf } from '../nesting/placedParts.ts';
import type { GapFill, PlacedPart, PlacementJob, PolygonInstance } from '../nesting/records.ts';
import { remainingItemsAfterGapFill } from '../nesting/UnplacedParts.ts';
import { fitsBox } from './gaps.ts';
import { placePartsWithGridScan } from './gridScan.ts';
import { extractInternalGaps } from './internalGaps.ts';
import { loadPolygons } from './loadPolygons.ts';
import { fillRegions, scanLimits, takeOut } from './regionLoop.ts';

/** Puts the smallest parts into the pockets between the parts of earlier groups. Null when nothing was placed. */
export async function gapFillPlacement(job: PlacementJob, items: readonly NestItem[]): Promise<GapFill | null> {
  const boxArea = ({ polygon }: PolygonInstance) => {
    const { width, height } = getPolygonBounds(polygon);
    return width * height;
  };
  const waiting = (await loadPolygons(job, items)).sort((a, b) => boxArea(a) - boxArea(b));
  if (waiting.length === 0) return null;
  const limits = scanLimits(job);
  // Two pockets can meet at a point: what stands in one must keep its gap from what comes into the next.
  const exclusions = [...job.placedPartsExclusions];
  const polygons: PlacedPart[] = [];
  fillRegions(extractInternalGaps(job, boxArea(waiting[0]!)), limits, (pocket) => {
    const room = getPolygonBounds(pocket);
    const candidates = waiting.filter(({ polygon }) => fitsBox(getPolygonBounds(polygon), room));
    if (candidates.length === 0) return null;
    try {
      const options = { padding: scanGap(job), exclusions };
      const placed = placePartsWithGridScan(job, candidates.slice(0, limits.partsInRegion), pocket, options);
      for (const { uuid } of placed) takeOut(waiting, uuid);
      exclusions.push(...outlinesOf(placed));
      polygons.push(...placed);
      return placed.length;
    } catch (error) {
      job.logger.warn(`A gap between earlier groups could not be filled: ${messageOf(error)}`);
      return 0;
    }
  });
  if (polygons.length === 0) return null;
  return {
    gapPlacement: { polygons, placed: polygons.length },
    remainingItems: remainingItemsAfterGapFill(items, polygons),
  };
}

/** Unlike the remnant's gap, one of 0 counts as missing here. */
function scanGap({ nestOptions }: PlacementJob): number {
  const { gap, nfpGap, nestRatio } = nestOptions;
  return (gap || nfpGap || 0) * perMM * nestRatio;
}
