/*
 * Moves a copy that would stand apart from those already placed up against them, or hands it back
 * as it was. A scan along x beside the cluster comes first; if that gives no place inside the bin,
 * the topmost place in and around the cluster's extent is sought. y grows downward, so a raised
 * copy has a smaller y. The remnant's list of placed copies is only read here: adding the answer
 * to it is left to the caller.
 */
import {
  findPositionXFixedYPriority,
  optimizeRotationAtPosition,
  type Position,
  refineYPositionUpward,
} from '../../lib/node-nofit/index.ts';
import { type Bounds, getPolygonBounds } from '../../shared/geometry/polygon.ts';
import { polygonsOverlap } from './gapChecks.ts';
import { type PlacedCopy, standing } from './PlacedCopy.ts';
import type { Remnant } from './Remnant.ts';
import { allowed, liftScene, scanConfig, scene, topmostPosition } from './scans.ts';

/** The extent of the copies placed so far. */
export type Extent = Pick<Bounds, 'minX' | 'maxX' | 'minY' | 'maxY'>;

/** Half a millimetre at the usual scale: a row whose upper edges differ by less is even. */
const UNIFORMITY_THRESHOLD_PT = 0.142;
/**
 * In the unit of x: from 100, a turned copy has to get below 99.5, or it keeps its rotation.
 */
const LEAST_TURN_GAIN = 0.5;

interface Stray {
  copy: PlacedCopy;
  rotations: number[];
  cluster: Extent;
  /** The upper edge of the copy placed before. */
  previousY: number;
}

interface Sides {
  left: boolean;
  right: boolean;
  below: boolean;
}

/** A copy about to be placed apart from the others is moved against them; one that cannot be stays where it is. */
export function keptTogether(remnant: Remnant, stray: Stray): PlacedCopy {
  const sides = sidesApart(remnant, stray);
  if (!sides.left && !sides.right && !sides.below) return stray.copy;
  const started = performance.now();
  const copy = besideCluster(remnant, stray, sides) ?? withinCluster(remnant, stray) ?? stray.copy;
  const names = Object.entries(sides).flatMap(([side, apart]) => (apart ? [side] : []));
  const ms = (performance.now() - started).toFixed(1);
  remnant.logger.fileOnly(`Part ${copy.id} stood apart from the others (${names.join(', ')}): ${ms} ms`);
  return copy;
}

/**
 * Left and right allow for the padding. With a cluster from 50 to 150, a copy 20 wide and a
 * padding of 2, the copy is apart when its left edge is below 28 or above 152; at exactly 28 or
 * 152 it is a direct neighbour.
 */
function sidesApart({ padding, placed }: Remnant, { copy, cluster, previousY }: Stray): Sides {
  const { minX, minY, width, height } = copy.bounds;
  // More than half its height lower than the copy before, it has begun another row. Within the
  // cluster's height that counts as apart only if the row it left is even.
  const leftItsRow = minY - previousY > 0.5 * height;
  return {
    left: minX < cluster.minX - width - padding,
    right: minX > cluster.maxX + padding,
    below: minY > cluster.maxY || (leftItsRow && isEven(rowAt(placed, previousY, 0.3 * height))),
  };
}

function rowAt(placed: readonly PlacedCopy[], y: number, tolerance: number): Bounds[] {
  return placed.map(({ bounds }) => bounds).filter(({ minY }) => Math.abs(minY - y) < tolerance);
}

function isEven(row: readonly Bounds[]): boolean {
  const tops = row.map(({ minY }) => minY);
  // Without the length check an empty row would pass as even, since the maximum of no values is
  // -Infinity. A single copy makes an even row.
  return row.length > 0 && Math.max(...tops) - Math.min(...tops) < UNIFORMITY_THRESHOLD_PT;
}

function besideCluster(remnant: Remnant, stray: Stray, { left, right, below }: Sides): PlacedCopy | null {
  const { binBounds, padding, logger, isInsideBin } = remnant;
  const { copy, rotations, cluster } = stray;
  const { path } = copy;
  const { width } = copy.bounds;
  const fromRight = right && !left;
  const anchored = left || below;
  // With a cluster from 50 to 150, a width of 20, a padding of 2 and a bin wide enough, a copy
  // from the right starts at 152 and is scanned leftward between 8 and 192, or 8 and 154 if it is
  // below as well. Any other starts at 28 and is scanned between 26 and 30, just left of the
  // cluster.
  const startX = fromRight ? cluster.maxX + padding : Math.max(binBounds.minX, cluster.minX - width - padding);
  const scan = (minY: number) =>
    findPositionXFixedYPriority({
      ...scene(remnant, path),
      config: {
        ...scanConfig(remnant, rotations),
        startX,
        scanDirection: fromRight ? -1 : 1,
        minX: Math.max(binBounds.minX, fromRight ? cluster.minX - 2 * width - padding : startX - padding),
        maxX: Math.min(binBounds.maxX, anchored ? startX + padding : cluster.maxX + 2 * width + padding),
        minY,
        maxY: binBounds.maxY,
      },
    });

  let found = scan(binBounds.minY);
  const farOff = found.valid && !anchored && gapInRow(remnant, stray, found) > 3 * padding;
  if (farOff) {
    logger.fileOnly(`Part ${copy.id} would stand far off in the row before: looking below it`);
    // The scan now begins lower than the upper edge of the copy before. Should it find nothing,
    // the far-off place is dropped too, and the search within the cluster takes over.
    found = scan(stray.previousY + padding);
  }
  if (!found.valid) {
    logger.warn('Reposition failed: no valid position found with X-scan');
    return null;
  }
  let position = allowed(remnant, found, rotations, copy.id, 'cluster-repo');
  if (farOff || anchored) position = raised(remnant, copy, position);
  // Turning comes after raising because it keeps the y it is given.
  if (!anchored) position = betterTurned(remnant, stray, position);
  const moved = standing(path, position.rotation, position);
  // Tested on the final outline, since raising and turning may have changed the place that the
  // scan found.
  if (isInsideBin(moved.outline)) return moved;
  logger.warn('Reposition failed: new position outside bin');
  return null;
}

/** How far a copy in the row before would be from its nearest neighbour there; 0 when it is in another row or close. */
function gapInRow({ padding, placed }: Remnant, { copy, cluster, previousY }: Stray, { x, y }: Position): number {
  const { width, height } = getPolygonBounds(copy.path.polygon);
  if (Math.abs(y - previousY) >= 0.3 * height) return 0;
  // Places that overlap a neighbour across, or touch the padding, give 0 or less and drop out. At
  // x 130, with a neighbour that ends at 110 and a padding of 2, the gap is 18: more than three
  // paddings, so far off.
  const gaps = [...rowAt(placed, y, 0.3 * height), cluster]
    .map(({ minX, maxX }) => Math.max(x - maxX, minX - (x + width)) - padding)
    .filter((gap) => gap > 0);
  return gaps.length > 0 ? Math.min(...gaps) : 0;
}

function raised(remnant: Remnant, copy: PlacedCopy, position: Position): Position {
  // Only y may change: x and rotation stay as given, and without a valid answer the old position
  // is kept whole.
  const { valid, y } = refineYPositionUpward({
    ...liftScene(remnant, copy, remnant.placed),
    config: {
      ...scanConfig(remnant, []),
      exclusionPadding: 0,
      currentX: position.x,
      currentY: position.y,
      minY: remnant.binBounds.minY,
      rotation: position.rotation,
    },
  });
  return valid ? { ...position, y } : position;
}

/** Turned otherwise, a copy to the right of the others may come closer to them. */
function betterTurned(remnant: Remnant, { copy, rotations, cluster }: Stray, position: Position): Position {
  const { padding, placed, logger } = remnant;
  const { path } = copy;
  if (rotations.length < 2) return position;
  const turned = optimizeRotationAtPosition({
    ...scene(remnant, path),
    config: {
      ...scanConfig(remnant, rotations),
      currentX: position.x,
      currentY: position.y,
      currentRotation: position.rotation,
      scanDirection: -1,
      minX: Math.max(cluster.maxX - padding - getPolygonBounds(path.polygon).width, cluster.minX),
      maxX: position.x,
    },
  });
  if (!turned.valid || turned.x >= position.x - LEAST_TURN_GAIN) return position;
  // The old y is kept whatever the turn answered, so the outline is tested once more against all
  // placed copies at the full padding.
  const better = { ...turned, y: position.y };
  const { outline } = standing(path, better.rotation, better);
  if (!placed.some((other) => polygonsOverlap(outline, other.outline, padding))) return better;
  logger.warn(`Part ${copy.id} collides when turned by ${better.rotation}°: it keeps its rotation`);
  return position;
}

function withinCluster(remnant: Remnant, { copy, rotations, cluster }: Stray): PlacedCopy | null {
  const { binBounds, padding, logger, isInsideBin } = remnant;
  // A part 8 high gets 15, since 1.5 × 8 is only 12; one 20 high gets 30.
  const tolerance = Math.max(1.5 * getPolygonBounds(copy.path.polygon).height, 15);
  const found = topmostPosition(remnant, copy.path, rotations, {
    startX: cluster.minX,
    maxX: cluster.maxX + copy.bounds.width + padding,
    startY: Math.max(binBounds.minY, cluster.minY - tolerance),
    maxY: Math.min(binBounds.maxY, cluster.maxY + tolerance),
  });
  if (!found.valid) {
    logger.warn('Fallback reposition failed: no valid position in cluster bounds');
    return null;
  }
  const position = allowed(remnant, found, rotations, copy.id, 'fallback-repo');
  const moved = standing(copy.path, position.rotation, position);
  if (isInsideBin(moved.outline)) return moved;
  logger.warn('Fallback reposition failed: new position outside bin');
  return null;
}
