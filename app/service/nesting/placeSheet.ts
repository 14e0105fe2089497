import { readFile } from 'node:fs/promises';
import type { RotationTrial } from '../../shared/mediator/events.ts';
import { createLogger } from '../base/ServiceLogger.ts';
import { extractPolygon } from '../svg/flattenedSvg.ts';
import { generateCombinedSvg, nestingYield, removeOverlaps } from './finishedSheet.ts';
import { GroupLoop, type JobListener } from './groupLoop.ts';
import { type JobOrder, NestingJob } from './NestingJob.ts';
import type { GroupPlacers, GroupResult, PlacementJob } from './records.ts';
import { simulateRotationEfficiency } from './rotationTrial.ts';

type MakePlacers = (job: PlacementJob) => GroupPlacers;

export interface PlacedSheet {
  groupResults: GroupResult[];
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
  const job = jobOf(order, nfp);
  const placers = groupPlacers(job);
  await new GroupLoop(job, placers, listener).run();
  await placers.finalCrossGroupGridScan();
  removeOverlaps(job.groupResults, job.logger);
  return { groupResults: job.groupResults, finalSvg: generateCombinedSvg(job), nestingYield: nestingYield(job) };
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
