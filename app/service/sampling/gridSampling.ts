import {
  type BinPolygon,
  getPolygonBounds,
  type Polygon,
  pointToSegmentDistance,
  rotatePolygon,
  translatePolygon,
} from '../../shared/geometry/polygon.ts';
import type { ServiceLogger } from '../base/ServiceLogger.ts';
import type { PartPlacement, PlacementPath, PlacementResult } from '../placement/records.ts';
import { type CandidateScene, gridCandidates, type RowState, rowCandidates } from './rowCandidates.ts';
import { VirtualBin } from './VirtualBin.ts';

export interface GridSamplingOptions {
  /** Only rotations that are a multiple of it are tried. */
  angleStep?: number;
  /** The gap between copies; by default the placer's own. */
  padding?: number;
  /** The parts of earlier groups, where they stand. */
  externalExclusions?: Polygon[];
}

interface Candidate {
  placement: PartPlacement;
  outline: Polygon;
  score: number;
}

/** Copies whose upper edges differ by less join the row. */
const SAME_ROW = 1;

/**
 * Lays copies in rows without no-fit polygons: each copy is tried in every rotation at a few positions, and goes where
 * the row is filled first, the topmost and leftmost next. Nothing when there is no bin.
 */
export async function placePathsGridSampling(
  paths: readonly PlacementPath[],
  binPolygon: BinPolygon | null | undefined,
  { angleStep = 90, padding, externalExclusions = [] }: GridSamplingOptions,
  { spacing, logger }: { spacing: number; logger: ServiceLogger },
): Promise<PlacementResult | null> {
  if (!binPolygon?.length) {
    logger.error('Invalid bin polygon');
    return null;
  }
  const exclusions = [...(binPolygon.children ?? []), ...externalExclusions];
  const bin = new VirtualBin(binPolygon, exclusions);
  const gap = Math.abs(padding ?? spacing);
  const scene = { bin: bin.bounds, gap, keepOff: externalExclusions.length > 0 ? exclusions : [] };
  let row: RowState = { y: bin.bounds.minY, right: bin.bounds.minX, bottom: bin.bounds.minY };
  const placed: Candidate[] = [];
  const unplaced: PlacementPath[] = [];
  for (const path of paths) {
    const rotations = (path.allowedRotations ?? [0, 90, 180, 270]).filter((rotation) => rotation % angleStep === 0);
    const best = bestCandidate(path, rotations, bin, scene, row, placed);
    if (!best) {
      logger.warn(`Could not place path ${path.id}`);
      unplaced.push(path);
      continue;
    }
    placed.push(best);
    bin.add(best.outline, gap);
    row = continued(row, best.outline);
  }
  const outlines = placed.flatMap(({ outline }) => outline);
  const fitness = 1 + getPolygonBounds(outlines).width / bin.area + 2 * unplaced.length;
  const counts = `${placed.length} placed, ${unplaced.length} unplaced`;
  logger.log(`Grid Sampling complete: ${counts}, fitness ${fitness.toFixed(4)}`);
  return { placements: [placed.map(({ placement }) => placement)], fitness, unplaced, area: bin.area };
}

function bestCandidate(
  { id, polygon }: PlacementPath,
  rotations: readonly number[],
  bin: VirtualBin,
  scene: CandidateScene,
  row: RowState,
  placed: readonly Candidate[],
): Candidate | null {
  let best: Candidate | null = null;
  for (const rotation of rotations) {
    const turned = rotatePolygon(polygon, rotation);
    const bounds = getPolygonBounds(turned);
    const candidates = placed.length > 0 ? rowCandidates(bounds, row, scene) : gridCandidates(bounds, scene);
    for (const { x, y, priority } of candidates) {
      const position = priority * 1e8 + y * 1e4 + x;
      // How close the neighbours are can only add to it.
      if (best && position >= best.score) continue;
      const placement = { x: x - bounds.minX, y: y - bounds.minY, id, rotation };
      const outline = translatePolygon(turned, placement.x, placement.y);
      if (!bin.hasRoomFor(outline)) continue;
      const score = position + 0.01 * looseness(outline, placed, scene.gap);
      if (!best || score < best.score) best = { placement, outline, score };
    }
  }
  return best;
}

/** How far, beyond the gap, a copy's corners are from the copies placed: on average, over some twenty of them. */
function looseness(outline: Polygon, placed: readonly Candidate[], gap: number): number {
  if (placed.length === 0) return 0;
  const step = Math.max(1, Math.floor(outline.length / Math.min(outline.length, 20)));
  const corners = outline.filter((_, index) => index % step === 0);
  const distances = corners.map((corner) => {
    let nearest = Number.POSITIVE_INFINITY;
    for (const { outline: other } of placed) {
      let from = other[other.length - 1]!;
      for (const to of other) {
        nearest = Math.min(nearest, pointToSegmentDistance(corner, from, to));
        from = to;
      }
    }
    return Math.max(0, nearest - gap);
  });
  return distances.reduce((sum, distance) => sum + distance, 0) / distances.length;
}

function continued(row: RowState, outline: Polygon): RowState {
  const { minY, maxX, maxY } = getPolygonBounds(outline);
  if (Math.abs(minY - row.y) < SAME_ROW) return { y: row.y, right: maxX, bottom: Math.max(row.bottom, maxY) };
  return { y: minY, right: maxX, bottom: maxY };
}
