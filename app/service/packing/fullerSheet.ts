/*
 * Packs the copies of all groups anew in one search and replaces the job's group results when the
 * new sheet covers more area. The search knows only shapes, numbered by their index, so parts with
 * equal outlines and turns are merged before it and get their uuids back after it. The resulting
 * parts are then sorted into their groups again and a record is built for each. Until that is done
 * the old records stay in place, so a failure on the way leaves them as they were.
 */
import type { PackedCopy, PackingPart, PackingRequest } from '../../lib/node-nofit/index.ts';
import { messageOf } from '../../shared/errors.ts';
import {
  getPolygonBounds,
  type Polygon,
  polygonArea,
  rotatePolygon,
  translatePolygon,
} from '../../shared/geometry/polygon.ts';
import type { NestItem } from '../../shared/nest/groupedItems.ts';
import { noFitGap } from '../groupflow/gaps.ts';
import { readOutline } from '../groupflow/partOutlines.ts';
import { gapInUnits } from '../groupflow/rowGroups.ts';
import { allowedTurns } from '../groupflow/turns.ts';
import { findOverlaps } from '../nesting/finishedSheet.ts';
import { groupResult } from '../nesting/groupResult.ts';
import type { NestingJob } from '../nesting/NestingJob.ts';
import type { GroupResult, PlacedPart } from '../nesting/records.ts';
import { remainingItemsAfterGapFill as remainingItems } from '../nesting/UnplacedParts.ts';

type Pack = (request: PackingRequest) => Promise<PackedCopy[]>;

/** All parts of one shape. On the sheet each of them can take the place of another. */
interface PartsAlike extends PackingPart {
  /**
   * packedCopy and placedParts both turn this same outline, so positions mean the same on the way
   * into the search and out of it.
   */
  outline: Polygon;
  /** Of each copy: those on the sheet first. */
  uuids: string[];
}

/**
 * When copies are left over, the whole job is packed once more, all groups together and from the sheet that they made.
 * The fuller sheet wins: then every copy may have moved.
 */
export async function makeFuller(job: NestingJob, pack: Pack): Promise<void> {
  try {
    const packed = await packAnew(job, pack);
    // The new records are awaited before splice runs, so an error in resultsOf leaves the old ones
    // whole. The array itself stays the same object.
    if (packed) job.groupResults.splice(0, Infinity, ...(await resultsOf(job, packed)));
  } catch (error) {
    job.logger.error(`The sheet stays as full as it is: ${messageOf(error)}`);
  }
}

/** Null where the sheet that is there is as good. */
async function packAnew(job: NestingJob, pack: Pack): Promise<PlacedPart[] | null> {
  const items = Object.values(job.order.groupedItems).flat();
  const placed = job.groupResults.flatMap(({ placement }) => placement.polygons);
  const left = remainingItems(items, placed);
  if (placed.length === 0 || left.length === 0) return null;
  const started = performance.now();
  const parts = await partsAlike(job, items, placed, left);
  const copies = await pack({
    parts: parts.map(({ outline, quantity, turns }) => ({ outline, quantity, turns })),
    bin: job.getOutlineBin(),
    gap: Math.max(noFitGap(job), gapInUnits(job, job.nestOptions.gap)),
    placed: placed.map((part) => packedCopy(parts, part)),
  });
  const packed = placedParts(parts, copies);
  const milliseconds = (performance.now() - started).toFixed(0);
  const [before, after] = [placed, packed].map((list) => `${list.length} copies on ${areaOf(list).toFixed(0)}`);
  job.logger.log(`[Fuller] ${before}, after ${milliseconds} ms ${after}`);
  // Area decides, not the number of copies, and a tie keeps the present sheet. The overlap check
  // runs only for a sheet that would win.
  return areaOf(packed) > areaOf(placed) && findOverlaps(packed, job).size === 0 ? packed : null;
}

/** The outlines have the upper left corner of their box at the origin. */
async function partsAlike(
  job: NestingJob,
  items: readonly NestItem[],
  placed: readonly PlacedPart[],
  left: readonly NestItem[],
): Promise<PartsAlike[]> {
  const parts = new Map<string, PartsAlike>();
  for (const item of items) {
    try {
      const drawn = await readOutline(job, item);
      const { minX, minY } = getPolygonBounds(drawn);
      const outline = translatePolygon(drawn, -minX, -minY);
      const turns = allowedTurns(job, item);
      // Six decimals hide rounding errors: 0.1 + 0.2 and 0.3 both become 0.300000. The turns are
      // part of the key because parts that may be turned differently cannot stand in for one
      // another.
      const key = JSON.stringify([turns, outline.map(({ x, y }) => [x.toFixed(6), y.toFixed(6)])]);
      const alike = parts.get(key) ?? { outline, turns, quantity: 0, uuids: [] };
      alike.quantity += item.quantity;
      // One uuid for each item so far; the lists built below have one for each copy.
      alike.uuids.push(item.uuid);
      parts.set(key, alike);
    } catch (error) {
      job.logger.error(`${item.fileName} is not packed again: ${messageOf(error)}`);
    }
  }
  return [...parts.values()].map((alike) => {
    const isAlike = ({ uuid }: { uuid: string }) => alike.uuids.includes(uuid);
    const onSheet = placed.filter(isAlike).map(({ uuid }) => uuid);
    const waiting = left.filter(isAlike).flatMap(({ uuid, quantity }) => Array<string>(quantity).fill(uuid));
    // placedParts hands the uuids out from the front. With three copies ordered and two placed,
    // the list is those two, then the waiting one, so no part loses a copy unless the new sheet
    // has fewer of this shape.
    return { ...alike, uuids: [...onSheet, ...waiting] };
  });
}

function packedCopy(parts: readonly PartsAlike[], { uuid, rotation, polygon, x, y }: PlacedPart): PackedCopy {
  // For a part whose outline could not be read this is -1; the outline lookup below then throws,
  // and makeFuller keeps the old sheet.
  const part = parts.findIndex(({ uuids }) => uuids.includes(uuid));
  // Brings any rotation into 0 to below 360: -90 becomes 270.
  const turn = ((rotation % 360) + 360) % 360;
  const standing = getPolygonBounds(polygon);
  const turned = getPolygonBounds(rotatePolygon(parts[part]!.outline, turn));
  // The placed polygon may have its origin elsewhere than the outline, so the corners of the two
  // boxes are matched. With x = 50, standing.minX = -5 and turned.minX = -20 the box begins at 45,
  // and the copy gets x = 65, since 65 - 20 = 45.
  return { part, turn, x: x + standing.minX - turned.minX, y: y + standing.minY - turned.minY };
}

function placedParts(parts: readonly PartsAlike[], copies: readonly PackedCopy[]): PlacedPart[] {
  // One iterator for each shape, shared by all its copies, so that no entry is handed out twice.
  // The search must not return more copies of a shape than its quantity, or the uuids run out.
  const uuids = parts.map((part) => part.uuids.values());
  return copies.map(({ part, turn, x, y }, id) => {
    const uuid = uuids[part]!.next().value!;
    return { id, x, y, rotation: turn, polygon: rotatePolygon(parts[part]!.outline, turn), uuid };
  });
}

async function resultsOf(job: NestingJob, packed: readonly PlacedPart[]): Promise<GroupResult[]> {
  const { groupKeys, groupedItems } = job.order;
  const before = new Set(job.groupResults.map(({ groupIndex }) => groupIndex));
  const results: GroupResult[] = [];
  // A part is taken out once a group has it, so it cannot be counted in a second one.
  const waiting = new Set(packed);
  for (const [index, key] of groupKeys.entries()) {
    const items = groupedItems[key] ?? [];
    const polygons = [...waiting].filter(({ uuid }) => items.some((item) => item.uuid === uuid));
    for (const part of polygons) waiting.delete(part);
    // A group that had a record keeps one even if none of its parts is on the new sheet; a group
    // without either gets none.
    if (polygons.length === 0 && !before.has(index)) continue;
    const total = items.reduce((sum, { quantity }) => sum + quantity, 0);
    const placement = { polygons, placed: polygons.length, total };
    results.push(await groupResult(job, index, placement, job.getOutlineBin()));
  }
  return results;
}

function areaOf(parts: readonly PlacedPart[]): number {
  // The sign of an area depends on the direction in which the outline runs, hence the absolute
  // value.
  return parts.reduce((sum, { polygon }) => sum + Math.abs(polygonArea(polygon)), 0);
}
