import { type Polygon, polygonArea } from '../../shared/geometry/polygon.ts';

/** What the part's file states in its first `total_svg_units2`; 0 when it states nothing. */
export function extractPathArea(svg: string): number {
  return Number.parseFloat(/total_svg_units2="([\d.]+)"/.exec(svg)?.[1] ?? '') || 0;
}

export function getPolygonArea(polygon: Polygon | null | undefined): number {
  return polygon && polygon.length >= 3 ? Math.abs(polygonArea(polygon)) : 0;
}
