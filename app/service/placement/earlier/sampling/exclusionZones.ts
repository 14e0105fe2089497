import { offset, unite } from '../../../../shared/geometry/clipper.ts';
import { CLIPPER_SCALE, type Path, reversed, signedArea, toPath } from '../../../../shared/geometry/path.ts';
import { type Box, getPolygonBounds, type Polygon } from '../../../../shared/geometry/polygon.ts';
import type { ServiceLogger } from '../../../base/ServiceLogger.ts';

/** Register marks, and the copies that earlier groups placed. */
export type ExclusionZones = readonly Polygon[];

export interface ExclusionRow extends Box {
  partCount: number;
}

/** Null when there is nothing to unite, or it fails. */
export function unionExclusionZones(
  zones: ExclusionZones,
  padding: number,
  logger: ServiceLogger,
  scale = CLIPPER_SCALE,
): Path[] | null {
  if (zones.length === 0) return null;
  try {
    const paths = zones.map((zone) => toPath(zone, scale));
    // One winding for all: opposite ones would cancel each other out where they overlap.
    const union = unite(paths.map((path) => (signedArea(path) < 0 ? reversed(path) : path)));
    return padding > 0 && union.length > 0 ? offset(union, padding * scale) : union;
  } catch (error) {
    logger.error(`Failed to union exclusion zones: ${(error as Error).message}`);
    return null;
  }
}

/** Zones belong to one row when they share more than half of the lower one's height. */
export function analyzeExclusionZoneRows(zones: ExclusionZones): ExclusionRow[] {
  let left: Box[] = zones.map(getPolygonBounds);
  const rows: ExclusionRow[] = [];
  while (left.length > 0) {
    const row: Box[] = [];
    const others: Box[] = [];
    for (const box of left) {
      if (row.length === 0 || row.some((member) => standLevel(member, box))) row.push(box);
      else others.push(box);
    }
    left = others;
    rows.push({
      minX: Math.min(...row.map(({ minX }) => minX)),
      maxX: Math.max(...row.map(({ maxX }) => maxX)),
      minY: Math.min(...row.map(({ minY }) => minY)),
      maxY: Math.max(...row.map(({ maxY }) => maxY)),
      partCount: row.length,
    });
  }
  return rows.sort((a, b) => a.minY - b.minY);
}

function standLevel(a: Box, b: Box): boolean {
  const shared = Math.min(a.maxY, b.maxY) - Math.max(a.minY, b.minY);
  return shared > 0.5 * Math.min(a.maxY - a.minY, b.maxY - b.minY);
}
