import { type BinPolygon, getPolygonBounds, type Polygon } from '../../shared/geometry/polygon.ts';
import type { NestItem } from '../../shared/nest/groupedItems.ts';
import type { GroupPlacement, GroupPlacerOptions, PlacedPart, PlacementJob } from '../nesting/records.ts';
import { findPlace } from './findPlace.ts';
import { loadCopies } from './partOutlines.ts';
import { gapInUnits } from './rowGroups.ts';

const LONGEST_SCAN_MS = 10_000;

/** Puts copy after copy at the topmost free place of a small remnant. Null when nothing was placed. */
export async function placePartsInSmallBin(
  job: PlacementJob,
  items: readonly NestItem[],
  remnantBin: BinPolygon,
  { padding, groupIndex = 0 }: GroupPlacerOptions,
): Promise<GroupPlacement | null> {
  const { placementAlgorithm, logger } = job;
  const rotations = job.getNFPRotations();
  const copies = await loadCopies(job, items, rotations);
  const { minX, maxX, minY, maxY, width, height } = getPolygonBounds(remnantBin);
  const polygons: PlacedPart[] = [];
  const placed: Polygon[] = [];
  for (const { id, polygon: part, source = '' } of copies) {
    const place = findPlace(placementAlgorithm, {
      part,
      bin: remnantBin,
      // The remnant keeps the gap from earlier groups already: asked for twice, it would close narrow remnants.
      exclusions: [],
      placed,
      config: {
        scanStep: job.nestOptions.gridScanStep || 0.2,
        padding: gapInUnits(job, padding),
        exclusionPadding: 0,
        startX: minX,
        maxX,
        startY: minY,
        maxY,
        rotations,
        timeoutMs: LONGEST_SCAN_MS,
      },
    });
    if (typeof place === 'string') {
      logger.fileOnly(`[SmallBin] G${groupIndex} copy ${id + 1}/${copies.length}: ${place}, ${placed.length} placed`);
      continue;
    }
    const { outline, ...where } = place;
    placed.push(outline);
    polygons.push({ id, ...where, uuid: source, source });
  }
  if (polygons.length === 0) return null;
  const placedIds = new Set(polygons.map(({ id }) => id));
  const unplacedParts = copies.filter(({ id }) => !placedIds.has(id));
  return {
    placements: [polygons],
    polygons,
    fitness: polygons.length / copies.length,
    unplaced: unplacedParts.length,
    area: width * height,
    unplacedParts,
    placed: polygons.length,
    total: copies.length,
  };
}
