/*
 * Judges whether two engines gave the same answer by comparing emptiness, then net area, then
 * bounding box, and words the first difference found. Point lists are not compared, so another
 * starting corner or extra points on an edge do not count.
 */
import type { NoFit } from '../../shared/geometry/nofit.ts';
import { getPolygonBounds, polygonArea } from '../../shared/geometry/polygon.ts';

const MAX_AREA_DIFFERENCE = 0.005;
const MAX_BOX_DIFFERENCE = 0.05;

/** Why two engines' answers to one pair differ; nothing when they agree. */
export function difference(boost: NoFit | null | undefined, c2: NoFit | null | undefined): string | null {
  if (!boost?.length && !c2?.length) return null;
  if (!boost?.length) return 'boost empty, c2 non-empty';
  if (!c2?.length) return 'c2 empty, boost non-empty';

  const areas = [areaOf(boost), areaOf(c2)] as const;
  // Relative to the boost area; the tiny lower limit avoids a division by zero. Areas of 1000 and
  // 1006 differ by 0.6%, above the limit of 0.5%.
  const byArea = Math.abs(areas[0] - areas[1]) / Math.max(areas[0], 1e-9);
  if (byArea > MAX_AREA_DIFFERENCE) {
    const percent = (byArea * 100).toFixed(2);
    return `area diff ${percent}% (boost=${areas[0].toFixed(1)}, c2=${areas[1].toFixed(1)})`;
  }
  const boxes = [boxOf(boost), boxOf(c2)] as const;
  const sides = ['minX', 'minY', 'maxX', 'maxY'] as const;
  // Catches answers of equal area that lie in different places.
  const byBox = Math.max(...sides.map((side) => Math.abs(boxes[0][side] - boxes[1][side])));
  return byBox > MAX_BOX_DIFFERENCE ? `bbox diff ${byBox.toFixed(3)}` : null;
}

export function holeCount(answer: NoFit | null | undefined): number {
  return (answer ?? []).reduce((count, ring) => count + (ring.children?.length ?? 0), 0);
}

function areaOf(answer: NoFit): number {
  const areaOfAll = (rings: NoFit) =>
    rings.filter(({ length }) => length >= 3).reduce((sum, ring) => sum + Math.abs(polygonArea(ring)), 0);
  // Holes count against the area, and rings of fewer than three points are ignored.
  return areaOfAll(answer) - areaOfAll(answer.flatMap((ring) => ring.children ?? []));
}

function boxOf(answer: NoFit) {
  return getPolygonBounds(answer.filter(({ length }) => length >= 3).flat());
}
