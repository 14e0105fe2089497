/*
 * Takes the copies reported as isolated, one by one, and tries to set each beside the rest: first
 * at a short list of spots around the outermost copies, then by a scan of the bin near the others.
 * The first position that passes the checks replaces the entry in the remnant's placed list at
 * once, so the next copy is tested against the new layout. A copy for which both ways fail keeps
 * its position. Entries are replaced in place, which keeps the indices found at the start valid
 * through the whole loop.
 */
import { checkPolygonCollision, findBestPositionXPriority } from '../../lib/node-nofit/index.ts';
import { messageOf } from '../../shared/errors.ts';
import { type Bounds, getPolygonBounds, type Point, type Polygon } from '../../shared/geometry/polygon.ts';
import { GAP_EPS, polygonsOverlap } from './gapChecks.ts';
import { findIsolatedParts } from './isolatedCopies.ts';
import { movedTo, type PlacedCopy } from './PlacedCopy.ts';
import { othersThan, outlinesOf, type Remnant } from './Remnant.ts';
import { extentOf } from './rows.ts';

interface Target extends Point {
  name: string;
}

/** Moves copies that were left alone next to the others. Answers how many. */
export async function reattachIsolatedParts(remnant: Remnant): Promise<number> {
  const { placed, logger } = remnant;
  // Needs at least one placed copy, as the first one's width is the measure handed over.
  const isolated = findIsolatedParts(remnant, placed[0]!.bounds.width);
  if (isolated.length === 0) logger.log('No isolated parts detected');
  let reattached = 0;
  for (const index of isolated) {
    await remnant.pause();
    const copy = placed[index]!;
    const others = othersThan(placed, index);
    // The scan, which costs more, runs only when every spot next to the outermost copies is
    // blocked.
    const moved = besideOthers(remnant, copy, others) ?? foundByScan(remnant, copy, others);
    if (moved) {
      placed[index] = moved;
      reattached++;
    } else {
      logger.warn(`Cannot reattach ${copy.id}: all strategies failed (keeping original position)`);
    }
  }
  return reattached;
}

function besideOthers(remnant: Remnant, copy: PlacedCopy, others: readonly PlacedCopy[]): PlacedCopy | null {
  for (const target of targetsAround(copy.bounds, others, remnant.padding)) {
    const moved = movedTo(copy, target);
    const obstacle = whatPrevents(remnant, moved, others);
    const place = `${target.name} (${target.x.toFixed(2)}, ${target.y.toFixed(2)})`;
    remnant.logger.fileOnly(`Part ${copy.id} ${place}: ${obstacle ? `FAILED, ${obstacle}` : 'SUCCESS'}`);
    if (!obstacle) return moved;
  }
  return null;
}

/** The places next to the outermost copies, the likeliest first. */
function targetsAround({ minX, maxX, width, height }: Bounds, others: readonly PlacedCopy[], gap: number): Target[] {
  // Needs at least one other copy. The extremes are taken from these same boxes, so the exact
  // comparisons for left and right below find their box.
  const all = extentOf(others);
  const boxes = others.map(({ bounds }) => bounds);
  const leftmost = boxes.find((box) => box.minX === all.minX)!;
  const rightmost = boxes.find((box) => box.maxX === all.maxX)!;
  const topmost = boxes.find((box) => Math.abs(box.minY - all.minY) < 0.1)!;
  const belowLeftmost = { name: 'below the leftmost part', x: leftmost.minX, y: leftmost.maxY + gap };
  // Compares the middles without halving them: a copy from 0 to 10 beside others from 20 to 60
  // gives 10 < 80, so it stands left. Its first targets are then those at the leftmost part,
  // otherwise the right end of the group comes first.
  const standsLeft = minX + maxX < all.minX + all.maxX;
  return [
    ...(standsLeft
      ? [{ name: 'right of the leftmost part', x: leftmost.maxX + gap, y: leftmost.minY }, belowLeftmost]
      : []),
    { name: 'right of the rightmost part', x: rightmost.maxX + gap, y: rightmost.minY },
    ...(standsLeft ? [] : [belowLeftmost]),
    { name: 'left of the leftmost part', x: leftmost.minX - width - gap, y: leftmost.minY },
    { name: 'above the topmost part', x: topmost.minX, y: all.minY - height - gap },
  ];
}

function whatPrevents(
  { binBounds: bin, padding, isInsideBin }: Remnant,
  { bounds, outline }: PlacedCopy,
  others: readonly PlacedCopy[],
): string | null {
  const beyond = bounds.minX < bin.minX || bounds.maxX > bin.maxX || bounds.minY < bin.minY || bounds.maxY > bin.maxY;
  if (beyond) return 'exceeds bin bounds';
  // Asks for GAP_EPS less than the padding, because the targets lie at exactly that distance and
  // rounding could otherwise reject them. The lower limit of 0 matters when there is no padding.
  const distance = Math.max(0, padding - GAP_EPS);
  if (others.some((other) => polygonsOverlap(outline, other.outline, distance))) return 'collision with placed part';
  return isInsideBin(outline) ? null : 'outside bin boundary';
}

/** The topmost free position around the others. */
function foundByScan(remnant: Remnant, copy: PlacedCopy, others: readonly PlacedCopy[]): PlacedCopy | null {
  const { binPolygon, binBounds, padding, logger, isInsideBin } = remnant;
  const all = extentOf(others);
  // Widens the scan by one copy and its gap on both sides: with others from 20 to 60, a width of
  // 10 and a padding of 2 it runs from 8 to 72, cut off at the bin's box.
  const reach = copy.bounds.width + padding;
  try {
    const found = findBestPositionXPriority({
      part: copy.polygon,
      bin: binPolygon,
      exclusions: [],
      placed: outlinesOf(others),
      config: {
        scanStep: 0.5,
        coarseScanStep: 5,
        padding,
        exclusionPadding: padding,
        startX: Math.max(binBounds.minX, all.minX - reach),
        maxX: Math.min(binBounds.maxX, all.maxX + reach),
        startY: binBounds.minY,
        maxY: binBounds.maxY,
        // The outline is turned already.
        rotations: [0],
      },
    });
    const moved = found.valid ? movedTo(copy, found) : null;
    // The scan's answer is not taken as it is: the moved outline must pass the remnant's own
    // boundary test, then a collision test against each of the others at the full padding.
    if (!moved || !isInsideBin(moved.outline)) return null;
    if (!others.some(({ outline }) => collide(moved.outline, outline, padding))) return moved;
    logger.log('Strategy 5 FAILED: collision detected');
  } catch (error) {
    // An error in the scan counts as no position found, so the remaining isolated copies still get
    // their turn.
    logger.log(`Strategy 5 FAILED: ${messageOf(error)}`);
  }
  return null;
}

/**
 * Both outlines already stand at their places, turned, so each one's own box corner serves as its
 * position and the rotation is 0.
 */
function collide(one: Polygon, other: Polygon, padding: number): boolean {
  const [a, b] = [getPolygonBounds(one), getPolygonBounds(other)];
  return checkPolygonCollision({
    poly1: one,
    poly1X: a.minX,
    poly1Y: a.minY,
    poly1Rotation: 0,
    poly2: other,
    poly2X: b.minX,
    poly2Y: b.minY,
    poly2Rotation: 0,
    padding,
  });
}
