import { mkdir } from 'node:fs/promises';
import { join } from 'node:path';
import { replaceFile } from '../../node/files.ts';
import type { BinPolygon } from '../../shared/geometry/polygon.ts';
import { drawPlacement } from '../svg/placementSvg.ts';
import type { NestingJob } from './NestingJob.ts';
import type { GroupPlacement, GroupResult } from './records.ts';

/** Draws what was placed of a group, and keeps the drawing in the job's folder. */
export async function groupResult(
  { order, config, logger }: NestingJob,
  groupIndex: number,
  placement: GroupPlacement,
  bin: BinPolygon,
): Promise<GroupResult> {
  const { output, groupKeys } = order;
  placement.groupIndex = groupIndex;
  const resultSvg = drawPlacement(placement, config, bin);
  if (output) {
    await mkdir(output.folder, { recursive: true });
    await replaceFile(join(output.folder, `${output.uuid}_group_${groupIndex + 1}.svg`), resultSvg);
  } else {
    logger.warn('Missing outputDir/outputUuid, skipping group SVG save');
  }
  return { groupIndex, groupKey: groupKeys[groupIndex]!, resultSvg, placement };
}
