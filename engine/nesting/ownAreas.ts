import { offset, subtract, unite } from '../../app/shared/geometry/clipper.ts';
import { type Path, signedArea, toPath } from '../../app/shared/geometry/path.ts';
import { getPolygonBounds, type Polygon } from '../../app/shared/geometry/polygon.ts';
import { perMM } from '../../app/shared/units.ts';

/** Whole numbers per point. */
const SCALE = 1000;

/** So much of what is printed around a part stays its own: a cut is never exact. */
const BLEED = 1 * perMM * SCALE;

export interface PageOnSheet {
  outline: Polygon;
  /** The four corners of the part's page. */
  page: Polygon;
}

/**
 * Where each copy may print. Pages are larger than the parts on them, so on a dense sheet they overlap: a white
 * background or a wide bleed would cover the neighbours. Nothing for a copy whose page meets no other part.
 */
export function ownAreas(copies: readonly PageOnSheet[]): (Path[] | undefined)[] {
  const parts = copies.map(({ outline, page }) => ({
    outline: toPath(outline, SCALE),
    surroundings: offset([toPath(outline, SCALE)], BLEED),
    reach: getPolygonBounds(outline),
    page: toPath(page, SCALE),
    box: getPolygonBounds(page),
  }));
  const margin = BLEED / SCALE;
  return parts.map((part) => {
    const { page, box } = part;
    const taken = parts.flatMap(({ surroundings, reach }) => {
      const isApart =
        reach.minX - margin >= box.maxX ||
        reach.maxX + margin <= box.minX ||
        reach.minY - margin >= box.maxY ||
        reach.maxY + margin <= box.minY;
      return isApart || reach === part.reach ? [] : surroundings;
    });
    if (!taken.length) return undefined;
    const free = subtract([page], taken);
    if (areaOf(free) === areaOf([page])) return undefined;
    return unite([...free, part.outline]).map((path) => path.map((value) => value / SCALE));
  });
}

const areaOf = (paths: readonly Path[]) => paths.reduce((area, path) => area + signedArea(path), 0);
