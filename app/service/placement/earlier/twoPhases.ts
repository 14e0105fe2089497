import { type BinPolygon, type Bounds, getPolygonBounds, type Polygon } from '../../../shared/geometry/polygon.ts';
import { outlineAt, RowSheet } from '../../grid/RowSheet.ts';
import { ThreePhaseState } from '../../grid/ThreePhaseState.ts';
import { type Place, rotationsOf, turned } from '../../grid/turnedPart.ts';
import type { PlacementBase } from '../PlacementBase.ts';
import { type OutlinedPlacement, type PlacementPath, type PlacementResult, placedOutlines } from '../records.ts';
import { sheetFitness } from './sheetFitness.ts';

export interface TwoPhaseOptions {
  /** The gap between copies; by default the placer's own. */
  padding?: number;
  /** The parts of earlier groups, where they stand. */
  externalExclusions?: Polygon[];
  /** What is truly free of the bin. */
  actualRemnant?: Polygon;
}

interface TwoPhasePlacement extends OutlinedPlacement {
  /** Of the copy in the list that was given. */
  pathIndex: number;
  rowNumber: number;
  partIndexInRow: number;
}

interface TwoPhaseResult extends PlacementResult {
  placements: TwoPhasePlacement[][];
}

const SCAN_STEP = 0.5;
const LIFT_STEP = 1;

/**
 * Lays copies in rows on what earlier groups left of a sheet, each pushed to the left and up, and lifts them all once
 * more at the end. Copies without a place are missing from the answer: `unplaced` is always empty.
 */
export async function placeInTwoPhases(
  paths: readonly PlacementPath[],
  bin: BinPolygon | null | undefined,
  { padding, externalExclusions = [], actualRemnant }: TwoPhaseOptions,
  placer: PlacementBase,
): Promise<TwoPhaseResult | null> {
  const { logger } = placer;
  if (!bin?.length) {
    logger.error('Invalid bin polygon');
    return null;
  }
  const area = getPolygonBounds(actualRemnant?.length ? actualRemnant : bin);
  const sheet = new RowSheet(bin, area, externalExclusions, padding ?? placer.config.spacing, logger);
  const rows = new ThreePhaseState(sheet, 1);
  const pathIndexes: number[] = [];
  for (const [pathIndex, path] of paths.entries()) {
    const spot = bestSpot(rows, path, area);
    if (!spot) {
      logger.warn(`Part ${path.id} SKIPPED - no valid position found for any rotation`);
      continue;
    }
    const isFirst = sheet.allPlacements.length === 0;
    if (isFirst) rows.currentRowNumber = 0; // A first copy that was skipped has opened a row in vain.
    if (isFirst || Math.abs(spot.y - rows.currentRowY) >= spot.part.height / 2) rows.startRow(spot);
    rows.currentRowX = spot.x + spot.part.width + sheet.padding;
    const place = isFirst ? spot : pushed(spot, sheet, area, placer);
    if (actualRemnant?.length && !isCentreInside(place, actualRemnant, placer)) {
      logger.warn(`Part ${path.id} SKIPPED - center point outside remnant`);
      continue;
    }
    rows.store(place);
    pathIndexes.push(pathIndex);
  }
  lift(sheet, placer);

  const placements = sheet.allPlacements.map(({ path, ...copy }, at) => ({ ...copy, pathIndex: pathIndexes[at]! }));
  const fitness = sheetFitness(placedOutlines(placements), sheet.binArea, paths.length - placements.length);
  logger.log(`2-Phase Placement complete: ${placements.length}/${paths.length} placed, fitness ${fitness.toFixed(4)}`);
  return { placements: [placements], fitness, unplaced: [], area: sheet.binArea };
}

/** Of all rotations the one that stands highest, then furthest to the left. */
function bestSpot(rows: ThreePhaseState, path: PlacementPath, area: Bounds): Place | null {
  const { sheet } = rows;
  const { padding } = sheet;
  const score = ({ x, y }: Place) => y * 1e4 + x;
  let best: Place | null = null;
  for (const rotation of rotationsOf(path)) {
    const part = turned(path, rotation);
    if (part.width > area.width - 2 * padding || part.height > area.height - 2 * padding) continue;
    const beside = { part, x: rows.currentRowX, y: rows.currentRowY };
    const isInside = beside.x + part.width <= area.maxX && beside.y + part.height <= area.maxY;
    const isFirst = sheet.allPlacements.length === 0;
    const fitsRow = !isFirst && isInside && sheet.isClearOfBoxes(beside);
    const spot = fitsRow ? beside : topmost(part, sheet, area, isFirst ? 0 : padding);
    if (spot && (!best || score(spot) < score(best))) best = spot;
  }
  return best;
}

function topmost(part: Place['part'], sheet: RowSheet, area: Bounds, bottomMargin: number): Place | null {
  const { padding } = sheet;
  for (let y = area.minY + padding; y <= area.maxY - part.height - bottomMargin; y += SCAN_STEP) {
    for (let x = area.minX + padding; x <= area.maxX - part.width - padding; x += SCAN_STEP) {
      if (sheet.isClearOfBoxes({ part, x, y })) return { part, x, y };
    }
  }
  return null;
}

/** As far to the left, and there up, as the outlines of the others let it. */
function pushed(spot: Place, sheet: RowSheet, area: Bounds, placer: PlacementBase): Place {
  const obstacles = [...sheet.exclusions, ...sheet.placedPolygons];
  const isFree = (place: Place) => !placer.intersectsAnyObstacle(outlineAt(place), obstacles, sheet.padding);
  const place = { ...spot };
  while (place.x - SCAN_STEP >= area.minX && isFree({ ...place, x: place.x - SCAN_STEP })) place.x -= SCAN_STEP;
  while (place.y - SCAN_STEP >= area.minY && isFree({ ...place, y: place.y - SCAN_STEP })) place.y -= SCAN_STEP;
  return place;
}

/** Every copy but the first goes up as far as its box can. */
function lift(sheet: RowSheet, placer: PlacementBase): void {
  for (let index = 1; index < sheet.allPlacements.length; index++) {
    const place = sheet.placeOf(index);
    const isFree = (higher: Place) =>
      higher.y >= sheet.binBounds.minY &&
      isCentreInside(higher, sheet.bin, placer) &&
      sheet.isClearOfBoxes(higher, index);
    while (isFree({ ...place, y: place.y - LIFT_STEP })) place.y -= LIFT_STEP;
    sheet.move(index, place);
  }
}

function isCentreInside({ part, x, y }: Place, outline: Polygon, placer: PlacementBase): boolean {
  return !placer.isPointOutsideBin({ x: x + part.width / 2, y: y + part.height / 2 }, outline);
}
