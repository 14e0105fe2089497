import { binFor, MARGIN } from './bin.ts';
import { type Obstacle, type Range, Room, type Spot } from './room.ts';
import { forgetWhenFull, noFitOf, placedShape } from './shapes.ts';
import type { Point, Polygon } from './types.ts';

export interface Scene {
  /** The part's outline before any turn. */
  part: Point[];
  /** Its `children` are areas that no part may touch. */
  bin: Polygon;
  exclusions: Polygon[];
  /** The outlines of the parts placed so far, where they stand. */
  placed: Polygon[];
}

export interface Position {
  valid: boolean;
  x: number;
  y: number;
  rotation: number;
}

export interface ScanConfig {
  scanStep: number;
  coarseScanStep?: number;
  padding: number;
  exclusionPadding: number;
  rotations: number[];
}

export interface WindowConfig extends ScanConfig {
  startX: number;
  maxX: number;
  startY: number;
  maxY: number;
  timeoutMs?: number;
}

/** The topmost free position in a window for the part's upper left corner, and in that row the leftmost. */
export function findBestPositionXPriority(scene: Scene & { config: WindowConfig }): Position {
  const { config } = scene;
  const range = { minX: config.startX, maxX: config.maxX, minY: config.startY, maxY: config.maxY };
  return bestOf(scene, config, range);
}

function bestOf(scene: Scene, config: ScanConfig, range: Range): Position {
  forgetWhenFull();
  const bin = placedShape(scene.bin);
  const obstacles = obstaclesOf(scene, config.padding, config.exclusionPadding, 0);
  let best: Spot | undefined;
  let rotation = 0;
  for (const turn of config.rotations) {
    const part = placedShape(scene.part, turn).shape;
    const room = new Room(part, binFor(part, bin), obstacles, range, ({ shape, distance }) =>
      noFitOf(shape, part, distance + MARGIN),
    );
    const spot = room.topmost(config.scanStep, best);
    if (spot) {
      best = spot;
      rotation = turn;
    }
  }
  return best ? { valid: true, x: best.x, y: best.y, rotation } : { valid: false, x: 0, y: 0, rotation: 0 };
}

function obstaclesOf(scene: Scene, toPlaced: number, toExclusions: number, toChildren: number): Obstacle[] {
  const obstacles: Obstacle[] = [];
  const add = (outlines: Polygon[], distance: number) => {
    for (const outline of outlines) {
      if (outline.length < 3) continue;
      const { shape, x, y } = placedShape(outline);
      obstacles.push({ shape, x, y, distance });
    }
  };
  add(scene.bin.children ?? [], toChildren);
  add(scene.exclusions, toExclusions);
  add(scene.placed, toPlaced);
  return obstacles;
}
