import type { Area, Extent } from '../../../app/shared/impose/imposeCommand.ts';

/** Rectangles in millimetres, measured from a top left corner. */

export const wholeOf = ({ w, h }: Extent): Area => ({ x: 0, y: 0, w, h });

export const turnedExtent = ({ w, h }: Extent): Extent => ({ w: h, h: w });

export const extentOf = ({ w, h }: Extent): Extent => ({ w, h });

/** Sizes of one series differ by less, since their millimetres are whole. */
const SAME_SHAPE = 0.007;

export function hasShapeOf(one: Extent, other: Extent): boolean {
  return Math.abs((one.w * other.h) / (one.h * other.w) - 1) <= SAME_SHAPE;
}

/** What a page grows by to fill the cell. One of the same shape leaves no white line: rather less than 1 mm is cut off. */
export function growthInto(cell: Extent, page: Extent): number {
  const growths = [cell.w / page.w, cell.h / page.h];
  return hasShapeOf(cell, page) ? Math.max(...growths) : Math.min(...growths);
}

export function centredIn(outer: Extent, { w, h }: Extent): Area {
  return { x: (outer.w - w) / 2, y: (outer.h - h) / 2, w, h };
}

/** How far the outer one reaches beyond the inner one; less than nothing where it ends before. */
export interface Edges {
  left: number;
  top: number;
  right: number;
  bottom: number;
}

export function edgesAround(inner: Area, outer: Area): Edges {
  return {
    left: inner.x - outer.x,
    top: inner.y - outer.y,
    right: outer.x + outer.w - inner.x - inner.w,
    bottom: outer.y + outer.h - inner.y - inner.h,
  };
}

export function grown({ x, y, w, h }: Area, { left, top, right, bottom }: Edges): Area {
  return { x: x - left, y: y - top, w: w + left + right, h: h + top + bottom };
}

export function overlapOf(one: Area, other: Area): Area {
  const [x, y] = [Math.max(one.x, other.x), Math.max(one.y, other.y)];
  const [right, bottom] = [Math.min(one.x + one.w, other.x + other.w), Math.min(one.y + one.h, other.y + other.h)];
  return { x, y, w: Math.max(0, right - x), h: Math.max(0, bottom - y) };
}

/** The area on a page of this height when the page has been turned by 90°, clockwise. */
export function turnedWithPage({ x, y, w, h }: Area, pageHeight: number): Area {
  return { x: pageHeight - y - h, y: x, w: h, h: w };
}

/** All lengths in it to micrometres: PDFs count in points, which leaves hardly any millimetre whole. */
export function rounded<Value>(value: Value): Value;
export function rounded(value: unknown): unknown {
  if (typeof value === 'number') return Math.round(value * 1e3) / 1e3 + 0;
  if (Array.isArray(value)) return value.map(rounded);
  if (typeof value !== 'object' || value === null) return value;
  return Object.fromEntries(Object.entries(value).map(([name, part]) => [name, rounded(part)]));
}
