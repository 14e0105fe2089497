/*
 * Fills a bin greedily: each part in turn is searched for over the whole bin, and once it has a
 * place, its outline there is an obstacle for the parts after it. The order of the list thus
 * decides the result, and no part moves again. Placements keep the list's index because skipped
 * parts leave gaps.
 */
import { standing } from './polygons.ts';
import { type Position, search } from './scans.ts';
import type { Point, Polygon } from './types.ts';

const EVERYWHERE = { minX: -Infinity, maxX: Infinity, minY: -Infinity, maxY: Infinity };

export interface GridRequest {
  parts: Point[][];
  bin: Polygon;
  exclusions: Point[][];
  config?: { padding?: number; exclusionPadding?: number; scanStep?: number; rotations?: number[] };
}

export interface GridPlacement extends Omit<Position, 'valid'> {
  /** The part's place in the list. */
  index: number;
}

export interface GridAnswer {
  placements: GridPlacement[];
  numPlaced: number;
  numSkipped: number;
}

/** Places parts one after another, each at the topmost and there leftmost free position. */
export function calculateGridPlacement({ parts, bin, exclusions, config = {} }: GridRequest): GridAnswer {
  const { padding = 0, exclusionPadding = padding, scanStep = 0.2, rotations = [0] } = config;
  const placed: Point[][] = [];
  const placements: GridPlacement[] = [];
  parts.forEach((part, index) => {
    const spot = search(
      { part, bin, exclusions, placed },
      { padding, exclusionPadding, scanStep, rotations },
      EVERYWHERE,
    );
    // A part without a free place does not end the run: a smaller one behind it may still fit.
    if (!spot.valid) return;
    placements.push({ index, x: spot.x, y: spot.y, rotation: spot.rotation });
    placed.push(standing(part, spot));
  });
  return { placements, numPlaced: placements.length, numSkipped: parts.length - placements.length };
}
