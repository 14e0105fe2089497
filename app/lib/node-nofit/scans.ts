import { binFor, MARGIN } from './bin.ts';
import { centreOf } from './ring.ts';
import { type Obstacle, obstacle, type Range, Room, type Spot } from './room.ts';
import { forgetWhenFull, noFitOf, placedShape, type Shape } from './shapes.ts';
import type { Point, Polygon } from './types.ts';

export interface Scene {
  /** The part's outline before any turn. */
  part: Point[];
  /** Its `children` are areas that no part may touch. */
  bin: Polygon;
  exclusions: Point[][];
  /** The outlines of the parts placed so far, where they stand. */
  placed: Point[][];
}

/** What every scan is told. Positions are found exactly, so there is no use for the coarse step. */
export interface ScanConfig {
  /** Height of the rows by which positions are ranked. */
  scanStep: number;
  coarseScanStep?: number;
  /** The least distance from placed parts. */
  padding: number;
  exclusionPadding?: number;
  /** Degrees; of equally good positions the first one's counts. */
  rotations: number[];
}

/** Where the upper left corner of the turned part's bounding box goes. */
export interface Position {
  valid: boolean;
  x: number;
  y: number;
  rotation: number;
}

export interface BestPositionConfig extends ScanConfig {
  startX: number;
  maxX: number;
  startY: number;
  maxY: number;
  /** 0: none. A scan that takes longer has found nothing. */
  timeoutMs?: number;
}

export interface NextPositionConfig extends ScanConfig {
  /** The upper edge of the part placed before. */
  prevY: number;
  prevMaxX: number;
  prevRotation: number;
  /** The placed parts' extent; infinite while there are none. */
  placedMinY: number;
  placedMaxY: number;
  /** How far below the placed parts the next one may begin. */
  tolerance: number;
  binMinX: number;
  binMaxX: number;
  binMinY: number;
  binMaxY: number;
}

export interface FixedXConfig extends ScanConfig {
  startX: number;
  /** 1: towards +x, -1: towards -x. */
  scanDirection: number;
  minX: number;
  maxX: number;
  minY: number;
  maxY: number;
}

export interface RotationConfig extends ScanConfig {
  currentX: number;
  currentY: number;
  currentRotation: number;
  /** -1 wants the part as far left as possible, 1 as far right. */
  scanDirection: number;
  minX: number;
  maxX: number;
}

/** The topmost free position in a window, and in that row the leftmost. */
export function findBestPositionXPriority({ config, ...scene }: Scene & { config: BestPositionConfig }): Position {
  const range = { minX: config.startX, maxX: config.maxX, minY: config.startY, maxY: config.maxY };
  return search(scene, config, range, { deadline: config.timeoutMs ? performance.now() + config.timeoutMs : Infinity });
}

/**
 * The topmost free position beside or right below the parts placed so far. Of several rotations, the one counts whose
 * centre of gravity then lies highest: it leaves more room for the parts to come.
 */
export function findNextPositionNearPlaced({ config, ...scene }: Scene & { config: NextPositionConfig }): Position {
  const { prevY, placedMinY, placedMaxY, tolerance, binMinX, binMaxX, binMinY, binMaxY } = config;
  const range = {
    minX: binMinX,
    maxX: binMaxX,
    minY: Math.max(binMinY, Number.isFinite(placedMinY) ? placedMinY : prevY),
    maxY: Math.min(binMaxY, Number.isFinite(placedMaxY) ? placedMaxY + tolerance : binMaxY),
  };
  return search(scene, config, range, { byCentre: true });
}

/** The topmost free position in a window, and in that row the one nearest to `startX`. */
export function findPositionXFixedYPriority({ config, ...scene }: Scene & { config: FixedXConfig }): Position {
  const { minX, maxX, minY, maxY, startX } = config;
  return search(scene, config, { minX, maxX, minY, maxY }, { aim: startX });
}

/** How far a part could go to one side at its present height if it were turned otherwise. */
export function optimizeRotationAtPosition({ config, ...scene }: Scene & { config: RotationConfig }): Position {
  const { currentY, currentRotation, scanDirection, minX, maxX } = config;
  const rotations = config.rotations.filter((rotation) => rotation !== currentRotation);
  const range = { minX, maxX, minY: currentY, maxY: currentY };
  return search(scene, { ...config, rotations }, range, { aim: scanDirection < 0 ? minX : maxX });
}

export interface SearchOptions {
  /** In a row, the position with the x nearest to this is best; by default the leftmost. */
  aim?: number;
  /** Compares the best positions of all rotations by the part's centre of gravity, not by its upper edge. */
  byCentre?: boolean;
  /** In milliseconds of `performance.now()`. */
  deadline?: number;
  /** Lets in parts that fit to the last digit. */
  snug?: boolean;
  /** How much closer than the padding neighbours may be. */
  ease?: number;
  /** What to keep from the bin's `children`. */
  childPadding?: number;
}

export function search(scene: Scene, config: ScanConfig, range: Range, options: SearchOptions = {}): Position {
  const { aim, byCentre, deadline = Infinity, snug, ease, childPadding = 0 } = options;
  forgetWhenFull();
  const bin = placedShape(scene.bin);
  const obstacles: Obstacle[] = [];
  const keepOff = (outlines: Point[][], distance: number) => {
    for (const outline of outlines) if (outline.length >= 3) obstacles.push(obstacle(placedShape(outline), distance));
  };
  keepOff(scene.bin.children ?? [], childPadding);
  keepOff(scene.exclusions, config.exclusionPadding ?? config.padding);
  keepOff(scene.placed, config.padding);

  let best: Spot | null = null;
  let highest = Infinity;
  let rotation = 0;
  for (const turn of config.rotations) {
    const part = placedShape(scene.part, turn).shape;
    // Where neighbours may stand at exactly the padding, simplified outlines would hold the part.
    const noFit = ease ? exactNoFit(part) : undefined;
    const room = new Room(part, binFor(part, bin, snug), obstacles, range, { ease, noFit });
    const spot = room.topmost(config.scanStep, { better: byCentre ? null : best, aim, deadline });
    if (!spot) continue;
    if (byCentre) {
      // Of equally high ones the leftmost counts.
      const centre = spot.y + centreOf(part.ring).y + spot.x * 1e-4;
      if (centre >= highest) continue;
      highest = centre;
    }
    best = spot;
    rotation = turn;
  }
  if (!best || performance.now() > deadline) return { valid: false, x: 0, y: 0, rotation: 0 };
  return { valid: true, x: best.x, y: best.y, rotation };
}

function exactNoFit(part: Shape) {
  return ({ shape, distance }: Obstacle) => noFitOf(shape, part, distance + MARGIN);
}
