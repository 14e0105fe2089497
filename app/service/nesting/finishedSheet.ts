import { messageOf } from '../../shared/errors.ts';
import { intersect } from '../../shared/geometry/clipper.ts';
import { type Path, signedArea, toPath } from '../../shared/geometry/path.ts';
import { type Bounds, getPolygonBounds, type Polygon, polygonArea } from '../../shared/geometry/polygon.ts';
import { drawPlacement } from '../svg/placementSvg.ts';
import type { NestingJob } from './NestingJob.ts';
import { outlinesOf } from './placedParts.ts';
import type { PlacedPart } from './records.ts';

const SCALE = 100_000;
/** Parts in contact share less than a hundredth of a millionth of a square unit, and a sliver where corners are rounded. */
const CONTACT = 100;
const ROUNDING = 1.5;

/** Takes out every copy that overlaps an earlier one, so that no part is printed over another. */
export function removeOverlaps(job: Pick<NestingJob, 'groupResults' | 'fileNameOf' | 'logger'>): void {
  const { groupResults } = job;
  const removed = findOverlaps(
    groupResults.flatMap(({ placement }) => placement.polygons),
    job,
  );
  if (removed.size === 0) return;
  job.logger.warn(`${removed.size} overlapping copies taken out`);
  for (const { placement } of groupResults) {
    if (placement.polygons.length === 0) continue;
    placement.polygons = placement.polygons.filter((copy) => !removed.has(copy));
    placement.placed = placement.polygons.length;
  }
}

/** The copies that overlap an earlier one, unless that one is among them itself. */
export function findOverlaps(
  copies: readonly PlacedPart[],
  job: Pick<NestingJob, 'fileNameOf' | 'logger'>,
): Set<PlacedPart> {
  const outlines = outlinesOf(copies);
  const boxes = outlines.map(getPolygonBounds);
  const paths = new Map<number, Path>();
  const pathOf = (index: number): Path => {
    let path = paths.get(index);
    if (!path) paths.set(index, (path = toPath(outlines[index]!, SCALE)));
    return path;
  };

  const found = new Set<PlacedPart>();
  for (const [index, copy] of copies.entries()) {
    if (found.has(copy)) continue;
    for (let later = index + 1; later < copies.length; later++) {
      const other = copies[later]!;
      if (found.has(other) || !meet(boxes[index]!, boxes[later]!)) continue;
      if (!overlap(pathOf(index), pathOf(later))) continue;
      found.add(other);
      const [name, otherName] = [copy, other].map(({ uuid }) => job.fileNameOf(uuid));
      job.logger.warn(`Copy ${later} of ${otherName} overlaps copy ${index} of ${name}`);
    }
  }
  return found;
}

/** The drawing of the whole sheet, from which the PDF is made and the copies are counted; null when there is none. */
export function generateCombinedSvg(job: NestingJob): string | null {
  if (job.groupResults.length === 0) return null;
  try {
    const polygons = job.groupResults.flatMap(({ placement }) => placement.polygons);
    return drawPlacement({ polygons }, job.config, job.getDefaultBin());
  } catch (error) {
    job.logger.error(`Failed to generate combined SVG: ${messageOf(error)}`);
    return null;
  }
}

/** Per cent of the usable sheet that the parts cover, with one decimal. Outlines can be a little larger than the sheet. */
export function nestingYield(job: NestingJob): number {
  const binArea = Math.abs(polygonArea(job.getDefaultBin()));
  const placed = job.groupResults.flatMap(({ placement }) => placement.polygons).map(({ polygon }) => areaOf(polygon));
  const covered = placed.reduce((sum, area) => sum + area, 0);
  return binArea > 0 ? Math.min(100, Math.round((covered / binArea) * 1000) / 10) : 0;
}

const areaOf = (polygon: Polygon) => (polygon.length >= 3 ? Math.abs(polygonArea(polygon)) : 0);

function meet(one: Bounds, other: Bounds): boolean {
  return one.minX < other.maxX && other.minX < one.maxX && one.minY < other.maxY && other.minY < one.maxY;
}

function overlap(one: Path, other: Path): boolean {
  return intersect([one], [other]).some((piece) => {
    return Math.abs(signedArea(piece)) > CONTACT + (ROUNDING * perimeter(piece)) / 2;
  });
}

function perimeter(path: Path): number {
  let length = 0;
  for (let at = 0, before = path.length - 2; at < path.length; before = at, at += 2) {
    length += Math.hypot(path[at]! - path[before]!, path[at + 1]! - path[before + 1]!);
  }
  return length;
}
