import {
  type BinPolygon,
  getPolygonBounds,
  type Polygon,
  pointToSegmentDistance,
  rotatePolygon,
  translatePolygon,
} from '../../../../shared/geometry/polygon.ts';
import type { ServiceLogger } from '../../../base/ServiceLogger.ts';
import type { PartPlacement, PlacementPath, PlacementResult } from '../../records.ts';
import { sheetFitness } from '../sheetFitness.ts';
import { type CandidateScene, type CandidateSource, continued, type RowState, rowCandidates } from './rowCandidates.ts';
import { VirtualBin } from './VirtualBin.ts';

export interface GridSamplingOptions {
  /** Only rotations that are a multiple of it are tried. */
  angleStep?: number;
  /** The gap between copies; by default the placer's own. */
  padding?: number;
  /** The parts of earlier groups, where they stand. */
  externalExclusions?: Polygon[];
}

/** Whose gap is the default one, and who tells what happens. */
export interface SamplingPlacer {
  readonly config: { readonly spacing: number };
  readonly logger: ServiceLogger;
}

export interface PlacedCopy {
  placement: PartPlacement;
  outline: Polygon;
}

/** What a run of copies is laid on. */
export interface SampledSheet extends CandidateScene {
  readonly virtualBin: VirtualBin;
  /** Register marks and the parts of earlier groups. */
  readonly exclusions: readonly Polygon[];
}

/** Finds the best place for a copy. There is no row before the first one has its place. */
type PlaceFinder = (
  path: PlacementPath,
  rotations: readonly number[],
  row: RowState | null,
  placed: readonly PlacedCopy[],
) => PlacedCopy | null | Promise<PlacedCopy | null>;

/**
 * Lays copies in rows without no-fit polygons: each copy is tried in every rotation at a few positions, and goes where
 * the row is filled first, the topmost and leftmost next. Nothing when there is no bin.
 */
export async function placePathsGridSampling(
  paths: readonly PlacementPath[],
  binPolygon: BinPolygon | null | undefined,
  options: GridSamplingOptions,
  placer: SamplingPlacer,
  candidatesFor: CandidateSource = rowCandidates,
): Promise<PlacementResult | null> {
  const { logger } = placer;
  if (!binPolygon?.length) {
    logger.error('Invalid bin polygon');
    return null;
  }
  const sheet = sampledSheet(binPolygon, options, placer);
  return layCopies(paths, sheet, sheet.virtualBin.area, options, logger, (path, rotations, row, placed) => {
    let best: (PlacedCopy & { score: number }) | null = null;
    for (const rotation of rotations) {
      const turned = rotatePolygon(path.polygon, rotation);
      const bounds = getPolygonBounds(turned);
      for (const { x, y, priority } of candidatesFor(bounds, row, sheet, logger)) {
        const position = priority * 1e8 + y * 1e4 + x;
        // How close the neighbours are can only add to it.
        if (best && position >= best.score) continue;
        const placement = { x: x - bounds.minX, y: y - bounds.minY, id: path.id, rotation };
        const outline = translatePolygon(turned, placement.x, placement.y);
        if (!sheet.virtualBin.hasRoomFor(outline)) continue;
        const neighbours = placed.map((copy) => copy.outline);
        const score = position + 0.01 * looseness(outline, neighbours, sheet.gap);
        if (!best || score < best.score) best = { placement, outline, score };
      }
    }
    return best;
  });
}

export function sampledSheet(
  binPolygon: BinPolygon,
  { padding, externalExclusions = [] }: GridSamplingOptions,
  { config }: SamplingPlacer,
): SampledSheet {
  const exclusions = [...(binPolygon.children ?? []), ...externalExclusions];
  const virtualBin = new VirtualBin(binPolygon, exclusions);
  const gap = Math.abs(padding ?? config.spacing);
  const keepOff = externalExclusions.length > 0 ? exclusions : [];
  return { bin: virtualBin.bounds, virtualBin, exclusions, gap, keepOff };
}

/** Copy after copy, in the order given; one without a place is not tried again. */
export async function layCopies(
  paths: readonly PlacementPath[],
  { bin, virtualBin, gap }: SampledSheet,
  area: number,
  { angleStep = 90 }: GridSamplingOptions,
  logger: ServiceLogger,
  findPlace: PlaceFinder,
): Promise<PlacementResult> {
  let row: RowState = { y: bin.minY, right: bin.minX, bottom: bin.minY };
  const placed: PlacedCopy[] = [];
  const unplaced: PlacementPath[] = [];
  for (const path of paths) {
    const rotations = (path.allowedRotations ?? [0, 90, 180, 270]).filter((rotation) => rotation % angleStep === 0);
    const copy = await findPlace(path, rotations, placed.length > 0 ? row : null, placed);
    if (!copy) {
      logger.warn(`Could not place path ${path.id}`);
      unplaced.push(path);
      continue;
    }
    placed.push(copy);
    virtualBin.add(copy.outline, gap);
    row = continued(row, copy.outline);
  }
  const outlines = placed.map(({ outline }) => outline);
  const fitness = sheetFitness(outlines, area, unplaced.length);
  const counts = `${placed.length} placed, ${unplaced.length} unplaced`;
  logger.log(`Grid Sampling complete: ${counts}, fitness ${fitness.toFixed(4)}`);
  return { placements: [placed.map(({ placement }) => placement)], fitness, unplaced, area };
}

/** How far, beyond the gap, a copy's corners are from the copies placed: on average, over some twenty of them. */
export function looseness(outline: Polygon, placed: readonly Polygon[], gap: number): number {
  if (placed.length === 0) return 0;
  const step = Math.max(1, Math.floor(outline.length / Math.min(outline.length, 20)));
  const corners = outline.filter((_, index) => index % step === 0);
  const distances = corners.map((corner) => {
    let nearest = Number.POSITIVE_INFINITY;
    for (const other of placed) {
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
