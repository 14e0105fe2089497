import { readWhenFree } from '../../node/files.ts';
import { polygonArea } from '../../shared/geometry/polygon.ts';
import type { RotationTrial } from '../../shared/mediator/events.ts';
import type { GroupedItems, NestItem } from '../../shared/nest/groupedItems.ts';
import type { LeftOverPart } from '../../shared/nest/nestingResult.ts';
import { createLogger } from '../base/ServiceLogger.ts';
import { readOutline } from '../groupflow/partOutlines.ts';
import { makeFuller } from '../packing/fullerSheet.ts';
import { packInThreads } from '../packing/packInThreads.ts';
import { extractPolygon } from '../svg/flattenedSvg.ts';
import { generateCombinedSvg, nestingYield, removeOverlaps } from './finishedSheet.ts';
import { GroupLoop, type JobListener } from './groupLoop.ts';
import { type JobOrder, NestingJob } from './NestingJob.ts';
import type { GroupPlacers, GroupResult, PlacementJob } from './records.ts';
import { simulateRotationEfficiency } from './rotationTrial.ts';
import { remainingItemsAfterGapFill as remainingItems } from './UnplacedParts.ts';

type MakePlacers = (job: PlacementJob) => GroupPlacers;

export interface PlacedSheet {
  groupResults: GroupResult[];
  leftOver: LeftOverPart[];
  finalSvg: string | null;
  nestingYield: number;
}

/** Places all parts of a job on one sheet and draws it. */
export async function placeSheet(
  order: JobOrder,
  nfp: PlacementJob['nfp'],
  groupPlacers: MakePlacers,
  listener: JobListener,
): Promise<PlacedSheet> {
  const items = Object.values(order.groupedItems).flat();
  const empty = jobOf(order, nfp);
  const tooLarge = await groupPlacers(empty).findTooLarge(items);
  const job = jobOf(await withoutSurplus(withoutItems(order, tooLarge), empty), nfp);
  const placers = groupPlacers(job);
  await new GroupLoop(job, placers, listener).run();
  await placers.finalCrossGroupGridScan();
  removeOverlaps(job);
  await makeFuller(job, packInThreads);

  const placed = job.groupResults.flatMap(({ placement }) => placement.polygons);
  const leftOver = remainingItems(items, placed).map(({ uuid, fileName, quantity }) => {
    return { uuid, fileName, copies: quantity, isTooLarge: tooLarge.some((item) => item.uuid === uuid) };
  });
  for (const { fileName, copies, isTooLarge } of leftOver) {
    job.logger.log(`${copies} copies of ${fileName} left out: ${isTooLarge ? 'larger than the sheet' : 'no room'}`);
  }
  return {
    groupResults: job.groupResults,
    leftOver,
    finalSvg: generateCombinedSvg(job),
    nestingYield: nestingYield(job),
  };
}

/** Placers begin with the largest parts: one that fits nowhere would take the place of all others. */
function withoutItems(order: JobOrder, items: readonly NestItem[]): JobOrder {
  const groups = order.groupKeys
    .map((key) => [key, (order.groupedItems[key] ?? []).filter((item) => !items.includes(item))] as const)
    .filter(([, rest]) => rest.length > 0);
  return { ...order, groupedItems: Object.fromEntries(groups), groupKeys: groups.map(([key]) => key) };
}

/** A part that fills so many sheets alone lets the others of the job go first: they would wait for all of these. */
const ENDLESS_SHEETS = 100;

/**
 * Each copy costs time and memory, also those for which the empty sheet has no area: a slip of the finger can ask for
 * millions.
 */
async function withoutSurplus(order: JobOrder, job: PlacementJob): Promise<JobOrder> {
  const sheetArea = order.config.sheetWidth * order.config.sheetHeight;
  const groupedItems: GroupedItems = {};
  const endless: string[] = [];
  for (const key of order.groupKeys) {
    groupedItems[key] = [];
    for (const item of order.groupedItems[key] ?? []) {
      const outline = await readOutline(job, item).catch(() => []); // The placers tell what is wrong with it.
      const mostOnSheet = Math.ceil(sheetArea / Math.abs(polygonArea(outline)));
      groupedItems[key].push({ ...item, quantity: Math.min(item.quantity, mostOnSheet) });
      if (item.quantity > ENDLESS_SHEETS * mostOnSheet) endless.push(key);
    }
  }
  const groupKeys = [...order.groupKeys.filter((key) => !endless.includes(key)), ...endless];
  return { ...order, groupedItems, groupKeys };
}

/** Tries rotations on the job's first group. */
export function tryRotations(
  order: JobOrder,
  nfp: PlacementJob['nfp'],
  groupPlacers: MakePlacers,
  options: number[][],
): Promise<RotationTrial> {
  const job = jobOf(order, nfp);
  const items = order.groupedItems[order.groupKeys[0]!] ?? [];
  return simulateRotationEfficiency(job, groupPlacers(job), items, job.getOutlineBin(), options);
}

function jobOf(order: JobOrder, nfp: PlacementJob['nfp']): NestingJob {
  const svg = {
    readSvgFile: async (path: string) => (await readWhenFree(path)).toString(),
    extractPolygon: async (text: string) => extractPolygon(text),
  };
  return new NestingJob(order, svg, nfp, createLogger('NestingService'));
}
