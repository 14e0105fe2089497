import { CLIPPER_SCALE } from '../../../../shared/geometry/path.ts';
import {
  type BinPolygon,
  getPolygonBounds,
  rotatePolygon,
  translatePolygon,
} from '../../../../shared/geometry/polygon.ts';
import type { PlacementBase } from '../../PlacementBase.ts';
import type { PlacementPath, PlacementResult } from '../../records.ts';
import { edgeCandidates } from './edgeCandidates.ts';
import { type GridSamplingOptions, layCopies, sampledSheet } from './gridSampling.ts';
import { rotationWorkerPool } from './RotationWorkerPool.ts';

/**
 * Lays copies in rows while threads judge their rotations; they run on until the pool is stopped. A placement moves its
 * copy as the threads have turned it: about the middle of its corners.
 */
export async function placePathsGridSamplingParallel(
  paths: readonly PlacementPath[],
  binPolygon: BinPolygon,
  options: GridSamplingOptions,
  placer: PlacementBase,
): Promise<PlacementResult> {
  const { logger } = placer;
  await rotationWorkerPool.initialize({ clipperScale: CLIPPER_SCALE }); // That of the virtual bin.
  const sheet = sampledSheet(binPolygon, options, placer);
  const { bounds, taken } = sheet.virtualBin;
  return layCopies(paths, sheet, bounds.width * bounds.height, options, logger, async (path, rotations, row) => {
    const candidatesOf = (rotation: number) =>
      edgeCandidates(getPolygonBounds(rotatePolygon(path.polygon, rotation)), row, sheet, logger);
    const best = await rotationWorkerPool.evaluatePath({
      path: { id: path.id, polygon: path.polygon },
      rotationsToTry: rotations,
      rotationCandidates: new Map(rotations.map((rotation) => [rotation, candidatesOf(rotation)])),
      binBounds: bounds,
      virtualBinPaths: taken,
      exclusionZones: sheet.exclusions,
      padding: sheet.gap,
      isRemnantBin: sheet.keepOff.length > 0,
    });
    if (!best?.bestPlacement) return null;
    const { x, y, id, rotation, polygon } = best.bestPlacement;
    return { placement: { x, y, id, rotation }, outline: translatePolygon(polygon, x, y) };
  });
}
