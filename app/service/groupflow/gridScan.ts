import { type BinPolygon, type Bounds, getPolygonBounds, type Polygon } from '../../shared/geometry/polygon.ts';
import type { PlacedPart, PlacementJob, PolygonInstance } from '../nesting/records.ts';
import { FailedParts, type TurnablePart } from './FailedParts.ts';
import { findPlace } from './findPlace.ts';
import { turnedSize } from './gaps.ts';
import { areaOf } from './partOutlines.ts';

export interface GridScanOptions {
  /** The gap to keep between the parts and from the exclusions. */
  padding: number;
  /** What stands there already. */
  exclusions: Polygon[];
  /** Where to look; the whole bin by default. Parts stay inside the bin, and may stand out of the range. */
  range?: Pick<Bounds, 'minX' | 'minY' | 'maxX' | 'maxY'>;
  /** Those for single parts by default. */
  rotations?: readonly number[];
  /** For each part; none by default. */
  timeoutMs?: number;
}

/** Puts part after part at the topmost free place that a scan finds, without no-fit polygons computed beforehand. */
export function placePartsWithGridScan(
  job: PlacementJob,
  parts: readonly PolygonInstance[],
  bin: BinPolygon,
  { padding, exclusions, range, rotations: allowed = job.getNFPRotations(), timeoutMs = 0 }: GridScanOptions,
): PlacedPart[] {
  const { placementAlgorithm, logger } = job;
  const { gridScanStep, gridScanFootprintMode } = job.nestOptions;
  const binBounds = getPolygonBounds(bin);
  const { minX, minY, maxX, maxY } = range ?? binBounds;
  const failed = new FailedParts(gridScanFootprintMode, placementAlgorithm);
  const placed: Polygon[] = [];
  const results: PlacedPart[] = [];
  for (const instance of parts) {
    const rotations = rotationsThatFit(instance.polygon, allowed, binBounds.height - padding);
    const part: TurnablePart = { ...instance, rotations, area: areaOf(job, instance) };
    if (rotations.length === 0 || failed.tellAgainst(part)) continue;
    const place = findPlace(placementAlgorithm, {
      part: instance.polygon,
      bin,
      exclusions,
      placed,
      config: {
        scanStep: gridScanStep || 0.2,
        padding,
        startX: minX,
        maxX,
        startY: minY,
        maxY,
        rotations,
        timeoutMs,
      },
    });
    const { uuid, rotation } = instance;
    if (typeof place === 'string') {
      if (place === 'nowhere') failed.add(part);
      logger.fileOnly(`[GridScan] ${job.fileNameOf(uuid)}: ${place}`);
      continue;
    }
    const { outline, ...where } = place;
    placed.push(outline);
    results.push({ ...where, rotation: rotation + place.rotation, uuid, _source: 'GridScan' });
  }
  const { identical, footprint } = failed.skipped;
  logger.fileOnly(
    `[GridScan] ${results.length}/${parts.length} placed; ` +
      `skipped ${identical} identical, ${footprint} by footprint (${gridScanFootprintMode})`,
  );
  return results;
}

function rotationsThatFit(polygon: Polygon, rotations: readonly number[], height: number): number[] {
  const box = getPolygonBounds(polygon);
  return rotations.filter((rotation) => turnedSize(box, rotation).height <= height);
}
