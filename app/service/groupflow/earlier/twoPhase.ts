import { checkRowCandidates, scanNewRowPosition } from '../../../lib/node-nofit/index.ts';
import { type BinPolygon, getPolygonBounds } from '../../../shared/geometry/polygon.ts';
import { config } from '../../../shared/mediator/Config.ts';
import type { NestItem } from '../../../shared/nest/groupedItems.ts';
import { RowSheet } from '../../grid/RowSheet.ts';
import { type Place, rotationsOf, type TurnedPart, turned } from '../../grid/turnedPart.ts';
import type { GroupPlacement, GroupPlacerOptions, PlacementJob } from '../../nesting/records.ts';
import type { PlacementPath } from '../../placement/records.ts';
import { loadCopies } from '../partOutlines.ts';
import { gapInUnits, rowPlacement } from '../rowGroups.ts';

/** A smaller move is not worth it. */
const LEAST_MOVE = 0.1;

/**
 * Lays copies in rows as if all had the first one's size, then lets each row close up. Only the first copy chooses how
 * the copies are turned.
 */
export async function placePartsTwoPhase(
  job: PlacementJob,
  items: readonly NestItem[],
  bin: BinPolygon,
  { padding }: GroupPlacerOptions = {},
): Promise<GroupPlacement | null> {
  const copies = await loadCopies(job, items, job.getGroupPlacementRotations());
  if (copies.length === 0) {
    job.logger.warn('No parts loaded for 2-Phase placement');
    return null;
  }
  const gap = gapInUnits(job, padding);
  const bounds = getPolygonBounds(bin);
  // A row's last copy may stand out by a gap: it finds its place inside when the row closes up.
  const reach = { ...bounds, maxX: bounds.maxX + 2 * gap };
  const sheet = new RowSheet(bin, reach, job.placedPartsExclusions, gap, job.logger);
  layRows(sheet, copies);
  if (sheet.allPlacements.length === 0) {
    job.logger.warn('Phase 1: No valid position for Part 1');
    return null;
  }
  const polygons = sheet.allPlacements.map((copy, index) => {
    const { id, x, y, rotation, polygon, source = '', rowNumber, partIndexInRow } = copy;
    const uuid = index > 0 ? modifyUuidWithRow(source, rowNumber, partIndexInRow) : source;
    return { id, x, y, rotation, polygon, uuid };
  });
  return rowPlacement(polygons, copies.length, bin);
}

/** Stops at the first copy that finds no row. */
function layRows(sheet: RowSheet, copies: readonly PlacementPath[]): void {
  let row: Place[] = [];
  let rowNumber = 0;
  for (const copy of copies) {
    const last = row.at(-1);
    const beside = last && besideLast(last, turned(copy, last.part.rotation), sheet);
    if (beside) {
      row.push(beside);
      continue;
    }
    closeUp(row, rowNumber, sheet);
    const { minX, minY } = sheet.binBounds;
    const start = scan(checkRowCandidates, copy, sheet, {
      rowY: minY + sheet.padding,
      startX: minX + sheet.padding,
      rotations: last ? [last.part.rotation] : rotationsOf(copy),
    });
    if (!start) return;
    if (last) rowNumber++;
    row = [start];
    sheet.add(start, { rowNumber, partIndexInRow: 0 });
  }
  closeUp(row, rowNumber, sheet);
}

/** By the boxes of earlier groups alone; null when the row is full there. */
function besideLast(last: Place, part: TurnedPart, sheet: RowSheet): Place | null {
  const place = { part, x: last.x + last.part.width + sheet.padding, y: last.y };
  return sheet.fitsRow(part, place.x) && !sheet.exclusionNear(place) ? place : null;
}

/**
 * The copies after a row's first move up to those before them. One that stands on another, and finds no place there or
 * below, is left out.
 */
function closeUp(row: readonly Place[], rowNumber: number, sheet: RowSheet): void {
  for (const [partIndexInRow, place] of row.entries()) {
    if (partIndexInRow === 0) continue;
    const { part, x, y } = place;
    const found = scan(scanNewRowPosition, part.path, sheet, { rowY: y, startX: x, rotations: [part.rotation] });
    if (!found) continue;
    const isNear = Math.max(Math.abs(found.x - x), Math.abs(found.y - y)) <= LEAST_MOVE;
    sheet.add(isNear && sheet.isFree(place) ? place : found, { rowNumber, partIndexInRow });
  }
}

function scan(
  find: typeof checkRowCandidates,
  path: PlacementPath,
  { bin, binBounds, exclusions, placedPolygons: placed, padding }: RowSheet,
  from: { rowY: number; startX: number; rotations: number[] },
): Place | null {
  const scanStep = config.nestOptions.gridScanStep || 1;
  const range = { scanStep, padding, rowMaxY: binBounds.maxY - padding, ...from };
  const [best] = find({ part: path.polygon, bin, exclusions, placed, config: range }).candidates;
  return best ? { part: turned(path, best.rotation), x: best.x, y: best.y } : null;
}

/** Writes a copy's row and its place in it into the part's uuid. */
export function modifyUuidWithRow(uuid: string, rowNumber: number, index: number): string {
  const [first, second, third, ...rest] = uuid.split('-');
  if (second === undefined || third === undefined) return `${uuid}-r${rowNumber}-${index}`;
  return [first, rowNumber, index, ...rest].join('-');
}
