/** Outlines as plain lists of points. The sheet's x grows to the right, its y downward. */

export interface Point {
  x: number;
  y: number;
}

export type Polygon = Point[];

/** An outline that carries further ones: the exclusions of a bin, the holes of a ring. */
export interface PolygonWithChildren extends Polygon {
  children?: Polygon[];
}

/** The free area of a sheet; no part may overlap its `children`. */
export type BinPolygon = PolygonWithChildren;

/** How an outline with children travels between threads and in files, where a list keeps no property. */
export interface PolygonRecord {
  points: Polygon;
  children?: Polygon[];
}

export interface Box {
  minX: number;
  minY: number;
  maxX: number;
  maxY: number;
}

export interface Bounds extends Box {
  width: number;
  height: number;
}

export function withChildren(points: readonly Point[], children: Polygon[] | undefined): PolygonWithChildren {
  const polygon: PolygonWithChildren = [...points];
  if (children?.length) polygon.children = children;
  return polygon;
}

export function isPolygonRecord(value: unknown): value is PolygonRecord {
  return typeof value === 'object' && value !== null && Array.isArray((value as PolygonRecord).points);
}

/** Turns about the origin, from +x towards +y: clockwise as drawn on the sheet. */
export function rotatePolygon(polygon: readonly Point[], degrees: number): Polygon {
  const angle = (degrees * Math.PI) / 180;
  const cos = Math.cos(angle);
  const sin = Math.sin(angle);
  return polygon.map(({ x, y }) => ({ x: x * cos - y * sin, y: x * sin + y * cos }));
}

export function translatePolygon(polygon: readonly Point[], dx: number, dy: number): Polygon {
  return polygon.map(({ x, y }) => ({ x: x + dx, y: y + dy }));
}

/** Signed: negative when the points run clockwise as drawn on the sheet. */
export function polygonArea(polygon: readonly Point[]): number {
  let doubled = 0;
  let previous = polygon[polygon.length - 1];
  for (const point of polygon) {
    doubled += (previous!.x + point.x) * (previous!.y - point.y);
    previous = point;
  }
  return doubled / 2;
}

export function getPolygonBounds(points: readonly Point[] | null | undefined): Bounds {
  if (!points?.length) return { minX: 0, minY: 0, maxX: 0, maxY: 0, width: 0, height: 0 };
  let minX = Number.POSITIVE_INFINITY;
  let minY = Number.POSITIVE_INFINITY;
  let maxX = Number.NEGATIVE_INFINITY;
  let maxY = Number.NEGATIVE_INFINITY;
  for (const { x, y } of points) {
    if (x < minX) minX = x;
    if (x > maxX) maxX = x;
    if (y < minY) minY = y;
    if (y > maxY) maxY = y;
  }
  return { minX, minY, maxX, maxY, width: maxX - minX, height: maxY - minY };
}

/** Clockwise as drawn on the sheet, from the upper left corner on. */
export function cornersOf({ minX, minY, maxX, maxY }: Box): Polygon {
  return [
    { x: minX, y: minY },
    { x: maxX, y: minY },
    { x: maxX, y: maxY },
    { x: minX, y: maxY },
  ];
}

/** Boxes exactly `gap` apart do not overlap. */
export function boxesOverlap(a: Box, b: Box, gap = 0): boolean {
  return a.maxX + gap > b.minX && a.minX < b.maxX + gap && a.maxY + gap > b.minY && a.minY < b.maxY + gap;
}

export function pointToSegmentDistance(point: Point, start: Point, end: Point): number {
  const dx = end.x - start.x;
  const dy = end.y - start.y;
  const squaredLength = dx * dx + dy * dy;
  if (squaredLength === 0) return Math.hypot(point.x - start.x, point.y - start.y);
  const along = ((point.x - start.x) * dx + (point.y - start.y) * dy) / squaredLength;
  const clamped = Math.min(1, Math.max(0, along));
  return Math.hypot(point.x - (start.x + clamped * dx), point.y - (start.y + clamped * dy));
}

/** True only when both segments are crossed strictly inside: meeting at an end point or in a T does not count. */
export function segmentsCrossStrict(p1: Point, p2: Point, p3: Point, p4: Point): boolean {
  const d1x = p2.x - p1.x;
  const d1y = p2.y - p1.y;
  const d2x = p4.x - p3.x;
  const d2y = p4.y - p3.y;
  const cross = d1x * d2y - d1y * d2x;
  if (Math.abs(cross) < 1e-12) return false;
  const fromX = p3.x - p1.x;
  const fromY = p3.y - p1.y;
  const t = (fromX * d2y - fromY * d2x) / cross;
  const u = (fromX * d1y - fromY * d1x) / cross;
  return t > 1e-9 && t < 1 - 1e-9 && u > 1e-9 && u < 1 - 1e-9;
}
