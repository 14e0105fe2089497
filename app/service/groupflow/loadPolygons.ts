/*
 * Turns the items of a group into single, already rotated copies for the placer. Each outline is
 * read once, moved so that its first point is the origin, and then rotated for every copy. The
 * growing list of instances serves as the counter that picks the next turn, so its order matters.
 */
import { messageOf } from '../../shared/errors.ts';
import { rotatePolygon, translatePolygon } from '../../shared/geometry/polygon.ts';
import type { NestItem } from '../../shared/nest/groupedItems.ts';
import type { PlacementJob, PolygonInstance } from '../nesting/records.ts';
import { readOutline } from './partOutlines.ts';
import { rotationAngles, turnsWithRoom } from './turns.ts';

/** One instance a copy. The rotations go round over all copies of all items; a large part only gets those it fits in. */
export async function loadPolygons(job: PlacementJob, items: readonly NestItem[]): Promise<PolygonInstance[]> {
  const rotations = rotationAngles(job.getNFPRotations(), job.logger);
  const sheet = job.getOutlineBin();
  const instances: PolygonInstance[] = [];
  let failed = 0;
  for (const item of items) {
    const { uuid, quantity, fileName } = item;
    try {
      const outline = await readOutline(job, item);
      const { x, y } = outline[0]!;
      const atOrigin = translatePolygon(outline, -x, -y);
      const turns = turnsWithRoom(outline, sheet, rotations);
      for (let copy = 0; copy < quantity; copy++) {
        // With four turns the fifth copy has 4 % 4 = 0 and starts over. An empty list of turns
        // gives no index at all, hence the fallback to 0.
        const rotation = turns[instances.length % turns.length] ?? 0;
        instances.push({ uuid, polygon: rotatePolygon(atOrigin, rotation), rotation });
      }
    } catch (error) {
      // Counts items, not copies; the loop goes on with the next item.
      failed++;
      job.logger.error(`${fileName} could not be loaded (failure ${failed}): ${messageOf(error)}`);
    }
  }
  job.logger.log(
    `${items.length - failed} of ${items.length} parts loaded, ${failed} failed, ${instances.length} copies`,
  );
  return instances;
}
