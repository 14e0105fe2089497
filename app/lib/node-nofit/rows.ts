import { MARGIN } from './bin.ts';
import { Gaps } from './gaps.ts';
import { type Position, type ScanConfig, type Scene, search } from './scans.ts';
import { forgetWhenFull, noFitOf, placedShape, type Shape } from './shapes.ts';
import type { Point } from './types.ts';

/** Rows keep `padding` from everything: placed parts, exclusions and the bin's children. */
export interface RowConfig extends Omit<ScanConfig, 'exclusionPadding'> {
  /** The part's upper edge lies between these two; the bin alone limits its lower edge. */
  rowY: number;
  rowMaxY: number;
  startX: number;
}

export interface NewRowConfig extends RowConfig {
  partIndex?: number;
  groupIndex?: number;
  rowPartIndex?: number;
  /** The rotation of the part before in the row. */
  prevRotation?: number;
  rowPart1Rotation?: number;
  rowPart2Rotation?: number;
}

export interface RowCandidates {
  numValid: number;
  numCandidates: number;
  /** The best position, or nothing. */
  candidates: Position[];
}

/** The topmost and there leftmost place for a row's first part. */
export function checkRowCandidates({ config, ...scene }: Scene & { config: RowConfig }): RowCandidates {
  return rowCandidates(scene, config, config.startX);
}

/** The same in what earlier groups left of a sheet. */
export const checkRowCandidatesForRemnant = checkRowCandidates;

/**
 * A better place for a part that stands in a row already. It may lie to the left of the present one, `startX`: that is
 * how parts move into each other. Where two rotations fit equally well, parts alternate.
 */
export function scanNewRowPosition({ config, ...scene }: Scene & { config: NewRowConfig }): RowCandidates {
  const { rotations, prevRotation } = config;
  const others = rotations.filter((rotation) => rotation !== prevRotation);
  const alternating = [...others, ...rotations.filter((rotation) => rotation === prevRotation)];
  return rowCandidates(scene, { ...config, rotations: alternating }, -Infinity);
}

function rowCandidates(scene: Scene, config: RowConfig, minX: number): RowCandidates {
  // A part at the bin's very edge must find its own row again.
  const range = { minX, maxX: Infinity, minY: config.rowY, maxY: config.rowMaxY + 2 * MARGIN };
  const best = search(scene, config, range, { snug: true, childPadding: config.padding });
  const candidates = best.valid ? [best] : [];
  return { numValid: candidates.length, numCandidates: candidates.length, candidates };
}

export interface PairRequest {
  part1: Point[];
  part2: Point[];
  bin: Point[];
  rotations1: number[];
  rotations2: number[];
  padding: number;
  scanStep?: number;
}

export interface PairRotation {
  valid: boolean;
  part1Rotation: number;
  part2Rotation: number;
  /** The second part's left edge, with the first one's at 0. */
  part2X: number;
  totalWidth: number;
}

/** How to turn two parts so that a row in which they alternate takes the least room. */
export function findBestPairRotation(request: PairRequest): PairRotation {
  forgetWhenFull();
  const bin = placedShape(request.bin).shape;
  const fits = ({ width, height }: Shape) => width <= bin.width + MARGIN && height <= bin.height + MARGIN;
  const best: PairRotation = { valid: false, part1Rotation: 0, part2Rotation: 0, part2X: 0, totalWidth: 0 };
  let least = Infinity;
  for (const part1Rotation of request.rotations1) {
    const first = placedShape(request.part1, part1Rotation).shape;
    for (const part2Rotation of request.rotations2) {
      const second = placedShape(request.part2, part2Rotation).shape;
      if (!fits(first) || !fits(second)) continue;
      const part2X = stepBeside(first, second, request.padding);
      const totalWidth = Math.max(first.width, part2X + second.width);
      const repeat = part2X + stepBeside(second, first, request.padding);
      // The pair's own width decides between pairs that repeat alike.
      const room = (repeat + totalWidth * 1e-3) * Math.max(first.height, second.height);
      if (room >= least * (1 - 1e-9)) continue;
      least = room;
      Object.assign(best, { valid: true, part1Rotation, part2Rotation, part2X, totalWidth });
    }
  }
  return best;
}

/** The least shift to the right that puts one part beside the other, upper edges level. */
function stepBeside(fixed: Shape, moving: Shape, padding: number): number {
  const furthest = fixed.width + padding + MARGIN;
  const gaps = new Gaps().open(0, furthest);
  noFitOf(fixed, moving, padding + MARGIN)?.cover(gaps, 0, 0, 0, 0);
  return gaps.count > 0 ? gaps.from[0]! : furthest;
}
