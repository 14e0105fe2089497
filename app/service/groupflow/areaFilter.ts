/*
 * Splits a group's items into copies for no-fit placement and copies left for later, by comparing
 * their areas with a share of the bin's area. Small orders pass through untouched. Otherwise
 * `withAreas` measures each item with its gap, the items are sorted by that area, and one pass
 * takes copies until the target is reached. An item may be split, with its quantity divided
 * between both lists; the items handed in are not changed.
 */
import { messageOf } from '../../shared/errors.ts';
import { type BinPolygon, getPolygonBounds, polygonArea } from '../../shared/geometry/polygon.ts';
import type { NestItem } from '../../shared/nest/groupedItems.ts';
import type { AreaFilterResult, ItemWithArea, PlacementJob } from '../nesting/records.ts';
import { areaWithGap, noFitGap } from './gaps.ts';
import { readOutline } from './partOutlines.ts';

/** Up to this many copies, no-fit placement finds out by itself which ones fit. */
const FEW_COPIES = 20;

/**
 * Chooses the copies that fill a share of the bin: no-fit placement costs time for every copy, whether it fits or not.
 * The others are tried in what it leaves free.
 */
export async function filterItemsByArea(
  job: PlacementJob,
  items: readonly NestItem[],
  bin: BinPolygon,
  multiplier = 0.8,
): Promise<AreaFilterResult> {
  const { logger } = job;
  const requested = items.reduce((sum, { quantity }) => sum + (quantity || 0), 0);
  if (requested <= FEW_COPIES) {
    logger.fileOnly(`[AreaFilter] BYPASS: ${requested} copies, at most ${FEW_COPIES}`);
    const nothing = { excludedItems: [], skippedParts: 0, binArea: 0, targetArea: 0, accumulatedArea: 0 };
    // The same array goes back, not a copy, and the areas are zero because nothing was measured.
    return { filteredItems: items as NestItem[], totalFilteredParts: requested, ...nothing };
  }

  const binArea = usableArea(job, bin);
  const targetArea = binArea * multiplier;
  const sorted = await withAreas(job, items);
  const direction = job.nestOptions.areaFilterSortOrder === 'desc' ? -1 : 1;
  // Equal areas keep the order of the items. Those without a known area come first when ascending
  // and last when descending.
  sorted.sort((a, b) => direction * (a.effectivePartArea - b.effectivePartArea));

  const filteredItems: ItemWithArea[] = [];
  const excludedItems: ItemWithArea[] = [];
  let accumulatedArea = 0;
  let totalFilteredParts = 0;
  for (const item of sorted) {
    const { effectivePartArea: area, quantity, uuid } = item;
    const remaining = targetArea - accumulatedArea;
    // Once the target is reached nothing more is taken anyway, so the warning is left out.
    if (area <= 0 && remaining > 0) logger.warn(`Skipping item with zero area: ${uuid}`);
    // The first item may be larger than the whole target: something has to be placed.
    const isTooLarge = filteredItems.length > 0 && area > remaining;
    // Rounding up lets the last copy pass the target: with 1000 remaining and an area of 600, two
    // are taken. A later item must fit the remainder at least once, so 500 is passed over when 400
    // remain.
    const taken = remaining <= 0 || area <= 0 || isTooLarge ? 0 : Math.min(Math.ceil(remaining / area), quantity);
    if (taken > 0) filteredItems.push({ ...item, quantity: taken });
    if (taken < quantity) excludedItems.push({ ...item, quantity: quantity - taken });
    accumulatedArea += area * taken;
    totalFilteredParts += taken;
  }
  const areas = [accumulatedArea, targetArea, binArea].map(Math.round).join('/');
  logger.log(`[AreaFilter] ${totalFilteredParts} of ${requested} copies, area taken/target/bin ${areas}`);
  const skippedParts = requested - totalFilteredParts;
  return { filteredItems, excludedItems, totalFilteredParts, skippedParts, binArea, targetArea, accumulatedArea };
}

/**
 * Children count as lost area only when register marks are on. The floor of 1 keeps the target
 * above zero even if they cover the whole bin.
 */
function usableArea({ nestOptions }: PlacementJob, bin: BinPolygon): number {
  const area = Math.abs(polygonArea(bin));
  if (!bin.children?.length || !(nestOptions.registerMark > 0)) return area;
  return Math.max(1, area - bin.children.reduce((sum, child) => sum + Math.abs(polygonArea(child)), 0));
}

/**
 * An item that cannot be read stays in the list with an effective area of 0, which the filter then
 * excludes, so one bad file does not stop the group.
 */
async function withAreas(job: PlacementJob, items: readonly NestItem[]): Promise<ItemWithArea[]> {
  const gap = noFitGap(job);
  const result: ItemWithArea[] = [];
  for (const item of items) {
    let partArea = 0;
    let effectivePartArea = 0;
    try {
      const outline = await readOutline(job, item);
      // A cached area takes precedence over the outline's own, but the outline is still needed for
      // its bounds.
      partArea = job.pathAreaCache.get(item.uuid) ?? Math.abs(polygonArea(outline));
      effectivePartArea = areaWithGap(partArea, getPolygonBounds(outline), gap);
    } catch (error) {
      job.logger.warn(`The area of ${item.fileName} is not known: ${messageOf(error)}`);
    }
    result.push({ ...item, partArea, effectivePartArea, totalArea: effectivePartArea * item.quantity });
  }
  return result;
}
