/*
 * Improves the position a scan has found for the next copy of a group by relating it to the copy
 * placed just before. Other rotations are tried first, to reach further into that copy; then a gap
 * in the row is closed, or, failing that, a place lower down is looked for. Each step works on the
 * result of the one before and hands it on when it finds nothing better. The placed list is only
 * read here; the caller gets a position, not a copy.
 */
import { findNextPositionNearPlaced, type Position } from '../../lib/node-nofit/index.ts';
import { type Bounds, getPolygonBounds, rotatePolygon } from '../../shared/geometry/polygon.ts';
import type { PlacementPath } from '../placement/records.ts';
import { boxGap, GAP_EPS, polygonsOverlap } from './gapChecks.ts';
import { type PlacedCopy, standing } from './PlacedCopy.ts';
import type { Remnant, Standing } from './Remnant.ts';
import { scanConfig, scene, topmostPosition } from './scans.ts';

/** The next copy of a group: where it may be, and what it follows. */
export interface NextCopy {
  path: PlacementPath;
  rotations: number[];
  /** The size of the unturned part. */
  width: number;
  height: number;
  /** The box of the copy placed before. */
  previous: Bounds;
  placedMinY: number;
  placedMaxY: number;
  previousRotation: number;
}

/** What a copy's position gains from a look at the one before: less room between the two, or a row of its own. */
export function corrected(remnant: Remnant, next: NextCopy, found: Position): Position {
  // The order matters: turning may already shrink the gap that the next two steps measure, and a
  // new row is considered only when closing up yields null.
  const position = interlocked(remnant, next, found);
  return closedUp(remnant, next, position) ?? pastGap(remnant, next, position);
}

export function positionNearPlaced(
  remnant: Remnant,
  { path, rotations, height, ...next }: Omit<NextCopy, 'width' | 'previous'>,
  previous: { minY: number; maxX: number },
): Position {
  // The bin's limits are renamed because the configuration takes them beside other minima and
  // maxima.
  const { minX: binMinX, maxX: binMaxX, minY: binMinY, maxY: binMaxY } = remnant.binBounds;
  return findNextPositionNearPlaced({
    ...scene(remnant, path),
    config: {
      ...scanConfig(remnant, rotations),
      prevY: previous.minY,
      prevMaxX: previous.maxX,
      prevRotation: next.previousRotation,
      placedMinY: next.placedMinY,
      placedMaxY: next.placedMaxY,
      tolerance: Math.max(height, 10),
      binMinX,
      binMaxX,
      binMinY,
      binMaxY,
    },
  });
}

/** Turned otherwise, the copy may reach further into the one before. */
function interlocked(remnant: Remnant, next: NextCopy, found: Position): Position {
  const { path, rotations, previous, width, height } = next;
  const { padding, scanStep, binBounds, logger } = remnant;
  // Only a copy that follows in the same row qualifies: with a height of 20 and a width of 10,
  // less than 10 off in y and at most 15 behind the previous right edge.
  const follows = Math.abs(found.y - previous.minY) < 0.5 * height && found.x <= previous.maxX + 1.5 * width;
  if (rotations.length < 2 || !follows) return found;

  // For a scan step of 0.5, a padding of 2 and a height of 20, the search goes 4 up and down from
  // the previous top, and a turn must win at least 1 in x.
  const reach = Math.max(4 * scanStep, 0.2 * height);
  const leastGain = Math.max(scanStep, 0.5 * padding);
  let best = found;
  for (const rotation of rotations) {
    if (rotation === found.rotation) continue;
    // Turning changes the width, and the scan starts where the turned copy's right edge would meet
    // that of the previous one.
    const turnedWidth = getPolygonBounds(rotatePolygon(path.polygon, rotation)).width;
    const position = topmostPosition(remnant, path, [rotation], {
      startX: Math.max(binBounds.minX, previous.maxX - turnedWidth),
      maxX: Math.min(binBounds.maxX, found.x),
      startY: Math.max(binBounds.minY, previous.minY - reach),
      maxY: Math.min(binBounds.maxY, previous.minY + reach),
    });
    // The gain is measured from the position first found, but a later rotation must also beat the
    // best so far; on a tie the earlier one stays.
    if (!position.valid || position.x > found.x - leastGain || position.x >= best.x) continue;
    if (isFree(remnant, standing(path, rotation, position))) best = position;
  }
  if (best !== found) {
    const text = ({ x, y, rotation }: Position) => `(${x.toFixed(2)}, ${y.toFixed(2)}) at ${rotation}°`;
    logger.fileOnly(`Interlock: ${text(found)} → ${text(best)}, gain ${(found.x - best.x).toFixed(2)}`);
  }
  return best;
}

/** Where a row goes on behind a gap, the copy may still fit right beside the one before, at its height. */
function closedUp(remnant: Remnant, { path, rotations, previous }: NextCopy, found: Position): Position | null {
  const { padding, binBounds, logger } = remnant;
  const inRow = Math.abs(found.y - previous.minY) < Math.max(3 * padding, 2);
  // Acts only when the distance exceeds twice the padding: with a padding of 2 and a previous
  // right edge at 30, a copy at 34 stays, one at 35 is tried at 32.
  if (!inRow || found.x - previous.maxX - padding <= padding) return null;
  const target = { x: previous.maxX + padding, y: previous.minY };
  // Takes the first rotation that fits, in the order given, and lets the box stand out of the
  // bin's box by up to 0.1; the outline must still pass the boundary test.
  const closest = rotations
    .map((rotation) => standing(path, rotation, target))
    .find((copy) => reachesBeyond(copy.bounds, binBounds) <= 0.1 && isFree(remnant, copy));
  if (!closest) {
    logger.fileOnly(`X-gap close-up failed at (${target.x.toFixed(2)}, ${target.y.toFixed(2)})`);
    return null;
  }
  const { minX: x, minY: y } = closest.bounds;
  return { valid: true, x, y, rotation: closest.rotation };
}

/** A copy far behind the others in its row rather begins a new one. */
function pastGap(remnant: Remnant, next: NextCopy, found: Position): Position {
  const { previous, height, placedMinY } = next;
  const { padding, logger } = remnant;
  const inRow = Math.abs(found.y - previous.minY) < 0.5 * height;
  // Here the distance must exceed four paddings, so a moderate gap that could not be closed is
  // left in the row.
  if (!inRow || found.x - previous.maxX - padding <= 3 * padding) return found;
  // Repeats the search as if the previous copy began one padding lower, and raises the least
  // placed height to match.
  const minY = previous.minY + padding;
  const lower = positionNearPlaced(remnant, { ...next, placedMinY: Math.max(placedMinY, minY) }, { ...previous, minY });
  if (lower.valid) return lower;
  logger.fileOnly(`No room below: part ${next.path.id} stays behind the gap in its row`);
  return found;
}

function isFree({ padding, placed, externalExclusions, isInsideBin }: Remnant, { outline, bounds }: PlacedCopy) {
  const distance = Math.max(0, padding - GAP_EPS);
  // The boxes are compared first, so the outlines are tested only for copies nearer than the
  // padding.
  const collides = (other: Standing) =>
    boxGap(bounds, other.bounds) < padding && polygonsOverlap(outline, other.outline, distance);
  return isInsideBin(outline) && !placed.some(collides) && !externalExclusions.some(collides);
}

/**
 * The largest overhang of the four sides, negative when the box lies within: a right edge at
 * 100.05 in a bin that ends at 100 gives 0.05.
 */
function reachesBeyond(box: Bounds, bin: Bounds): number {
  return Math.max(bin.minX - box.minX, box.maxX - bin.maxX, bin.minY - box.minY, box.maxY - bin.maxY);
}
