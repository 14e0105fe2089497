/*
 * Asks the row scan for free places from `fromY` to the bin's `maxY`, beginning at its left edge,
 * and hands back one of them as a `Place` with the copy already turned.
 */
import { checkRowCandidates, checkRowCandidatesForRemnant } from '../../lib/node-nofit/index.ts';
import type { PlacementPath } from '../placement/records.ts';
import type { ThreePhaseState } from './ThreePhaseState.ts';
import { type Place, turned } from './turnedPart.ts';

/** The topmost, and there leftmost, free place at `fromY` or below. */
export function findRow(
  { sheet, groupIndex, fineStep }: ThreePhaseState,
  path: PlacementPath,
  rotations: number[],
  fromY: number,
  scanStep = fineStep,
): Place | null {
  const { bin, binBounds, exclusions, placedPolygons, padding } = sheet;
  const scan = groupIndex === 1 ? checkRowCandidates : checkRowCandidatesForRemnant;
  const { candidates } = scan({
    part: path.polygon,
    bin,
    exclusions,
    placed: placedPolygons,
    config: { scanStep, padding, rowY: fromY, rowMaxY: binBounds.maxY, startX: binBounds.minX, rotations },
  });
  // Only the first candidate counts, so the scan's own order decides which place wins. An empty
  // list leaves `best` undefined, which becomes null.
  const [best] = candidates;
  return best ? { part: turned(path, best.rotation), x: best.x, y: best.y } : null;
}
