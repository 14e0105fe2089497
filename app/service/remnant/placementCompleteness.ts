/*
 * Judges whether a box is held in both directions, by something above it and something beside it,
 * each one gap away. For either direction a list of named conditions is built from the bin's box,
 * the group's other copies, the parts of earlier groups and the edges of the bin's polygon. The
 * first condition that holds supplies the name, so the order of a list decides what is reported.
 * The two names, with a look at what lies above, then tell whether the position is final or should
 * be searched again further up. Here y grows downwards, and nothing passed in is changed.
 */
import type { Bounds, Point } from '../../shared/geometry/polygon.ts';

/**
 * With an edge at 10 and a gap of 2, a box that starts at 12.4 still rests against it, one at 12.5
 * does not.
 */
const TOLERANCE = 0.5;
/** Ends of an edge of the bin that differ by less are level. */
const LEVEL = 0.1;

export interface CompletionCheck {
  /** The copy rests against something above and something beside it. */
  isComplete: boolean;
  /** What it rests against; null: nothing. */
  yCondition: string | null;
  /**
   * May also name a mere overlap with the group's x range, which needs no contact at the side.
   */
  xCondition: string | null;
  needsYRefinement: boolean;
  reason: string;
}

interface Surroundings {
  binPolygon: readonly Point[];
  binBounds: Bounds;
  /** The other copies of the group, and the parts of earlier groups. */
  placed: readonly Bounds[];
  exclusions: readonly Bounds[];
  gap: number;
}

type Condition = readonly [name: string, holds: boolean];

export function placementCompleteness(box: Bounds, around: Surroundings): CompletionCheck {
  const stepEdge = stepEdgeAdherence(box, around);
  // The step edges stand last in both lists, so they are named only when no box holds the copy.
  const yCondition = firstThatHolds([...restsBelow(box, around), ['bin_step_edge', stepEdge.y]]);
  const xCondition = firstThatHolds([...restsBeside(box, around), ['bin_step_edge', stepEdge.x]]);
  const { placed, exclusions, binBounds, gap } = around;
  // Lying above in the same columns is enough, at whatever distance; columns up to the tolerance
  // apart count as shared.
  const isAbove = (other: Bounds) => other.maxY < box.minY && overlapsAcross(box, other, TOLERANCE);

  const complete = yCondition !== null && xCondition !== null;
  // Held by an earlier group's part although its own group goes on above.
  const leftBehind = complete && yCondition === 'exclusion_below' && placed.some(isAbove);
  // Even with nothing above, a box can rise when it starts lower than the gap plus the tolerance:
  // with the bin's top at 0 and a gap of 2, from beyond 2.5.
  const couldRise = placed.some(isAbove) || exclusions.some(isAbove) || box.minY > binBounds.minY + gap + TOLERANCE;
  const needsYRefinement = leftBehind || (yCondition === null && couldRise);
  const reason = `Y:${yCondition ?? 'NONE'}, X:${xCondition ?? 'NONE'}${needsYRefinement ? ' (NEEDS_Y_REFINEMENT)' : ''}`;
  return { isComplete: complete && !leftBehind, yCondition, xCondition, needsYRefinement, reason };
}

function firstThatHolds(conditions: readonly Condition[]): string | null {
  return conditions.find(([, holds]) => holds)?.[0] ?? null;
}

function restsBelow({ minY }: Bounds, { binBounds, placed, exclusions, gap }: Surroundings): Condition[] {
  const below = (edge: number) => near(minY, edge + gap);
  return [
    ['bin_top', below(binBounds.minY)],
    ['upper_part', placed.some(({ maxY }) => below(maxY))],
    ['exclusion_below', exclusions.some(({ maxY }) => below(maxY))],
  ];
}

function restsBeside(box: Bounds, { binBounds, placed, exclusions, gap }: Surroundings): Condition[] {
  const rightOf = (edge: number) => near(box.minX, edge + gap);
  const leftOf = (edge: number) => near(box.maxX, edge - gap);
  // Without placed copies this range runs from Infinity to -Infinity, which overlaps nothing, so
  // the last condition fails as it should.
  const cluster = {
    minX: Math.min(...placed.map(({ minX }) => minX)),
    maxX: Math.max(...placed.map(({ maxX }) => maxX)),
  };
  return [
    ['bin_left', rightOf(binBounds.minX)],
    ['bin_right', leftOf(binBounds.maxX)],
    ['left_part', placed.some(({ maxX }) => rightOf(maxX))],
    ['right_part', placed.some(({ minX }) => leftOf(minX))],
    ['exclusion_right', exclusions.some(({ maxX }) => rightOf(maxX))],
    ['exclusion_left', exclusions.some(({ minX }) => leftOf(minX))],
    ['overlaps_cluster_x', overlapsAcross(box, cluster, TOLERANCE)],
  ];
}

/** Whether the copy rests against one of the remnant's steps. */
function stepEdgeAdherence(box: Bounds, { binPolygon, gap }: Surroundings): { x: boolean; y: boolean } {
  const adheres = { x: false, y: false };
  // Starting from the last corner includes the edge that closes the polygon.
  let from = binPolygon[binPolygon.length - 1]!;
  for (const to of binPolygon) {
    const edge = {
      minX: Math.min(from.x, to.x),
      maxX: Math.max(from.x, to.x),
      minY: Math.min(from.y, to.y),
      maxY: Math.max(from.y, to.y),
    };
    // The edge must share some real width with the box, without tolerance; meeting it at a corner
    // is no support.
    if (edge.maxY - edge.minY < LEVEL && near(box.minY, from.y + gap) && overlapsAcross(box, edge)) adheres.y = true;
    const beside = near(box.minX, from.x + gap) || near(box.maxX, from.x - gap);
    if (edge.maxX - edge.minX < LEVEL && beside && box.maxY > edge.minY && box.minY < edge.maxY) adheres.x = true;
    from = to;
  }
  return adheres;
}

function overlapsAcross(a: Pick<Bounds, 'minX' | 'maxX'>, b: Pick<Bounds, 'minX' | 'maxX'>, tolerance = 0): boolean {
  return a.maxX > b.minX - tolerance && a.minX < b.maxX + tolerance;
}

function near(a: number, b: number): boolean {
  return Math.abs(a - b) < TOLERANCE;
}
