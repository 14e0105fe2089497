import { CLIPPER_SCALE, type Path } from '../../../../shared/geometry/path.ts';
import type { Box, Point } from '../../../../shared/geometry/polygon.ts';
import { boundsOfPaths } from './VirtualBin.ts';

/** How far regions reach, sampled along lines. */

/** Right edges closer to one another than this are one. */
const SAME_EDGE = 5;
/** Edges that rise by less run along the line and do not cross it. */
const LEVEL = 0.0001;

/** The lower edge of a region, from left to right, where it lies above the bin's own. */
export function getExclusionBottomEdge(
  region: readonly Path[],
  bin: Box,
  step: number,
  scale = CLIPPER_SCALE,
): Point[] {
  const edge: Point[] = [];
  for (let x = bin.minX; x <= bin.maxX; x += step) {
    const y = furthestCrossing(region, 0, x * scale, 1) / scale;
    if (y > Number.NEGATIVE_INFINITY && y < bin.maxY) edge.push({ x, y });
  }
  return edge;
}

/** How far right a region reaches at the top, the middle or the bottom of a band; null when it does not reach it. */
export function getVirtualBinRightEdgeAtY(
  region: readonly Path[],
  yMin: number,
  yMax: number,
  scale = CLIPPER_SCALE,
): number | null {
  const x = Math.max(...[yMin, (yMin + yMax) / 2, yMax].map((y) => rightEdge(region, y, scale)));
  return x > Number.NEGATIVE_INFINITY ? x : null;
}

/** The right edge in steps: one point for each stretch of about the same x, at its middle. */
export function getVirtualBinRightEdges(region: readonly Path[], scale = CLIPPER_SCALE): Point[] {
  const stretches: { x: number; top: number; bottom: number }[] = [];
  for (const { x, y } of sampleRightEdge(region, 2, scale)) {
    const stretch = stretches.find((other) => Math.abs(other.x - x) < SAME_EDGE);
    if (stretch) Object.assign(stretch, { x: Math.max(stretch.x, x), bottom: y });
    else stretches.push({ x, top: y, bottom: y });
  }
  return stretches.map(({ x, top, bottom }) => ({ x, y: (top + bottom) / 2 })).sort((a, b) => a.y - b.y);
}

/** The right edge unit by unit, where it lies right of the bin's left one. */
export function getVirtualBinRightEdge(region: readonly Path[], bin: Box, scale = CLIPPER_SCALE): Point[] {
  return sampleRightEdge(region, 1, scale).filter(({ x }) => x > bin.minX);
}

function sampleRightEdge(region: readonly Path[], step: number, scale: number): Point[] {
  const points: Point[] = [];
  const box = boundsOfPaths(region, scale);
  for (let y = box?.minY ?? 0; box && y <= box.maxY; y += step) {
    const x = rightEdge(region, y, scale);
    if (x > Number.NEGATIVE_INFINITY) points.push({ x, y });
  }
  return points;
}

function rightEdge(region: readonly Path[], y: number, scale: number): number {
  return furthestCrossing(region, 1, y * scale, LEVEL * scale) / scale;
}

/**
 * The largest coordinate at which the region's outlines cross a line: the one x = `level` for axis 0, y = `level` for
 * axis 1. Edges that span less than `least` of that axis do not count.
 */
function furthestCrossing(region: readonly Path[], axis: 0 | 1, level: number, least: number): number {
  let furthest = Number.NEGATIVE_INFINITY;
  for (const path of region) {
    let from = path.length - 2;
    for (let to = 0; to < path.length; from = to, to += 2) {
      const start = path[from + axis]!;
      const span = path[to + axis]! - start;
      const along = (level - start) / span;
      if (Math.abs(span) < least || along < 0 || along > 1) continue;
      const across = path[from + 1 - axis]!;
      furthest = Math.max(furthest, across + along * (path[to + 1 - axis]! - across));
    }
  }
  return furthest;
}
