/*
 * Goes through the placed copies in order and writes each raised one straight back into
 * `remnant.placed`, so later copies are measured against the new positions. A copy first gets a
 * group lift while the time budget lasts; failing that, `liftedAlone` searches for it and tests
 * the found place again before accepting it. A smaller y is higher here. An error ends the pass
 * and is logged, not thrown: what was raised before it stays raised and is counted.
 */
import { findPositionStaircaseYScan } from '../../lib/node-nofit/index.ts';
import { messageOf } from '../../shared/errors.ts';
import { polygonsOverlap } from './gapChecks.ts';
import { highestGroupLift, LEAST_LIFT } from './groupLift.ts';
import { moved, type PlacedCopy, standing } from './PlacedCopy.ts';
import { othersThan, type Remnant } from './Remnant.ts';
import { liftScene } from './scans.ts';

/** After this long, copies are lifted one by one only. */
const STAIR_TIME_BUDGET_MS = 4000;

/**
 * Raises copies that stand lower than the topmost one, past what is in their way: with their neighbours when they can
 * rise together, else alone. Answers how many moved.
 */
export async function staircaseYScanAllParts(remnant: Remnant): Promise<number> {
  const { placed, padding, logger } = remnant;
  const started = performance.now();
  const isTimeLeft = () => performance.now() - started <= STAIR_TIME_BUDGET_MS;
  // Indexes that already rose in another copy's group. Their own turn is skipped, so no copy is
  // counted twice for one lift.
  const lifted = new Set<number>();
  let count = 0;
  try {
    for (const [index, copy] of placed.entries()) {
      if (index === 0 || lifted.has(index)) continue;
      await remnant.pause();
      const others = othersThan(placed, index);
      // A copy within the padding of the topmost other one stays. With padding 2 and the topmost
      // at 10, a copy at 12 is passed over and one at 12.5 goes on.
      if (copy.bounds.minY <= Math.min(...others.map(({ bounds }) => bounds.minY)) + padding) continue;

      const group = isTimeLeft() ? highestGroupLift(remnant, index, lifted, isTimeLeft) : null;
      if (group) {
        const { members, dx, dy } = group;
        for (const member of members) {
          // `dy` counts upwards, so its sign is turned for y: a lift of 8 is passed on as -8.
          placed[member] = moved(placed[member]!, dx, -dy);
          if (member !== index) lifted.add(member);
        }
        count += members.length;
        const numbers = members.map((member) => member + 1).join(', ');
        logger.fileOnly(
          `RIGID GROUP lift of ${numbers}: dy ${dy.toFixed(2)}, dx ${dx.toFixed(2)}, ${members.length} parts`,
        );
        continue;
      }
      const higher = liftedAlone(remnant, copy, others);
      if (!higher) continue;
      // Later turns must see this position, or they would be checked against a place that is now
      // empty.
      placed[index] = higher;
      count++;
    }
  } catch (error) {
    logger.error(`Staircase Y-scan error: ${messageOf(error)}`);
  }
  return count;
}

function liftedAlone(remnant: Remnant, copy: PlacedCopy, others: readonly PlacedCopy[]): PlacedCopy | null {
  const { binBounds, padding, externalExclusions, logger } = remnant;
  const { minX, minY, width } = copy.bounds;
  // The copy may shift sideways by half its width at most. In a bin from 0 to 100 with padding 2,
  // a copy 20 wide at x 10 gets the range 2 to 20 for its left edge.
  const aside = 0.5 * width;
  const { valid, improvedY, movedX, ...position } = findPositionStaircaseYScan({
    ...liftScene(remnant, copy, others),
    config: {
      scanStep: 0.2,
      coarseScanStep: 1,
      padding,
      exclusionPadding: 0,
      startX: minX,
      startY: minY,
      minX: Math.max(binBounds.minX + padding, minX - aside),
      maxX: Math.min(binBounds.maxX - padding - width, minX + aside),
      minY: binBounds.minY + padding,
      maxY: binBounds.maxY - padding,
      rotation: copy.rotation,
    },
  });
  if (!valid) return null;
  if (improvedY < LEAST_LIFT) {
    logger.fileOnly(`Rejected: Y improvement ${improvedY.toFixed(2)} too small`);
    return null;
  }
  if (movedX > aside) {
    logger.fileOnly(`Rejected: X movement ${movedX.toFixed(2)} above ${aside.toFixed(2)}`);
    return null;
  }
  // The checks below need the outline at the new place, so it is built from the path with the
  // rotation unchanged.
  const higher = standing(copy.path, copy.rotation, position);
  const neighbour = others.find(({ outline }) => polygonsOverlap(higher.outline, outline, padding));
  if (neighbour) {
    logger.warn(`❌ Staircase collision detected with part ${neighbour.id}, reverting`);
    return null;
  }
  // The scan knew nothing of these outlines, because `liftScene` hands over an empty list of
  // exclusions. This is where they are kept clear.
  if (externalExclusions.some(({ outline }) => polygonsOverlap(higher.outline, outline, padding))) {
    logger.warn('❌ Staircase collision with exclusion, reverting');
    return null;
  }
  logger.fileOnly(`Part ${copy.id}: Y improved by ${improvedY.toFixed(2)}, X moved by ${movedX.toFixed(2)}`);
  return higher;
}
