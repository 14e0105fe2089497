import { intersect, offset, subtract, unite } from '../../shared/geometry/clipper.ts';
import { CLIPPER_SCALE, type Path, reversed, signedArea, toPath, toPolygon } from '../../shared/geometry/path.ts';
import { getPolygonBounds, type Point, type Polygon } from '../../shared/geometry/polygon.ts';
import type { PlacementJob } from '../nesting/records.ts';
import { remnantGap, skyline } from '../remnant/remnantBin.ts';
import { simplifyPolygon } from '../remnant/simplifyPolygon.ts';

/** Gaps below this share of the area around the parts are not worth a scan. */
const SMALLEST_SHARE = 0.005;
const TOLERANCE = 0.15;

/** The free pockets within the area that earlier groups cover, the largest first: no remnant contains them. */
export function extractInternalGaps(job: PlacementJob, minPartArea = 0): Polygon[] {
  const { placedPartsExclusions, nestOptions } = job;
  if (placedPartsExclusions.length === 0) return [];
  const gap = remnantGap(nestOptions);
  const bin = job.getOutlineBin();
  const around = toPath(staircase(placedPartsExclusions, bin, gap));
  const parts = unite(placedPartsExclusions.map((outline) => clockwise(toPath(outline))));
  const pockets = subtract([around], offset(parts, gap * CLIPPER_SCALE)).map(simpler);
  const smallest = Math.max(minPartArea * CLIPPER_SCALE ** 2, Math.abs(signedArea(around)) * SMALLEST_SHARE);
  // Cut to the bin last: a simplified pocket may reach a little beyond it, towards a register mark.
  return intersect(pockets, [toPath(bin)])
    .map((path) => ({ path, area: signedArea(path) }))
    .filter(({ area }) => area > 0 && area >= smallest)
    .sort((a, b) => b.area - a.area)
    .map(({ path }) => toPolygon(path));
}

const simpler = (path: Path) => toPath(simplifyPolygon(toPolygon(path), TOLERANCE));

/** From the bin's top down to the parts' lower edges and the gap below them. */
function staircase(placed: readonly Polygon[], bin: Polygon, gap: number): Polygon {
  const { minX, minY, maxX } = getPolygonBounds(bin);
  const steps = skyline(placed.map(getPolygonBounds)).reverse();
  const corners: Point[] = [
    { x: minX, y: minY },
    { x: maxX, y: minY },
  ];
  let bottom = minY;
  for (const [index, { x2, maxY }] of steps.entries()) {
    const right = Math.min(x2 + gap, maxX);
    // The last step's depth goes on to the bin's right edge.
    if (index > 0) corners.push({ x: right, y: bottom });
    bottom = maxY + gap;
    if (index === 0) corners.push({ x: maxX, y: bottom });
    corners.push({ x: right, y: bottom });
  }
  return [...corners, { x: minX, y: bottom }];
}

function clockwise(path: Path): Path {
  return signedArea(path) < 0 ? reversed(path) : path;
}
