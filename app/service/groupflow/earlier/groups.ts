/*
 * Measures groups and placements, and keeps a job's groups in step with copies placed elsewhere.
 * The measuring functions only read and log; `removeGapFilledItemsFromGroups` changes the job it
 * is given, both its items and its list of keys.
 */
import { messageOf } from '../../../shared/errors.ts';
import { getPolygonBounds, polygonArea } from '../../../shared/geometry/polygon.ts';
import type { GroupedItems, NestItem } from '../../../shared/nest/groupedItems.ts';
import { flattenedSvgPath } from '../../nesting/groupOrder.ts';
import { outlinesOf } from '../../nesting/placedParts.ts';
import type { GroupPlacement, PlacementJob } from '../../nesting/records.ts';
import type { SvgService } from '../../svg/SvgService.ts';

/** What the copies of all items cover, as their files state it. */
export async function calculateGroupArea(
  svg: Pick<SvgService, 'getPartArea'>,
  items: readonly NestItem[],
  logger: PlacementJob['logger'],
): Promise<number> {
  let total = 0;
  for (const item of items) {
    try {
      const area = await svg.getPartArea(flattenedSvgPath(item));
      // An unknown or negative area counts as zero. A file that fails is logged and skipped, so
      // the total may be too low but the call does not fail.
      total += Math.max(0, area?.totalSvgUnits2 ?? 0) * item.quantity;
    } catch (error) {
      logger.warn(`The area of part ${item.uuid} is not known: ${messageOf(error)}`);
    }
  }
  logger.log(`Area of the group: ${total.toFixed(2)}`);
  return total;
}

/** How far down the parts reach. */
export function getPlacementMaxY({ polygons }: GroupPlacement, logger: PlacementJob['logger']): number {
  const { maxY } = getPolygonBounds(outlinesOf(polygons).flat());
  logger.log(`Placed parts reach down to ${maxY}`);
  return maxY;
}

/**
 * The position of a part does not affect its area, so x and y are not needed, and the absolute
 * value makes the direction of the outline irrelevant.
 */
export function calculatePlacementArea({ polygons }: GroupPlacement): number {
  return polygons.reduce((sum, { polygon }) => sum + Math.abs(polygonArea(polygon)), 0);
}

/** Takes copies out of a job's groups, wherever their parts stand first. Groups without a copy left go. */
export function removeGapFilledItemsFromGroups(
  job: { groupKeys: string[]; groupedItems: GroupedItems },
  placedUuids: readonly string[],
  logger: PlacementJob['logger'],
): void {
  // A uuid appears once for each placed copy, so the list becomes a count that is used up group by
  // group.
  const placed = new Map<string, number>();
  for (const uuid of placedUuids) placed.set(uuid, (placed.get(uuid) ?? 0) + 1);
  const emptied: string[] = [];
  // Loops over a copy, as emptied keys are cut from the original list on the way.
  for (const key of [...job.groupKeys]) {
    const items = job.groupedItems[key];
    if (!items) continue;
    for (const item of items) {
      const left = placed.get(item.uuid) ?? 0;
      if (left === 0) continue;
      const taken = Math.min(item.quantity || 1, left);
      item.quantity = (item.quantity || 1) - taken;
      // What this item could not cover is carried on to the next item with the same uuid, possibly
      // in a later group.
      placed.set(item.uuid, left - taken);
    }
    // An item at zero stays in its group as long as another item there still has copies.
    if (items.some(({ quantity }) => quantity > 0)) continue;
    delete job.groupedItems[key];
    job.groupKeys.splice(job.groupKeys.indexOf(key), 1);
    emptied.push(key);
  }
  logger.log(`${placedUuids.length} copies taken out of their groups; emptied: ${emptied.join(', ') || 'none'}`);
}
