import { readFile } from 'node:fs/promises';
import type { RotationTrial } from '../../shared/mediator/events.ts';
import type { NestItem } from '../../shared/nest/groupedItems.ts';
import type { LeftOverPart } from '../../shared/nest/nestingResult.ts';
import { createLogger } from '../base/ServiceLogger.ts';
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
  const tooLarge = await groupPlacers(jobOf(order, nfp)).findTooLarge(items);
  const job = jobOf(withoutItems(order, tooLarge), nfp);
  const placers = groupPlacers(job);
  await new GroupLoop(job, placers, listener).run();
  await placers.finalCrossGroupGridScan();
  removeOverlaps(job.groupResults, job.logger);
  await makeFuller(job, packInThreads);

  const placed = job.groupResults.flatMap(({ placement }) => placement.polygons);
  return {
    groupResults: job.groupResults,
    leftOver: remainingItems(items, placed).map(({ uuid, fileName, quantity }) => {
      return { uuid, fileName, copies: quantity, isTooLarge: tooLarge.some((item) => item.uuid === uuid) };
    }),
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

/** Tries rotations on the job's first group. */
export function tryRotations(
  order: JobOrder,
  nfp: PlacementJob['nfp'],
  groupPlacers: MakePlacers,
  options: number[][],
): Promise<RotationTrial> {
  const job = jobOf(order, nfp);
  const items = order.groupedItems[order.groupKeys[0]!] ?? [];
  return simulateRotationEfficiency(job, groupPlacers(job), items, job.getDefaultBin(), options);
}

function jobOf(order: JobOrder, nfp: PlacementJob['nfp']): NestingJob {
  const svg = {
    readSvgFile: (path: string) => readFile(path, 'utf8'),
    extractPolygon: async (text: string) => extractPolygon(text),
  };
  return new NestingJob(order, svg, nfp, createLogger('NestingService'));
}
