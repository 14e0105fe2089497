import { readWhenFree } from '../../node/files.ts';
import { messageOf } from '../../shared/errors.ts';
import { getPolygonBounds, type Polygon, rotatePolygon, translatePolygon } from '../../shared/geometry/polygon.ts';
import type { GroupedItems, NestItem } from '../../shared/nest/groupedItems.ts';
import type { OffsetEntry } from '../../shared/nest/nestingResult.ts';
import type { ServiceLogger } from '../base/ServiceLogger.ts';
import { flattenedSvgPath } from './groupOrder.ts';
import type { GroupResult } from './records.ts';

interface OutlineMeta {
  pdfW: number;
  pdfH: number;
  points: Polygon;
  translate: { x: number; y: number } | null;
}

/** Outlines are stored in tenths of a point. */
const POINTS_PER_UNIT = 10;

/**
 * Parts are placed by their outline and printed from their page. For every part and turn on the sheet this says how
 * far the corner of the turned outline lies from the corner of the turned page.
 */
export async function calculateOffsets(
  groupResults: readonly GroupResult[],
  groupedItems: GroupedItems,
  logger: ServiceLogger,
): Promise<OffsetEntry[]> {
  const items = new Map<string, NestItem>();
  for (const item of Object.values(groupedItems).flat()) if (item.uuid && item.folderPath) items.set(item.uuid, item);

  const turned = new Map<string, { uuid: string; rotation: number }>();
  for (const { uuid, rotation } of groupResults.flatMap(({ placement }) => placement.polygons)) {
    const key = `${uuid}_${rotation}`;
    if (rotation && !turned.has(key)) turned.set(key, { uuid, rotation });
  }
  if (turned.size === 0) logger.log('No rotated parts found, skipping offset calculation');

  const metas = new Map<string, OutlineMeta>();
  const entries: OffsetEntry[] = [];
  for (const { uuid, rotation } of turned.values()) {
    const item = items.get(uuid);
    try {
      if (!item) throw new Error('its folder is not known');
      const meta = metas.get(uuid) ?? parseFlattenedSvgMeta((await readWhenFree(flattenedSvgPath(item))).toString());
      if (!meta) throw new Error('Could not parse metadata');
      metas.set(uuid, meta);
      entries.push(entryOf(uuid, rotation, meta));
    } catch (error) {
      logger.warn(`Failed to calculate offset for ${uuid} at ${rotation}°: ${messageOf(error)}`);
    }
  }
  return entries;
}

export function parseFlattenedSvgMeta(svg: string): OutlineMeta | null {
  const page = /<pdf\b[^>]*?\bwidth="([\d.]+)"[^>]*?\bheight="([\d.]+)"/.exec(svg);
  const numbers =
    /\bpoints="([^"]*)"/
      .exec(svg)?.[1]
      ?.match(/[-+]?\d+(?:\.\d+)?/g)
      ?.map(Number) ?? [];
  if (!page || numbers.length < 4) return null;
  const shift = /<transform\b[^>]*?\bscale="[^"]*"[^>]*?\btranslate="\s*(-?[\d.]+)\s*,\s*(-?[\d.]+)/.exec(svg);
  return {
    pdfW: Number(page[1]),
    pdfH: Number(page[2]),
    points: Array.from({ length: numbers.length >> 1 }, (_, i) => ({ x: numbers[2 * i]!, y: numbers[2 * i + 1]! })),
    translate: shift && { x: Number(shift[1]), y: Number(shift[2]) },
  };
}

/** Page and outline are turned together around the middle of the page. */
export function calculateOffset(
  pdfW: number,
  pdfH: number,
  points: Polygon,
  rotation: number,
  scaleFactor: number,
): { offsetX: number; offsetY: number } {
  const corner = (outline: Polygon) =>
    getPolygonBounds(rotatePolygon(translatePolygon(outline, -pdfW / 2, -pdfH / 2), rotation));
  const page = corner([
    { x: 0, y: 0 },
    { x: pdfW, y: 0 },
    { x: pdfW, y: pdfH },
    { x: 0, y: pdfH },
  ]);
  const outline = corner(points.map(({ x, y }) => ({ x: x * scaleFactor, y: y * scaleFactor })));
  return { offsetX: outline.minX - page.minX, offsetY: outline.minY - page.minY };
}

function entryOf(uuid: string, rotation: number, { pdfW, pdfH, points, translate }: OutlineMeta): OffsetEntry {
  const { offsetX, offsetY } = calculateOffset(pdfW, pdfH, points, rotation, POINTS_PER_UNIT);
  return {
    polygon_id: `${uuid}_part`,
    rotate: rotation,
    x: rounded(offsetX),
    y: rounded(offsetY),
    pdfW: rounded(pdfW),
    pdfH: rounded(pdfH),
    ...(translate && { translateX: rounded(translate.x), translateY: rounded(translate.y) }),
  };
}

function rounded(points: number): number {
  return Math.round(points * 10_000) / 10_000;
}
