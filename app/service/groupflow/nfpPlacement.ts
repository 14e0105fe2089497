/*
 * Places a group in two passes: the placer lays out the copies by no-fit polygons, then each
 * position is tested against earlier groups and against the copies accepted so far. Copies that
 * fail are moved once all others have been tested, or dropped. A copy's index in the list of
 * instances is its identity throughout: it keys the cache, serves as the placer's id and leads
 * back to the part.
 */
import { relocateRejectedPart } from '../../lib/node-nofit/index.ts';
import { messageOf } from '../../shared/errors.ts';
import { type BinPolygon, polygonArea, translatePolygon } from '../../shared/geometry/polygon.ts';
import type { GroupPlacement, PlacedPart, PlacementJob, PolygonInstance } from '../nesting/records.ts';
import type { NfpCache } from '../placement/nfpCache.ts';
import { noFitGap } from './gaps.ts';
import { calculateAllNFPs } from './nfpPreparation.ts';
import { Obstacles } from './Obstacles.ts';

/**
 * Places single parts by their no-fit polygons. The placer knows nothing of earlier groups, so every copy is looked at
 * again; one that stands in the way moves to a free place nearby, or is left out. Null when nothing was placed.
 */
export async function optimizePlacement(
  job: PlacementJob,
  instances: readonly PolygonInstance[],
  bin: BinPolygon,
  nfpCache?: NfpCache | null,
): Promise<GroupPlacement | null> {
  const { logger, productType } = job;
  // An empty cache counts as none. One that is handed in must have been made for this same list in
  // this same order, as its keys hold indices.
  const cache = nfpCache?.size ? nfpCache : await calculateAllNFPs(job, instances, bin);
  // The turn is in the outline already. Copies turned differently have different shapes and must not share a source.
  const paths = instances.map(({ uuid, polygon, rotation }, id) => {
    // Rotation 0 keeps the placer from turning the outline a second time and matches the zero
    // rotations in the cache keys. Copies of one part at 0 and 90 get the sources `uuid_r0` and
    // `uuid_r90`.
    return { id, polygon, rotation: 0, source: `${uuid}_r${rotation}` };
  });
  const started = performance.now();
  const result = await job.placementAlgorithm.placePaths(paths, bin, cache, { productType });
  logger.log(`NFP placement time: ${(performance.now() - started).toFixed(0)} ms`);
  // Only the first sheet counts; what the placer put on further ones is not part of the answer.
  const [sheet] = result?.placements ?? [];
  if (!result || !sheet?.length) {
    logger.warn('NFP Placement failed - no space available, skipping group');
    return null;
  }
  const copies = sheet.map(({ id, x, y }): PlacedPart => {
    // The true rotation comes back here, for the record of how the polygon was turned.
    const { uuid, polygon, rotation } = instances[id]!;
    return { index: id, x, y, rotation, polygon, uuid };
  });
  const polygons = keepApart(job, copies, bin);
  // Summed after the check, so dropped copies do not count as covered area.
  const covered = polygons.reduce((sum, { polygon }) => sum + Math.abs(polygonArea(polygon)), 0);
  return {
    polygons,
    efficiency: result.area > 0 ? covered / result.area : 0,
    placed: polygons.length,
    total: instances.length,
    fitness: result.fitness,
  };
}

/**
 * The first of two copies in conflict stays and the later one is rejected, so the placer's order
 * decides.
 */
function keepApart(job: PlacementJob, copies: readonly PlacedPart[], bin: BinPolygon): PlacedPart[] {
  const { placementAlgorithm, placedPartsExclusions, logger } = job;
  const earlierGroups = new Obstacles(placementAlgorithm, noFitGap(job), placedPartsExclusions);
  // The gap within the group is the placer's own business.
  const group = new Obstacles(placementAlgorithm, 0);
  const accepted: PlacedPart[] = [];
  const rejected: PlacedPart[] = [];
  for (const copy of copies) {
    const outline = translatePolygon(copy.polygon, copy.x, copy.y);
    if (earlierGroups.hinder(outline) || group.hinder(outline)) {
      rejected.push(copy);
    } else {
      // Only accepted outlines become obstacles: a rejected copy is going to leave its place and
      // must not push out others.
      group.add(outline);
      accepted.push(copy);
    }
  }
  if (rejected.length > 0) logger.log(`[NFPValidation] ${rejected.length} of ${copies.length} copies are in the way`);
  // Moving waits until every copy has been tested, so that a moved one cannot take the place of
  // one that was fine. Each success joins `accepted` and is seen by the next search.
  for (const copy of rejected) {
    const moved = relocated(job, copy, accepted, bin);
    if (moved) accepted.push(moved);
  }
  return accepted;
}

function relocated(job: PlacementJob, copy: PlacedPart, placedParts: PlacedPart[], bin: BinPolygon): PlacedPart | null {
  const name = `copy ${copy.index} of ${job.fileNameOf(copy.uuid)}`;
  try {
    // The polygon goes in unmoved, with its position beside it. Here the gap and the exclusions
    // are passed along, because the new place must satisfy both.
    const { success, x, y } = relocateRejectedPart({
      rejectedPolygon: copy.polygon,
      rejectedX: copy.x,
      rejectedY: copy.y,
      bin,
      placedParts,
      exclusions: job.placedPartsExclusions,
      gap: noFitGap(job),
      maxSteps: 50,
      numDirections: 24,
    });
    if (success) {
      job.logger.fileOnly(`[NFPValidation] ${name} moved to ${x.toFixed(1)}, ${y.toFixed(1)}`);
      return { ...copy, x, y };
    }
    job.logger.fileOnly(`[NFPValidation] RELOCATE FAILED ${name} — part DROPPED`);
  } catch (error) {
    // An error costs this one copy only; the rest of the group is kept.
    job.logger.warn(`[NFPValidation] ${name} could not be moved: ${messageOf(error)}`);
  }
  return null;
}
