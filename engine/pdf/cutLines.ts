import { type Curve, transformed } from './curves.ts';
import type * as mupdf from './mupdf.ts';
import type { PdfValue } from './values.ts';

/** A line along which a part is cut. Lengths are in points; on a page, y points down from its upper left corner. */
export interface CutLine {
  curve: Curve;
  pen: Pen;
  /** Of the ink it is drawn in and the layers it lies on, as `comparable` writes them. */
  names: readonly string[];
}

export interface Pen {
  /** 0 as well where an area was filled and no line drawn. */
  width: number;
  /** Lengths of strokes and gaps; none for an unbroken line. */
  dashes: readonly number[];
  dashStart: number;
}

/** Korean letters come composed or in parts, as the system that a file was drawn on spells them. */
export const comparable = (name: string) => name.normalize('NFC').trim().toLowerCase();

export function moved({ curve, pen, names }: CutLine, matrix: mupdf.Matrix): CutLine {
  const [a, b, c, d] = matrix;
  const scale = Math.sqrt(Math.abs(a * d - b * c));
  return {
    curve: transformed(curve, matrix),
    pen: {
      width: pen.width * scale,
      dashes: pen.dashes.map((length) => length * scale),
      dashStart: pen.dashStart * scale,
    },
    names,
  };
}

export const FORMER_NAMES = '/FormerNames';

/** Keeps the names that told a cut line from others, for who reads the file again. */
export function withFormerNames(names: readonly string[], content: string): string {
  const list = names.map((name) => `<${Buffer.from(name).toString('hex')}>`);
  return `${FORMER_NAMES} <</Names [${list.join(' ')}]>> BDC\n${content}EMC\n`;
}

/** Reads them from the operands of a `BDC`, which may mark anything. */
export function formerNames([tag, properties]: readonly PdfValue[]): string[] {
  if (tag !== FORMER_NAMES) return [];
  const names = properties && typeof properties === 'object' && 'Names' in properties ? properties.Names : undefined;
  return Array.isArray(names)
    ? names.flatMap((name) => (name instanceof Uint8Array ? Buffer.from(name).toString() : []))
    : [];
}
