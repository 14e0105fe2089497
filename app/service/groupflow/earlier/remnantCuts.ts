import { messageOf } from '../../../shared/errors.ts';
import { intersect, offset, subtract, unite } from '../../../shared/geometry/clipper.ts';
import { CLIPPER_SCALE, type Path, reversed, signedArea, toPath, toPolygon } from '../../../shared/geometry/path.ts';
import { type BinPolygon, cornersOf, getPolygonBounds, type Polygon } from '../../../shared/geometry/polygon.ts';
import { config } from '../../../shared/mediator/Config.ts';
import { perMM } from '../../../shared/units.ts';
import { outlinesOf } from '../../nesting/placedParts.ts';
import type { GroupPlacement, PlacementJob } from '../../nesting/records.ts';
import { simplifyPolygon } from '../../remnant/simplifyPolygon.ts';
import { douglasPeucker } from './outlines.ts';

/** Four other ways to cut what a group leaves of its bin. Each keeps a gap from the parts; none keeps exclusions. */

type Placement = Pick<GroupPlacement, 'polygons'>;
type Logger = PlacementJob['logger'];

/** All that lies below the parts; the bin itself when there is nothing. */
export function extractRemnantSimple(bin: BinPolygon, { polygons }: Placement, logger: Logger): Polygon {
  const { minX, maxX, maxY } = getPolygonBounds(bin);
  const top = getPolygonBounds(outlinesOf(polygons).flat()).maxY + gapOf(config.nestOptions.groupGap ?? 1.5);
  if (top >= maxY) {
    logger.warn('No space left for remnant!');
    return bin;
  }
  return cornersOf({ minX, minY: top, maxX, maxY });
}

export interface ShapedRemnant extends Polygon {
  /** The smaller free regions, the largest first. */
  extraRegions?: Polygon[];
}

/** The largest free region along the parts' outlines. For the last group it comes a little closer to the parts above. */
export function extractRemnantFollowingShape(
  bin: BinPolygon,
  { polygons }: Placement,
  isLastGroup: boolean,
): ShapedRemnant | null {
  const { gap, groupGap } = config.nestOptions;
  const whole = clockwise(bin);
  const pieces = restOf(whole, polygons, gapOf(gap ?? groupGap ?? 1.5))
    .filter((piece) => areaOf(piece) >= areaOf(whole) / 100)
    .sort((a, b) => areaOf(b) - areaOf(a))
    .map((piece) => simplifyPolygon(toPolygon(piece), 0.15));
  const [largest, ...others] = pieces;
  if (!largest) return null;
  const remnant: ShapedRemnant = isLastGroup ? raised(largest, bin) : largest;
  if (others.length > 0) remnant.extraRegions = others;
  return remnant;
}

function raised(remnant: Polygon, bin: Polygon): Polygon {
  const { minX, maxX, minY, maxY } = getPolygonBounds(bin);
  const near = (value: number, ...edges: number[]) => edges.some((edge) => Math.abs(value - edge) <= 0.5);
  return remnant.map(({ x, y }) => ({ x, y: near(x, minX, maxX) || near(y, minY, maxY) ? y : y - 1 }));
}

/** A stretch of the free area, as deep as the next group needs; the bin itself when nothing is free. */
export function extractRemnantWithAreaLimit(
  bin: BinPolygon,
  { polygons }: Placement,
  nextGroupArea: number,
  logger: Logger,
): Polygon {
  const gap = gapOf(config.nestOptions.groupGap ?? 1);
  const pieces = restOf(clockwise(bin), polygons, gap);
  const bottom = getPolygonBounds(outlinesOf(polygons).flat()).maxY;
  const topOf = (piece: Path) => getPolygonBounds(toPolygon(piece)).minY;
  const piece = largestOf(pieces.filter((each) => topOf(each) >= bottom - 2 * gap)) ?? largestOf(pieces);
  if (!piece) {
    logger.warn('No remnant available!');
    return bin;
  }
  const required = nextGroupArea * 1.1;
  if (areaOf(piece) <= required * CLIPPER_SCALE ** 2) return toPolygon(piece);
  const { minX, maxX, width } = getPolygonBounds(bin);
  const minY = topOf(piece);
  const limit = cornersOf({ minX, minY, maxX, maxY: minY + required / width });
  const limited = largestOf(intersect([piece], [toPath(limit)]));
  if (!limited) logger.warn('Clipping failed, using full remnant');
  return toPolygon(limited ?? piece);
}

/** All but the bin's upper left corner down to the furthest part; null when nothing is left. */
export function extractRemnant(bin: BinPolygon, { polygons }: Placement, logger: Logger): Polygon | null {
  try {
    const gap = gapOf(config.nestOptions.groupGap ?? 1);
    const { minX, minY } = getPolygonBounds(bin);
    const placed = getPolygonBounds(outlinesOf(polygons).flat());
    const whole = clockwise(bin);
    const corner = cornersOf({ minX, minY, maxX: placed.maxX + gap, maxY: placed.maxY + gap });
    const piece = largestOf(subtract([whole], [toPath(corner)]));
    if (!piece) {
      logger.warn('No remnant area left!');
      return null;
    }
    logger.log(`${((1 - areaOf(piece) / areaOf(whole)) * 100).toFixed(2)}% of the bin is used`);
    return douglasPeucker(toPolygon(piece), 0.5);
  } catch (error) {
    logger.error(`Error extracting remnant: ${messageOf(error)}`);
    return null;
  }
}

function restOf(bin: Path, placed: GroupPlacement['polygons'], gap: number): Path[] {
  const parts = unite(outlinesOf(placed).map(clockwise));
  return subtract([bin], offset(parts, gap * CLIPPER_SCALE)).filter((piece) => signedArea(piece) > 0);
}

function gapOf(millimetres: number): number {
  return millimetres * perMM * config.nestOptions.nestRatio;
}

function clockwise(polygon: Polygon): Path {
  const path = toPath(polygon);
  return signedArea(path) < 0 ? reversed(path) : path;
}

const areaOf = (path: Path) => Math.abs(signedArea(path));

/** The first of equal ones. */
function largestOf(paths: readonly Path[]): Path | undefined {
  const areas = paths.map(areaOf);
  return paths[areas.indexOf(Math.max(...areas))];
}
