import { findBestPairRotation } from '../../lib/node-nofit/index.ts';
import { CLIPPER_SCALE, pointInPath, toPath } from '../../shared/geometry/path.ts';
import type { ServiceLogger } from '../base/ServiceLogger.ts';
import type { PlacementPath } from '../placement/records.ts';
import { outlineAt } from './RowSheet.ts';
import { findRow } from './rowScan.ts';
import type { ThreePhaseState } from './ThreePhaseState.ts';
import { otherwiseTurned, type Place, rotationsOf, turned } from './turnedPart.ts';

const MOST_ATTEMPTS = 100;
const FINE_STEP = 0.1;

/**
 * Where the group's first copy goes: the bin's top left corner, or as near to it as marks and exclusions let it. Null
 * when there is no room for it.
 */
export function placeFirst(
  state: ThreePhaseState,
  paths: readonly PlacementPath[],
  scanStep: number,
  logger: ServiceLogger,
): Place | null {
  const { sheet } = state;
  const [first, second] = paths;
  if (sheet.exclusions.length > 0) {
    return findRow(state, first!, rotationsOf(first!), sheet.binBounds.minY, scanStep);
  }
  const { minX: x, minY: y } = sheet.binBounds;
  if (second) state.bestPairRotation = pairRotation(state, first!, second, scanStep, logger);
  const preferred = turned(first!, state.bestPairRotation?.part1 ?? rotationsOf(first!)[0]!);
  const fitting = [preferred, ...otherwiseTurned(preferred)]
    .map((part) => ({ part, x, y }))
    .find((place) => sheet.isInsideBox(place));
  return fitting ? besideMark(state, fitting, logger) : null;
}

function pairRotation(
  { sheet }: ThreePhaseState,
  first: PlacementPath,
  second: PlacementPath,
  scanStep: number,
  logger: ServiceLogger,
): ThreePhaseState['bestPairRotation'] | null {
  try {
    const pair = findBestPairRotation({
      part1: first.polygon,
      part2: second.polygon,
      bin: sheet.bin,
      rotations1: rotationsOf(first),
      rotations2: rotationsOf(second),
      padding: sheet.padding,
      scanStep,
    });
    if (pair.valid) return { part1: pair.part1Rotation, part2: pair.part2Rotation };
    logger.warn('[PHASE 1] No pair of rotations fits the bin, taking the first ones');
  } catch (error) {
    logger.error(`[PHASE 1] Pair optimisation failed, taking the first rotations: ${(error as Error).message}`);
  }
  return null;
}

/** Moves a copy out of the notch for a register mark: to the right in the bin's left half, else down. */
function besideMark(state: ThreePhaseState, start: Place, logger: ServiceLogger): Place | null {
  const { sheet } = state;
  const { bin, binBounds } = sheet;
  if (bin.length <= 4) return start;
  const outline = toPath(bin);
  const middle = binBounds.minX + binBounds.width / 2;
  const place = { ...start };
  for (let attempt = 0; attempt < MOST_ATTEMPTS; attempt++) {
    if (sheet.isInsideBin(place)) return place;
    const outside = outlineAt(place).find(({ x, y }) => {
      return pointInPath(Math.round(x * CLIPPER_SCALE), Math.round(y * CLIPPER_SCALE), outline) === 0;
    });
    // An edge can cross the notch between two corners that do not.
    const { x } = outside ?? place;
    if (x < middle) place.x += FINE_STEP;
    else place.y += FINE_STEP;
  }
  // A wide part can be caught between the marks on both sides.
  const { path, rotation } = start.part;
  const found =
    findRow(state, path, [rotation], binBounds.minY) ?? findRow(state, path, rotationsOf(path), binBounds.minY);
  if (!found) logger.warn('[PHASE 1] The register marks leave no room for the first copy');
  return found;
}
