/*
 * Fills a bin by grid scans alone. The bin is split into free regions, and each is offered the
 * copies still waiting that fit its box upright or lying. What is placed leaves the waiting list
 * and becomes an exclusion for the regions after it, so the order of the regions decides who gets
 * the space.
 */
import {
  type BinPolygon,
  getPolygonBounds,
  rotatePolygon,
  translatePolygon,
} from '../../../shared/geometry/polygon.ts';
import type { GroupPlacement, PlacedPart, PlacementJob, PolygonInstance } from '../../nesting/records.ts';
import { freeRegions } from '../freeRegions.ts';
import { noFitGap } from '../gaps.ts';
import { placePartsWithGridScan } from '../gridScan.ts';
import { takeOut } from '../regionLoop.ts';

/** Whether a bin is so intricate that scanning it may do better than no-fit polygons. */
export function shouldUseGridScan(bin: BinPolygon | null | undefined): boolean {
  return (bin?.length ?? 0) > 8;
}

/** Scans a bin region by region, the largest first, without any no-fit placement. Null when nothing was placed. */
export async function gridScanDirectPlacement(
  job: PlacementJob,
  instances: readonly PolygonInstance[],
  bin: BinPolygon,
): Promise<GroupPlacement | null> {
  const gap = noFitGap(job);
  const regions = freeRegions(bin, [], 0, 3 * gap)
    .filter(({ width, height }) => Math.min(width, height) > 3 * gap)
    .sort((a, b) => b.width * b.height - a.width * a.height);
  // Both lists are copies: the caller's instances and the job's exclusions stay as they were.
  const waiting = [...instances];
  const exclusions = [...job.placedPartsExclusions];
  const polygons: PlacedPart[] = [];
  for (const region of regions) {
    const fits = ({ polygon }: PolygonInstance) => {
      const { width, height } = getPolygonBounds(polygon);
      return width <= region.width && height <= region.height;
    };
    // A copy is tried as it stands, then turned by 90 degrees with its rotation adjusted to match.
    // One that fits neither way is skipped here but keeps waiting for the other regions.
    const candidates = waiting.flatMap((part) => {
      const lying = { ...part, polygon: rotatePolygon(part.polygon, 90), rotation: (part.rotation + 90) % 360 };
      return [part, lying].find(fits) ?? [];
    });
    const narrow = Math.min(region.width, region.height);
    // In a region of 100 by 30, a part of 50 by 20 fits only along the length, so quarter turns
    // are added to the job's own rotations. The set drops duplicates.
    const mustTurn = candidates.some(({ polygon }) => {
      const { width, height } = getPolygonBounds(polygon);
      return Math.max(width, height) > narrow && Math.min(width, height) <= narrow;
    });
    const rotations = new Set([...job.getNFPRotations(), ...(mustTurn ? [0, 90, 180, 270] : [])]);
    const options = { padding: gap, exclusions, range: region, rotations: [...rotations] };
    for (const part of placePartsWithGridScan(job, candidates, bin, options)) {
      polygons.push(part);
      exclusions.push(translatePolygon(part.polygon, part.x, part.y));
      takeOut(waiting, part.uuid);
    }
  }
  const { length: placed } = polygons;
  // `efficiency` and `fitness` are constants here, not measures of the result; `placed` against
  // `total` tells how much found a place.
  return placed > 0 ? { polygons, placed, total: instances.length, efficiency: 0, fitness: 1 } : null;
}
