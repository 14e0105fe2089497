import { DOMParser, type Document } from '@xmldom/xmldom';
import type { Polygon } from '../../shared/geometry/polygon.ts';

/** The area of a part's outline, in nesting units, millimetres and points. */
export interface PartArea {
  totalSvgUnits2: number;
  totalMm2: number;
  totalPt2: number;
}

/** The part's outline: the first polygon of its flattened cut line. */
export function extractPolygon(svg: string): Polygon {
  const polygon = parse(svg).getElementsByTagName('polygon')[0];
  if (!polygon) throw new Error('No polygon elements found in SVG');
  const points = polygon.getAttribute('points');
  if (!points) throw new Error('Polygon element has no points attribute');
  return parsePolygonPoints(points);
}

/** Null when the file says nothing about it. */
export function extractPathAreas(svg: string): PartArea | null {
  const areas = firstPathAreas(svg);
  if (!areas) return null;
  const number = (name: string) => Number.parseFloat(areas.getAttribute(name) ?? '') || 0;
  return {
    totalSvgUnits2: number('total_svg_units2'),
    totalMm2: number('total_abs_mm2'),
    totalPt2: number('total_abs_pt2'),
  };
}

function firstPathAreas(svg: string) {
  try {
    return parse(svg).getElementsByTagName('pathAreas')[0];
  } catch {
    return undefined;
  }
}

/** An odd last number belongs to no point. */
export function parsePolygonPoints(points: string): Polygon {
  const numbers = points
    .split(/[\s,]+/)
    .filter(Boolean)
    .map(Number);
  return Array.from({ length: numbers.length >> 1 }, (_, i) => ({ x: numbers[2 * i]!, y: numbers[2 * i + 1]! }));
}

function parse(svg: string): Document {
  const onError = (level: 'warning' | 'error' | 'fatalError', message: string) => {
    if (level === 'fatalError') throw new Error(`The SVG cannot be read: ${message}`);
  };
  return new DOMParser({ onError }).parseFromString(svg, 'image/svg+xml');
}
