import * as mupdf from '../pdf/mupdf.ts';
import { writeNumbers } from '../pdf/values.ts';
import { type GlyphShape, type GlyphShapes, UNITS } from './GlyphShapes.ts';
import type { PlacedGlyph } from './TextLocator.ts';

export interface DrawnLetters {
  /** Operators that leave the ink of the text. */
  ink: string;
  /** A path that cuts off what follows the text. */
  edge: string;
}

interface PlacedShape {
  shape: GlyphShape;
  matrix: mupdf.Matrix;
}

const FILLED = 0;
const INVISIBLE = 3;
/** The operators that paint a path as the text modes do; from the fifth mode on, text cuts off as well. */
const PAINTS = ['f', 'S', 'B', ''];

/** The letters of one text as paths. They take colours and all else from the state in which the text was. */
export function drawLetters(letters: readonly PlacedGlyph[], mode: number, shapes: GlyphShapes): DrawnLetters {
  if (mode === INVISIBLE) return { ink: '', edge: '' };
  const placed = letters
    .filter(({ matrix: [a, b, c, d] }) => a * d !== b * c) // Others are squeezed to nothing.
    .map(({ font, glyph, matrix }) => ({ shape: shapes.shapeOf(font, glyph), matrix }))
    .filter(({ shape }) => !shape.isBlank);
  if (mode === FILLED) return { ink: inRuns(placed).map(fill).join(''), edge: '' };
  const path = placed.map(({ shape, matrix }) => shape.transform(matrix)).join('');
  const paint = PAINTS[mode & 3]!;
  return { ink: path && paint ? `${path}${paint}\n` : '', edge: mode > INVISIBLE ? path : '' };
}

/** Letters of the same size and direction. */
function inRuns(placed: readonly PlacedShape[]): PlacedShape[][] {
  const runs: PlacedShape[][] = [];
  for (const letter of placed) {
    const run = runs.at(-1);
    if (run && isAlike(run[0]!.matrix, letter.matrix)) run.push(letter);
    else runs.push([letter]);
  }
  return runs;
}

function isAlike(one: mupdf.Matrix, other: mupdf.Matrix): boolean {
  const size = Math.max(...one.slice(0, 4).map(Math.abs));
  return [0, 1, 2, 3].every((at) => Math.abs(one[at]! - other[at]!) < size * 1e-5);
}

/**
 * Each letter is written in its own units, the same way each time, so that repeated ones take little room. Letters that
 * may touch become one path: where they are transparent, their ink would show twice.
 */
function fill(run: readonly PlacedShape[]): string {
  const [a, b, c, d, e, f] = run[0]!.matrix;
  const toUnits = mupdf.Matrix.invert([a, b, c, d, e, f]);
  let text = `q ${writeNumbers(a / UNITS, b / UNITS, c / UNITS, d / UNITS, e, f)} cm\n`;
  let [x, y] = [0, 0];
  let painted: mupdf.Rect | undefined;
  for (const { shape, matrix } of run) {
    const place = mupdf.Matrix.concat([1, 0, 0, 1, matrix[4], matrix[5]], toUnits);
    const [left, bottom] = [Math.round(place[4] * UNITS), Math.round(place[5] * UNITS)];
    const box = shape.box.map((side, at) => side * UNITS + (at % 2 ? bottom : left)) as mupdf.Rect;
    if (painted && meet(painted, box)) {
      text += shape.draw(left - x, bottom - y);
      painted = around(painted, box);
      continue;
    }
    if (painted) text += 'f\n';
    if (left !== x || bottom !== y) text += `1 0 0 1 ${left - x} ${bottom - y} cm\n`;
    text += shape.draw();
    [x, y] = [left, bottom];
    painted = box;
  }
  return `${text}f\nQ\n`;
}

const meet = (one: mupdf.Rect, other: mupdf.Rect) =>
  one[0] <= other[2] && other[0] <= one[2] && one[1] <= other[3] && other[1] <= one[3];

const around = (one: mupdf.Rect, other: mupdf.Rect): mupdf.Rect => [
  Math.min(one[0], other[0]),
  Math.min(one[1], other[1]),
  Math.max(one[2], other[2]),
  Math.max(one[3], other[3]),
];
