import { type Bounds, translatePolygon } from '../../shared/geometry/polygon.ts';
import { boxGap, polygonsOverlap } from './gapChecks.ts';
import type { PlacedCopy } from './PlacedCopy.ts';
import { othersThan, type Remnant } from './Remnant.ts';
import { extentOf, rowNeighbours } from './rows.ts';

/** How close to the edge of all others a copy must be to count as their next in line. */
const ANCHOR_TOL = 2;
/** A copy that cannot rise by this much rests against something. */
const RISE = 2;

/**
 * The copies that stand alone in their row, further than `threshold` from both neighbours, with free room around them.
 */
export function findIsolatedParts(remnant: Remnant, threshold: number): number[] {
  const { placed, logger } = remnant;
  const isolated: number[] = [];
  for (const [index, copy] of placed.entries()) {
    // All others are measured against the first one.
    if (index === 0) continue;
    const others = othersThan(placed, index);
    const { left, right } = rowNeighbours(copy, others);
    const gapLeft = left ? Math.max(0, copy.bounds.minX - left.bounds.maxX) : Infinity;
    const gapRight = right ? Math.max(0, right.bounds.minX - copy.bounds.maxX) : Infinity;
    if (gapLeft <= threshold || gapRight <= threshold) continue;
    const held = holdOf(remnant, copy, others);
    if (held) {
      logger.log(`✓ ${held}: part ${copy.id} at (${copy.bounds.minX.toFixed(2)}, ${copy.bounds.minY.toFixed(2)})`);
      continue;
    }
    logger.log(`*** ISOLATED: part ${copy.id}, gaps ${gapLeft.toFixed(2)} and ${gapRight.toFixed(2)}`);
    isolated.push(index);
  }
  return isolated;
}

/** What keeps a copy without near neighbours in its row where it is. */
function holdOf(remnant: Remnant, copy: PlacedCopy, others: readonly PlacedCopy[]): string | null {
  if (isAnchored(copy.bounds, extentOf(others))) return 'ANCHORED (skip isolated)';
  const reach = remnant.padding > 0 ? remnant.padding + 0.5 : 1;
  const neighbour = others.find(({ bounds, outline }) => {
    return boxGap(copy.bounds, bounds) <= reach && polygonsOverlap(copy.outline, outline, reach);
  });
  if (neighbour) return `MESH-ADJACENT (skip isolated), within ${reach.toFixed(2)} of part ${neighbour.id}`;
  if (!canRise(remnant, copy, others)) {
    return `FRONTIER-FLUSH (skip isolated), cannot rise ${RISE.toFixed(1)} — pressed against boundary/parts`;
  }
  return null;
}

/** At the left, the right or the lower edge of all others a copy is where the group goes on. */
function isAnchored(box: Bounds, others: Bounds): boolean {
  const left = Math.abs(box.maxX - others.minX) < ANCHOR_TOL;
  const right = Math.abs(box.minX - others.maxX) < ANCHOR_TOL;
  const beginsRow =
    box.minY >= others.maxY - ANCHOR_TOL &&
    box.minX <= others.maxX + ANCHOR_TOL &&
    box.maxX >= others.minX - ANCHOR_TOL;
  return left || right || beginsRow;
}

function canRise({ padding, isInsideBin }: Remnant, copy: PlacedCopy, others: readonly PlacedCopy[]): boolean {
  const probe = translatePolygon(copy.outline, 0, -RISE);
  return isInsideBin(probe) && !others.some(({ outline }) => polygonsOverlap(probe, outline, padding));
}
