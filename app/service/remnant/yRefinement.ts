/*
 * Takes the placed copies one after the other, asks `placementCompleteness` whether each still has
 * to rise, and lets the library search upwards from where it stands. Results go back into
 * `remnant.placed` at once, so the order of the copies matters. An error is logged and ends the
 * pass, with the earlier lifts kept and counted.
 */
import { refineYPositionUpward } from '../../lib/node-nofit/index.ts';
import { messageOf } from '../../shared/errors.ts';
import { standing } from './PlacedCopy.ts';
import { placementCompleteness } from './placementCompleteness.ts';
import { othersThan, type Remnant } from './Remnant.ts';
import { liftScene } from './scans.ts';

/** Lifts every copy that rests against nothing above it. Answers how many moved. */
export async function refineYPositions(remnant: Remnant): Promise<number> {
  const { placed, binPolygon, binBounds, padding, logger } = remnant;
  // Only boxes are needed for the completeness check. These are collected once, as the loop moves
  // none of them, while the boxes of the other copies are collected anew on each turn.
  const exclusions = remnant.externalExclusions.map(({ bounds }) => bounds);
  let lifted = 0;
  try {
    for (const [index, copy] of placed.entries()) {
      await remnant.pause();
      const others = othersThan(placed, index);
      const boxes = others.map(({ bounds }) => bounds);
      const check = placementCompleteness(copy.bounds, {
        binPolygon,
        binBounds,
        placed: boxes,
        exclusions,
        gap: padding,
      });
      if (!check.needsYRefinement) continue;
      const higher = refineYPositionUpward({
        ...liftScene(remnant, copy, others),
        config: {
          scanStep: 0.2,
          coarseScanStep: 2,
          padding,
          exclusionPadding: padding,
          currentX: copy.bounds.minX,
          currentY: copy.bounds.minY,
          minY: binBounds.minY + padding,
          rotation: copy.rotation,
        },
      });
      if (higher.valid) {
        // x comes from the result as well, and only the rotation is sure to stay.
        placed[index] = standing(copy.path, copy.rotation, higher);
        lifted++;
      }
      logger.fileOnly(`Part ${copy.id} (${check.reason}): raised by ${higher.improved.toFixed(2)}`);
    }
  } catch (error) {
    logger.error(`Y refinement error: ${messageOf(error)}`);
  }
  return lifted;
}
