import type { ServiceLogger } from '../base/ServiceLogger.ts';
import type { PlacementPath } from '../placement/records.ts';
import { compactRow } from './rowCompaction.ts';
import { findRow } from './rowScan.ts';
import { patternX, type ThreePhaseState } from './ThreePhaseState.ts';
import { otherwiseTurned, type Place, rotationsOf, type TurnedPart, turned } from './turnedPart.ts';

const MAX_CONSECUTIVE_FAILURES = 3;
const DOWNWARD_STEP = 0.5;
/** How far apart in height two places may be and still belong to one row. */
const SAME_ROW = 0.5;

/** Lays the copies after the first, row by row, until the bin is full. */
export function fillRows(state: ThreePhaseState, paths: readonly PlacementPath[], logger: ServiceLogger): void {
  const { sheet, skippedPaths } = state;
  let consecutiveFailures = 0;
  for (let index = 1; index < paths.length; index++) {
    const path = paths[index]!;
    state.phase2RowPartIndex += 1;
    const part = turnedForRow(state, path);
    let place = placeInRow(state, part);
    if (!place) {
      compactRow(state, logger);
      state.followRow();
      place = placeAtRowEnd(state, part) ?? openRow(state, part);
    }
    if (place) {
      state.store(place);
      consecutiveFailures = 0;
      continue;
    }
    consecutiveFailures += 1;
    if (consecutiveFailures === MAX_CONSECUTIVE_FAILURES) {
      skippedPaths.push(...paths.slice(index));
      const placed = `placed ${sheet.allPlacements.length} of ${paths.length}`;
      logger.warn(`Part ${index + 1}: ${consecutiveFailures} consecutive failures, bin is full - stopping (${placed})`);
      return;
    }
    skippedPaths.push(path);
    const count = `${consecutiveFailures}/${MAX_CONSECUTIVE_FAILURES}`;
    logger.warn(`Part ${index + 1}: Could not find position for new row, skipping (failures: ${count})`);
  }
}

/** The rotations of a row alternate between those of its first two copies, as far as the row's end allows. */
function turnedForRow(state: ThreePhaseState, path: PlacementPath): TurnedPart {
  const { phase2RowPartIndex: k, sheet, currentRowX } = state;
  const wanted = turned(path, k === 2 ? secondRotation(state, path) : rotationInRow(state, k));
  const fits = (part: TurnedPart) => sheet.fitsRow(part, currentRowX);
  const part = fits(wanted) ? wanted : (otherwiseTurned(wanted).find(fits) ?? wanted);
  if (k === 2) state.phase2RowPart2Rotation = part.rotation;
  return part;
}

function secondRotation(state: ThreePhaseState, path: PlacementPath): number {
  const rotations = rotationsOf(path);
  if (state.currentRowNumber === 1) return state.bestPairRotation?.part2 ?? rotations[0]!;
  return rotations.find((rotation) => rotation !== state.phase2RowPart1Rotation) ?? rotations[0]!;
}

function rotationInRow({ phase2RowPart1Rotation, phase2RowPart2Rotation }: ThreePhaseState, k: number): number {
  return k % 2 === 1 ? phase2RowPart1Rotation : (phase2RowPart2Rotation ?? phase2RowPart1Rotation);
}

/** The next free place of the row at hand, or none. */
function placeInRow(state: ThreePhaseState, part: TurnedPart): Place | null {
  const start = state.rowPattern ? startByPattern(state, part) : startBesideLast(state, part);
  return start && passObstacles(state, start);
}

function startByPattern(state: ThreePhaseState, part: TurnedPart): Place | null {
  const { sheet, rowPattern, phase2RowPartIndex, currentRowY: y } = state;
  const x = sheet.binBounds.minX + patternX(rowPattern!, phase2RowPartIndex);
  if (!sheet.fitsRow(part, x)) return narrower(state, part, x);
  if (sheet.isInsideBin({ part, x, y })) return { part, x, y };
  return searchDown(state, part.path, rotationsOf(part.path), x);
}

function startBesideLast(state: ThreePhaseState, part: TurnedPart): Place | null {
  const { sheet, currentRowX: x, currentRowY: y } = state;
  if (sheet.isInsideBin({ part, x, y })) return sheet.fitsRow(part, x) ? { part, x, y } : narrower(state, part, x);
  const otherwise = otherwiseTurned(part)
    .map((other) => ({ part: other, x, y }))
    .find((place) => sheet.fitsRow(place.part, x) && sheet.isInsideBin(place) && sheet.isClearOfBoxes(place));
  if (otherwise) return otherwise;
  const { minX, maxX } = sheet.sheetBounds;
  return x > (minX + maxX) / 2 ? searchDown(state, part.path, rotationsOf(part.path), x) : null;
}

function narrower({ sheet, currentRowY: y }: ThreePhaseState, part: TurnedPart, x: number): Place | null {
  const other = otherwiseTurned(part).find((turnedPart) => sheet.fitsRow(turnedPart, x));
  return other ? { part: other, x, y } : null;
}

/** Below the notch for a register mark, or below a copy that reaches into the row. */
function searchDown(state: ThreePhaseState, path: PlacementPath, rotations: number[], x: number): Place | null {
  const { sheet, currentRowY } = state;
  for (const rotation of rotations) {
    const part = turned(path, rotation);
    if (!sheet.fitsRow(part, x)) continue;
    for (let y = currentRowY; y <= sheet.binBounds.maxY - part.height; y += DOWNWARD_STEP) {
      const place = { part, x, y };
      if (sheet.isClearOfBoxes(place) && sheet.isInsideBin(place)) return place;
    }
  }
  return null;
}

function passObstacles({ sheet }: ThreePhaseState, start: Place): Place | null {
  const place = { ...start };
  for (;;) {
    const hit = sheet.hit(place);
    const obstacle = sheet.exclusionNear(place) ?? (hit !== undefined && sheet.boxOf(hit));
    // On the way, the copy may have come to a register mark.
    if (!obstacle) return sheet.isInsideBin(place) ? place : null;
    place.x = obstacle.maxX + sheet.padding;
    if (!sheet.fitsRow(place.part, place.x)) return null;
  }
}

/** Once a row is compacted, one more copy may fit behind its last. */
function placeAtRowEnd(state: ThreePhaseState, { path, width }: TurnedPart): Place | null {
  const { sheet, phase2RowPartIndex } = state;
  const { maxX } = sheet.boxOf(sheet.allPlacements.length - 1);
  if (sheet.binBounds.maxX - maxX < width / 2) return null;
  const expected = rotationInRow(state, phase2RowPartIndex);
  const rotations = [expected, ...rotationsOf(path).filter((rotation) => rotation !== expected)];
  return searchDown(state, path, rotations, maxX + sheet.padding);
}

/** Starts a new row below the last one, at the bin's left edge; in a remnant, where there is room. */
function openRow(state: ThreePhaseState, { path, rotation }: TurnedPart): Place | null {
  const { sheet, groupIndex, savedPattern, currentRowY, currentRowMaxY } = state;
  const found = findRow(state, path, rotationsOf(path), sheet.binBounds.minY);
  if (!found) return null;
  const below = currentRowMaxY + sheet.padding;
  const wanted = {
    part: turned(path, savedPattern?.part1Rotation ?? rotation),
    x: groupIndex === 1 ? sheet.binBounds.minX : found.x,
    y: groupIndex === 1 ? below : Math.max(found.y, below),
  };
  // Beside a register mark or an exclusion, the row starts where there is room at its height or below.
  const place = sheet.isFree(wanted) ? wanted : findRow(state, path, [wanted.part.rotation], wanted.y);
  if (place && Math.abs(place.y - currentRowY) > SAME_ROW) state.startRow(place);
  return place;
}
