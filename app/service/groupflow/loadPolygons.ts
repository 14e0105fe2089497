import { messageOf } from '../../shared/errors.ts';
import { rotatePolygon, translatePolygon } from '../../shared/geometry/polygon.ts';
import type { NestItem } from '../../shared/nest/groupedItems.ts';
import type { ServiceLogger } from '../base/ServiceLogger.ts';
import type { PlacementJob, PolygonInstance } from '../nesting/records.ts';
import { readOutline } from './partOutlines.ts';

/** One instance a copy. The rotations go round over all copies of all items. */
export async function loadPolygons(job: PlacementJob, items: readonly NestItem[]): Promise<PolygonInstance[]> {
  const rotations = rotationAngles(job.getNFPRotations(), job.logger);
  const instances: PolygonInstance[] = [];
  let failed = 0;
  for (const item of items) {
    const { uuid, quantity } = item;
    try {
      const outline = await readOutline(job, item);
      const { x, y } = outline[0]!;
      const atOrigin = translatePolygon(outline, -x, -y);
      for (let copy = 0; copy < quantity; copy++) {
        const rotation = rotations[instances.length % rotations.length]!;
        instances.push({ uuid, polygon: rotatePolygon(atOrigin, rotation), rotation });
      }
    } catch (error) {
      failed++;
      job.logger.error(`Part ${uuid} could not be loaded (failure ${failed}): ${messageOf(error)}`);
    }
  }
  job.logger.log(
    `${items.length - failed} of ${items.length} parts loaded, ${failed} failed, ${instances.length} copies`,
  );
  return instances;
}

/** Settings hold a list of degrees, or the number of equal turns. */
export function rotationAngles(setting: unknown, logger: Pick<ServiceLogger, 'warn'>): number[] {
  if (Array.isArray(setting) && setting.length > 0) return setting;
  const turns: Record<number, number[]> = { 1: [0], 2: [0, 180], 4: [0, 90, 180, 270] };
  const angles = turns[Number.parseInt(String(setting), 10)];
  if (!angles) logger.warn(`Unknown rotations value: ${setting}, using no rotation`);
  return angles ?? [0];
}
