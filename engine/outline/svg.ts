import { signedArea } from '../../app/shared/geometry/path.ts';
import { getPolygonBounds } from '../../app/shared/geometry/polygon.ts';
import { perMM } from '../../app/shared/units.ts';
import { type Curve, type Piece, toRing } from '../pdf/curves.ts';
import { escaped, unescaped } from '../xmlText.ts';

/** The cut line of a part as it stands between the two steps that prepare the part. */
export interface CutLineDrawing {
  /** Of the page as readers show it, in points; so are the curves, measured from its upper left corner. */
  width: number;
  height: number;
  /** Nesting units per point. */
  ratio: number;
  curves: Curve[];
  /** The layers or spot colours that it was looked for in, joined with commas; none for the edge of what is printed. */
  names: string;
  /** The names that the shop had given then: under others, a part without a cut line may have one. */
  sought?: string;
}

export function writeCutLine(drawing: CutLineDrawing, size = ''): string {
  const { width, height, ratio, curves, names, sought = '' } = drawing;
  const [boxWidth, boxHeight] = size.split('x').map(Number);
  const zoom = boxWidth && boxHeight ? Math.min(boxWidth / width, boxHeight / height) : 1;
  return `<svg xmlns="http://www.w3.org/2000/svg" width="${number(width * zoom)}" height="${number(height * zoom)}" viewBox="0 0 ${number(width)} ${number(height)}" data-ratio="${number(ratio)}" data-names="${escaped(names)}" data-sought="${escaped(sought)}">
  <path fill="none" stroke="#000" stroke-width="0.25" d="${pathData(curves)}"/>
</svg>
`;
}

export function readCutLine(svg: string): CutLineDrawing {
  const [, width, height] = /viewBox="0 0 (\S+) (\S+)"/.exec(svg) ?? [];
  const [, ratio] = /data-ratio="(\S+)"/.exec(svg) ?? [];
  const [, names = ''] = /data-names="([^"]*)"/.exec(svg) ?? [];
  const [, data] = /\sd="([^"]+)"/.exec(svg) ?? [];
  if (!width || !height || !ratio || !data) throw new Error('The file holds no cut line');
  return {
    width: Number(width),
    height: Number(height),
    ratio: Number(ratio),
    curves: readCurves(data),
    names: unescaped(names),
  };
}

export function pathData(curves: readonly Curve[]): string {
  return curves
    .map(({ start, pieces, closed }) => `M${numbers(start)}${pieces.map(writePiece).join('')}${closed ? 'Z' : ''}`)
    .join(' ');
}

const writePiece = (piece: Piece) => `${piece.length === 2 ? 'L' : 'C'}${numbers(piece)}`;

function readCurves(data: string): Curve[] {
  const curves: Curve[] = [];
  for (const [, command, list = ''] of data.matchAll(/([MLCZ])([^MLCZ]*)/g)) {
    const piece = list
      .trim()
      .split(/[\s,]+/)
      .map(Number);
    if (command === 'M') curves.push({ start: piece as [number, number], pieces: [], closed: true });
    else if (command !== 'Z') curves.at(-1)?.pieces.push(piece as Piece);
  }
  return curves;
}

/** What nesting reads: it looks for some attributes by their text, so their order is fixed. */
export function writeOutline(outline: Float64Array, { width, height, ratio, curves, names }: CutLineDrawing): string {
  const cut = getPolygonBounds(curves.flatMap((curve) => toPoints(toRing(curve, 20))));
  const bounds = getPolygonBounds(toPoints(outline));
  const area = Math.abs(signedArea(outline));
  const squarePoints = area / ratio ** 2;
  const points = toPoints(outline).map(({ x, y }) => `${number(x)},${number(y)}`);
  return `<svg xmlns="http://www.w3.org/2000/svg" viewBox="${numbers([bounds.minX, bounds.minY, bounds.width, bounds.height])}">
  <polygon points="${points.join(' ')}" fill="none" stroke="#000" stroke-width="0.1"/>
  <metadata>
    <pdf width="${number(width)}" height="${number(height)}"/>
    <transform scale="${number(ratio)}" translate="0,0"/>
    <cutline names="${escaped(names)}"/>
    <cutlineBBox width="${number(cut.width)}" height="${number(cut.height)}"/>
    <pathAreas total_svg_units2="${number(area)}" total_abs_mm2="${number(squarePoints / perMM ** 2)}" total_abs_pt2="${number(squarePoints)}"/>
    <contentBBox x="${number(cut.minX)}" y="${number(cut.minY)}" width="${number(cut.width)}" height="${number(cut.height)}"/>
  </metadata>
</svg>
`;
}

/** An outline as nesting placed it, back on the page of its part. */
export interface PartOutline {
  /** x₀, y₀, x₁, y₁, … in points from the page's upper left corner. */
  ring: Float64Array;
  /** Of the layers or spot colours that may hold the cut line. */
  cutLineNames: string[];
}

export function readOutline(svg: string): PartOutline {
  const [, points = ''] = /\spoints="([^"]+)"/.exec(svg) ?? [];
  const [, scale = 0.1, x = 0, y = 0] = /<transform scale="(\S+)" translate="([^,"]+),\s*([^"]+)"/.exec(svg) ?? [];
  const [, names = ''] = /<cutline names="([^"]*)"/.exec(svg) ?? [];
  const ring = readPoints(points).map((value, at) => value / Number(scale) - Number(at % 2 ? y : x));
  if (ring.length < 6) throw new Error('The file holds no outline');
  return { ring, cutLineNames: unescaped(names).split(',').filter(Boolean) };
}

export const readPoints = (points: string) => Float64Array.from(points.trim().split(/[\s,]+/), Number);

const toPoints = (ring: Float64Array) =>
  Array.from({ length: ring.length / 2 }, (_, at) => ({ x: ring[2 * at]!, y: ring[2 * at + 1]! }));

/** Plain decimals: readers of these files know no exponents. */
const number = (value: number) => String(Number(value.toFixed(4)));
const numbers = (values: readonly number[]) => values.map(number).join(' ');
