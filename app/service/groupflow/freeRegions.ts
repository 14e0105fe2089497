import { offset, subtract } from '../../shared/geometry/clipper.ts';
import { signedArea, toPath, toPolygon } from '../../shared/geometry/path.ts';
import { type BinPolygon, type Bounds, getPolygonBounds, type Polygon } from '../../shared/geometry/polygon.ts';

const SCALE = 100_000;

/** A stretch of a bin where nothing stands, by the box around it. Its area counts what stands enclosed in it. */
export interface FreeRegion extends Bounds {
  area: number;
}

/**
 * What the parts on a bin leave free at a distance of `gap`, the largest first. An `opening` closes all passages of less
 * than twice its width, and so parts the regions that they join.
 */
export function freeRegions(bin: BinPolygon, placed: readonly Polygon[], gap: number, opening = 0): FreeRegion[] {
  const taken = placed.flatMap((outline) => offset([toPath(outline, SCALE)], gap * SCALE));
  let free = subtract([toPath(bin, SCALE)], taken);
  if (opening > 0) free = offset(offset(free, -opening * SCALE), opening * SCALE);
  return free
    .map((path) => ({ ...getPolygonBounds(toPolygon(path, SCALE)), area: signedArea(path) / SCALE ** 2 }))
    .filter(({ area }) => area > 0)
    .sort((a, b) => b.area - a.area);
}
