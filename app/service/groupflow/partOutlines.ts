import { messageOf } from '../../shared/errors.ts';
import { getPolygonBounds, type Polygon, polygonArea, translatePolygon } from '../../shared/geometry/polygon.ts';
import type { NestItem } from '../../shared/nest/groupedItems.ts';
import { flattenedSvgPath } from '../nesting/groupOrder.ts';
import { extractPathArea } from '../nesting/partArea.ts';
import type { PlacementJob, PolygonInstance } from '../nesting/records.ts';
import type { PlacementPath } from '../placement/records.ts';

/** The part's outline as its file has it; the area that the file states is kept for the job. */
export async function readOutline({ svg, pathAreaCache }: PlacementJob, item: NestItem): Promise<Polygon> {
  const text = await svg.readSvgFile(flattenedSvgPath(item));
  const area = extractPathArea(text);
  if (area > 0) pathAreaCache.set(item.uuid, area);
  const outline = await svg.extractPolygon(text);
  if (outline.length < 3) throw new Error(`An outline needs at least 3 points, got ${outline.length}`);
  if (!outline.every(({ x, y }) => Number.isFinite(x + y))) throw new Error('Its outline holds what is no number');
  return outline;
}

export function areaOf({ pathAreaCache }: PlacementJob, { uuid, polygon }: PolygonInstance): number {
  return pathAreaCache.get(uuid) ?? Math.abs(polygonArea(polygon));
}

/** Copies for the placers that turn parts themselves, each with the upper left corner of its box at the origin. */
export async function loadCopies(
  job: PlacementJob,
  items: readonly NestItem[],
  allowedRotations: number[],
): Promise<PlacementPath[]> {
  const copies: PlacementPath[] = [];
  for (const item of items) {
    try {
      const outline = await readOutline(job, item);
      const { minX, minY } = getPolygonBounds(outline);
      for (let copy = 0; copy < item.quantity; copy++) {
        const polygon = translatePolygon(outline, -minX, -minY);
        copies.push({ id: copies.length, polygon, rotation: 0, allowedRotations, source: item.uuid });
      }
    } catch (error) {
      job.logger.error(`${item.fileName} could not be loaded: ${messageOf(error)}`);
    }
  }
  return copies;
}
