/*
 * Proposes positions for the next copy, without deciding whether its outline really fits. The
 * first copy gets a grid, or columns under the parts of earlier groups; once there is a row, a
 * copy gets the place beside it and those of a new row. These positions are for the upper left
 * corner of the copy's box. The separate generateGridCandidatesFast works from the box of all
 * placed copies and converts its positions to the polygon's first point.
 */
import { type Bounds, type Box, getPolygonBounds, type Polygon } from '../../../../shared/geometry/polygon.ts';
import { unionExclusionZones } from './exclusionZones.ts';
import { getExclusionBottomEdge } from './regionEdges.ts';
import {
  besideRow,
  type CandidateScene,
  type CandidateSource,
  gridCandidates,
  gridStep,
  isClear,
  newRow,
  orCorner,
  type RowCandidate,
  type Size,
} from './rowCandidates.ts';

/**
 * The earlier source of positions. What is left of a sheet is filled from the lower edge of the earlier groups; later
 * copies have one position in the present row.
 */
export const edgeCandidates: CandidateSource = (size, row, scene, logger) => {
  if (row) {
    const beside: RowCandidate = { x: besideRow(row, scene.gap), y: row.y, priority: 1 };
    const fits = beside.x + size.width <= scene.bin.maxX && isClear(beside, size, scene);
    return [...(fits ? [beside] : []), ...newRow(size, row, scene)];
  }
  const openSheet = { ...scene, keepOff: [] };
  if (scene.keepOff.length === 0) return orCorner(gridCandidates(size, openSheet), scene);
  // United without padding, since belowExclusions adds the gap itself; growing the zones here
  // would count it twice.
  const union = unionExclusionZones(scene.keepOff, 0, logger);
  if (!union?.length) logger.log('Remnant bin: exclusion union failed, using simple grid');
  const candidates = union?.length
    ? belowExclusions(size, scene, getExclusionBottomEdge(union, scene.bin, gridStep(scene.gap)))
    : gridCandidates(size, openSheet);
  // Column by column from the left, each from the top down, whatever the priority. The order
  // matters to a caller that takes the first position that fits.
  return orCorner(
    candidates.sort((a, b) => a.x - b.x || a.y - b.y),
    scene,
  );
};

function belowExclusions({ width, height }: Size, scene: CandidateScene, edge: Polygon): RowCandidate[] {
  const { bin, gap, keepOff } = scene;
  const step = gridStep(gap);
  const candidates: RowCandidate[] = [];
  // Under each point of the edge, positions start a gap below it and go down while the copy's
  // height still fits the bin.
  for (const { x, y: bottom } of edge) {
    if (x + width > bin.maxX) continue;
    for (let y = bottom + gap; y <= bin.maxY - height; y += step) candidates.push({ x, y, priority: 0 });
  }
  // A grid point counts as known when a candidate lies within half a step of it in both
  // directions.
  const isNew = (x: number, y: number) =>
    !candidates.some((other) => Math.abs(other.x - x) < step / 2 && Math.abs(other.y - y) < step / 2);
  // Below the lowest zone of all: if zones end at 10 and 50 and the gap is 2, the grid starts at
  // 52.
  const floor = Math.max(0, getPolygonBounds(keepOff.flat()).maxY) + gap;
  for (let y = floor; y <= bin.maxY - height; y += step) {
    for (let x = bin.minX; x <= bin.maxX - width; x += step) {
      if (isNew(x, y)) candidates.push({ x, y, priority: 1 });
    }
  }
  return candidates;
}

/** A few positions around the box of all copies placed. They say where the polygon's first point goes. */
export function generateGridCandidatesFast(
  polygon: Polygon,
  { minX, minY, width, height }: Bounds,
  bin: Box,
  placed: Box | null,
  padding: number,
): RowCandidate[] {
  const { x: firstX, y: firstY } = polygon[0]!;
  const at = (x: number, y: number, priority: RowCandidate['priority']): RowCandidate => {
    // With the first point at x 5 in a box that starts at -3, a box wanted at 2 puts that point at
    // 2 + 5 + 3 = 10.
    return { x: x + firstX - minX, y: y + firstY - minY, priority };
  };
  const left = bin.minX + padding;
  if (!placed) return [at(left, bin.minY + padding, 0)];
  const candidates: RowCandidate[] = [];
  if (placed.maxX + width <= bin.maxX - padding) {
    // For a height of 20 beside copies from 2 to 24, the tops are 2, 7 and 12. With padding 2 only
    // the first stays, as 7 + 20 exceeds 26.
    const tops = [0, 0.25, 0.5].map((share) => placed.minY + share * height);
    candidates.push(...tops.filter((y) => y + height <= placed.maxY + padding).map((y) => at(placed.maxX, y, 1)));
  }
  const below = placed.maxY + padding;
  if (below + height > bin.maxY - padding) return candidates;
  // The slack for moving sideways: a width of 36 in a bin from 0 to 100 with padding 2 leaves 60,
  // hence 2, 17, 32, 47 and 62. Without slack, only the left position is proposed.
  const room = bin.maxX - padding - width - left;
  const shares = room > 0 ? [0, 0.25, 0.5, 0.75, 1] : [0];
  return [...candidates, ...shares.map((share) => at(left + room * share, below, 2))];
}
