import { calculateIFP } from '../../lib/node-nofit/index.ts';
import { messageOf } from '../../shared/errors.ts';
import { type BinPolygon, getPolygonBounds, type Polygon, rotatePolygon } from '../../shared/geometry/polygon.ts';
import type { NestItem } from '../../shared/nest/groupedItems.ts';
import type { ServiceLogger } from '../base/ServiceLogger.ts';
import type { PlacementJob } from '../nesting/records.ts';
import { readOutline } from './partOutlines.ts';

/** Settings hold a list of degrees, or the number of equal turns. */
export function rotationAngles(setting: unknown, logger: Pick<ServiceLogger, 'warn'>): number[] {
  if (Array.isArray(setting) && setting.length > 0) return setting;
  const turns: Record<number, number[]> = { 1: [0], 2: [0, 180], 4: [0, 90, 180, 270] };
  const angles = turns[Number.parseInt(String(setting), 10)];
  if (!angles) logger.warn(`Unknown rotations value: ${setting}, using no rotation`);
  return angles ?? [0];
}

/** The turns in which the empty sheet has room for a part. */
export function turnsWithRoom(outline: Polygon, sheet: BinPolygon, turns: number[]): number[] {
  const part = getPolygonBounds(outline);
  const room = getPolygonBounds(sheet);
  const isSmall = Math.hypot(part.width, part.height) < Math.min(room.width, room.height) / 2;
  if (isSmall) return turns;
  return turns.filter((turn) => calculateIFP({ A: sheet, B: rotatePolygon(outline, turn) }).length > 0);
}

/** The turns that some placer may give a part: copies can come into rows, and single parts can't. */
export function allowedTurns(job: PlacementJob, { quantity }: Pick<NestItem, 'quantity'>): number[] {
  const singles = rotationAngles(job.getNFPRotations(), job.logger);
  return quantity > 1 ? [...new Set([...singles, ...job.getGroupPlacementRotations()])] : singles;
}

/** The parts that not even the empty sheet has room for, however they may be turned. */
export async function findTooLarge(job: PlacementJob, items: readonly NestItem[]): Promise<NestItem[]> {
  const sheet = job.getOutlineBin();
  const tooLarge: NestItem[] = [];
  for (const item of items) {
    try {
      if (turnsWithRoom(await readOutline(job, item), sheet, allowedTurns(job, item)).length === 0) tooLarge.push(item);
    } catch (error) {
      job.logger.warn(`The size of ${item.fileName} is not known: ${messageOf(error)}`);
    }
  }
  return tooLarge;
}
