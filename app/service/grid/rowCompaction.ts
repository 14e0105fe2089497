import { scanNewRowPosition } from '../../lib/node-nofit/index.ts';
import type { ServiceLogger } from '../base/ServiceLogger.ts';
import { patternX, type RowPattern, type ThreePhaseState } from './ThreePhaseState.ts';
import { otherwiseTurned, type Place, rotationsOf, turned } from './turnedPart.ts';

/** What two equal places may differ by. */
const ROUNDING = 1e-5;

/** Where a row's copies go: after its first one, by the pattern. Without `y`, each stays at its height. */
interface RowPlan {
  x: number;
  y?: number;
  pattern: RowPattern;
}

/**
 * Moves the copies of a row closer together: before the next row opens, and for good when it is the `last`. The first
 * row finds its own pattern, which later rows repeat.
 */
export function compactRow(state: ThreePhaseState, logger: ServiceLogger, last = false): void {
  const { sheet, currentRowParts, rowPattern } = state;
  const before = currentRowParts.map((index) => sheet.placeOf(index));
  if (rowPattern) layOut(state, { x: sheet.binBounds.minX, pattern: rowPattern }, 0, last);
  else layOutAfterFirstTwo(state, last);

  // A copy that found no better place may stand where one before it has moved to.
  if (currentRowParts.every((index) => sheet.hit(sheet.placeOf(index), [index]) === undefined)) return;
  logger.debug(`Row ${state.currentRowNumber} keeps its places: compacted, its parts would collide`);
  for (const [at, index] of currentRowParts.entries()) sheet.move(index, before[at]!);
}

function layOutAfterFirstTwo(state: ThreePhaseState, last: boolean): void {
  const { currentRowParts, currentRowNumber } = state;
  const first = settle(state, 0, last);
  if (currentRowParts.length === 1) return;
  const second = settle(state, 1, last);
  const pattern: RowPattern = {
    deltaX: second.x - first.x,
    part1Rotation: first.part.rotation,
    part2Rotation: second.part.rotation,
  };
  layOut(state, { x: first.x, y: first.y, pattern }, 2, last);
  if (last || currentRowNumber > 1 || pattern.deltaX <= 0) return;
  state.savedPattern ??= pattern;
  state.savedPattern.pairDeltaX ??= pattern.pairDeltaX;
}

/** Lets one of a row's first two copies find the best place there is for it, no lower than it stands. */
function settle(state: ThreePhaseState, at: number, last: boolean): Place {
  const { sheet, groupIndex, currentRowNumber, currentRowParts, currentRowY, bestPairRotation, fineStep: step } = state;
  const index = currentRowParts[at]!;
  const now = sheet.placeOf(index);
  const { path } = now.part;
  const { minY } = sheet.binBounds;
  const ignored = last ? currentRowParts.slice(at) : [index];
  // A turn that gains a hair's breadth here can cost the pattern half of the sheet.
  const rotations = currentRowNumber === 1 && bestPairRotation ? [now.part.rotation] : rotationsOf(path);
  const { candidates } = scanNewRowPosition({
    part: path.polygon,
    bin: sheet.bin,
    exclusions: sheet.exclusions,
    placed: sheet.outlinesWithout(ignored),
    config: {
      scanStep: step,
      padding: sheet.padding,
      rowY: groupIndex === 1 && currentRowNumber === 1 ? minY : minY + sheet.padding,
      rowMaxY: now.y,
      startX: now.x,
      rotations,
      partIndex: index + 1,
      groupIndex,
      // Rotations alternate; the row's first copy then prefers to stand upright.
      prevRotation: at === 0 ? 180 : sheet.placeOf(currentRowParts[at - 1]!).part.rotation,
      rowPartIndex: at + 1,
    },
  });
  const [best] = candidates;
  if (!best) return now;
  const leavesRow = last && currentRowNumber > 1 && Math.abs(best.y - currentRowY) >= 1;
  // Another rotation alone gains nothing, and what lies far to the right would leave a hole.
  const isBetter = best.x < now.x - ROUNDING || best.y < now.y - step || !sheet.isFree(now, ignored);
  if (leavesRow || !isBetter) return now;
  const place = { part: turned(path, best.rotation), x: best.x, y: best.y };
  sheet.move(index, place);
  return place;
}

/** Puts the row's copies from number `from` on in their places by plan, or as little to the right as they must. */
function layOut(state: ThreePhaseState, { x, y, pattern }: RowPlan, from: number, last: boolean): void {
  const { sheet, currentRowParts, rowPattern } = state;
  for (let at = from; at < currentRowParts.length; at++) {
    const index = currentRowParts[at]!;
    const now = sheet.placeOf(index);
    const rotation = at % 2 === 0 ? pattern.part1Rotation : pattern.part2Rotation;
    const wanted = {
      part: turned(now.part.path, rotation),
      x: pattern.deltaX > 0 ? x + patternX(pattern, at + 1) : now.x,
      y: y ?? now.y,
    };
    const later = currentRowParts.slice(at);
    const place = nearest(state, wanted, later, last && !rowPattern ? 3 : 5);
    if (place) {
      sheet.move(index, place);
      if (at === 2 && !rowPattern && place.x > wanted.x) pattern.pairDeltaX = place.x - x;
    } else if (last && y !== undefined) {
      const level = { ...now, y };
      if (sheet.isFree(level, [index])) sheet.move(index, level);
    }
  }
}

/** The first free place from the wanted one on to the right, up to `reach` widths away. */
function nearest(
  { sheet, fineStep }: ThreePhaseState,
  wanted: Place,
  ignoring: readonly number[],
  reach: number,
): Place | undefined {
  const fits = (place: Place) => sheet.fitsRow(place.part, place.x) && sheet.isInsideBin(place);
  const start = [wanted, ...otherwiseTurned(wanted.part).map((part) => ({ ...wanted, part }))].find(fits);
  if (!start) return undefined;
  const furthest = reach * start.part.width;
  for (let offset = 0; offset <= furthest; offset += fineStep) {
    const place = { ...start, x: start.x + offset };
    if (!sheet.fitsRow(place.part, place.x)) return undefined;
    if (sheet.isFree(place, ignoring)) return place;
  }
  return undefined;
}
