/*
 * Goes through the leftover copies once more with a scan of the full bin and moves those that fit
 * from the unplaced list to the remnant's placed list. Both arrays are changed in place, and each
 * copy placed is an obstacle for the next.
 */
import type { PlacementPath } from '../placement/records.ts';
import { standing } from './PlacedCopy.ts';
import type { Remnant } from './Remnant.ts';
import { fullBinScanFallback } from './scans.ts';

/** Offers the room that the steps before have made to the copies left over. Answers how many found a place. */
export async function retryUnplaced(
  remnant: Remnant,
  unplaced: PlacementPath[],
  rotationsOf: (path: PlacementPath) => number[],
): Promise<number> {
  const { placed, logger, isInsideBin } = remnant;
  const failed = new Set<string>();
  let count = 0;
  // Runs backwards because splice shifts the later entries, which have been dealt with by then.
  for (let index = unplaced.length - 1; index >= 0; index--) {
    await remnant.pause();
    const path = unplaced[index]!;
    const signature = shapeSignature(path);
    // Room only shrinks during this pass, so a shape that failed is not scanned again.
    if (failed.has(signature)) continue;
    const position = fullBinScanFallback(remnant, path, rotationsOf(path));
    const copy = position && standing(path, position.rotation, position);
    if (!copy || !isInsideBin(copy.outline)) {
      failed.add(signature);
      continue;
    }
    placed.push(copy);
    unplaced.splice(index, 1);
    count++;
    const { minX, minY } = copy.bounds;
    logger.fileOnly(`Retry placed part ${path.id} at (${minX.toFixed(2)}, ${minY.toFixed(2)}), ${copy.rotation}°`);
  }
  if (count === 0) logger.log('>>> No additional parts could be placed');
  return count;
}

/**
 * Four points that start at (0, 0) give "4_0.00_0.00".
 */
function shapeSignature({ polygon }: PlacementPath): string {
  const first = polygon[0];
  return first ? `${polygon.length}_${first.x.toFixed(2)}_${first.y.toFixed(2)}` : 'empty';
}
