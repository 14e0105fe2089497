import { getPolygonBounds, translatePolygon } from '../../shared/geometry/polygon.ts';
import { outlinesOf } from '../nesting/placedParts.ts';
import type { PlacementJob, PolygonInstance } from '../nesting/records.ts';
import { type FreeRegion, freeRegions } from './freeRegions.ts';
import { areaWithGap, noFitGap, turnedSize } from './gaps.ts';
import { placePartsWithGridScan } from './gridScan.ts';
import { Obstacles } from './Obstacles.ts';
import { areaOf } from './partOutlines.ts';
import { takeOut } from './regionLoop.ts';

/** A part that needs more of a region than this is not tried in it. */
const LARGEST_SHARE = 0.95;
const LONGEST_SCAN_MS = 3000;

/**
 * Tries all parts without a place on the whole sheet. A group after the first has only seen its remnant, and later
 * groups may have left room. What finds a place joins the last group's result.
 */
export async function finalCrossGroupGridScan(job: PlacementJob): Promise<void> {
  const { groupResults, logger } = job;
  const waiting = job.unplacedParts.list;
  const last = groupResults.at(-1)?.placement;
  if (waiting.length === 0 || !last) return;
  const started = performance.now();
  const before = waiting.length;
  const gap = noFitGap(job);
  const bin = job.getOutlineBin();
  const exclusions = groupResults.flatMap(({ placement }) => outlinesOf(placement.polygons));
  const standing = new Obstacles(job.placementAlgorithm, 0, exclusions);
  for (const region of freeRegions(bin, exclusions, gap, 3 * gap)) {
    if (Math.min(region.width, region.height) < 3 * gap) continue;
    const candidates = partsFor(job, region, gap);
    if (candidates.length === 0) continue;
    const options = { padding: gap, exclusions, range: region, timeoutMs: LONGEST_SCAN_MS };
    for (const part of placePartsWithGridScan(job, candidates, bin, options)) {
      takeOut(waiting, part.uuid);
      const outline = translatePolygon(part.polygon, part.x, part.y);
      exclusions.push(outline);
      if (standing.hinder(outline)) {
        logger.warn(`[FinalGridScan] A copy of ${job.fileNameOf(part.uuid)} overlaps another part and is left out`);
        continue;
      }
      standing.add(outline);
      last.polygons.push(part);
      last.placed = (last.placed ?? 0) + 1;
    }
  }
  const milliseconds = (performance.now() - started).toFixed(0);
  logger.log(`[FinalGridScan] ${before - waiting.length}/${before} placed in ${milliseconds} ms`);
}

/** The smallest first: where one of them finds no place, a larger one need not be tried. */
function partsFor(job: PlacementJob, region: FreeRegion, gap: number): PolygonInstance[] {
  const rotations = job.getNFPRotations();
  return job.unplacedParts.list
    .map((part) => ({ part, box: getPolygonBounds(part.polygon) }))
    .filter(({ part, box }) => {
      if (areaWithGap(areaOf(job, part), box, gap) > LARGEST_SHARE * region.area) return false;
      return rotations.some((rotation) => {
        const { width, height } = turnedSize(box, rotation);
        return width <= region.width && height <= region.height;
      });
    })
    .sort((a, b) => a.box.width * a.box.height - b.box.width * b.box.height)
    .map(({ part }) => part);
}
