import { type Cmyk, OVERPRINT, spotColor } from './color.ts';
import type { Curve } from './curves.ts';
import { type CutLine, moved, type Pen } from './cutLines.ts';
import type { Drawing } from './drawing.ts';
import { writeNumbers } from './values.ts';

/** For cut lines that had no width of their own, in points. */
const HAIRLINE = 0.25;

/** Lines measured from the upper left corner of a page, as its content. */
export function drawCutLines(lines: readonly CutLine[], pageHeight: number): string {
  let pen = '';
  return lines
    .map((line) => moved(line, [1, 0, 0, -1, 0, pageHeight]))
    .map((line) => {
      const former = pen;
      pen = writePen(line.pen);
      return `${pen === former ? '' : pen}${writeCurve(line.curve)}S\n`;
    })
    .join('');
}

/** In an ink of its own that leaves the print below as it is. */
export function inSpotColor(name: string, substitute: Cmyk, content: string, tint = 1): Drawing {
  const ink = `Ink${Buffer.from(name).toString('hex')}`;
  return {
    content: `q /CutOverprint gs /${ink} CS ${writeNumbers(tint)} SCN\n${content}Q\n`,
    resources: { ColorSpace: { [ink]: spotColor(name, substitute) }, ExtGState: { CutOverprint: OVERPRINT } },
  };
}

function writePen({ width, dashes, dashStart }: Pen): string {
  return `${writeNumbers(width || HAIRLINE)} w [${writeNumbers(...dashes)}] ${writeNumbers(dashStart)} d\n`;
}

export function writeCurve({ start, pieces, closed }: Curve): string {
  const drawn = pieces.map((piece) => `${writeNumbers(...piece)} ${piece.length === 2 ? 'l' : 'c'}\n`);
  return `${writeNumbers(...start)} m\n${drawn.join('')}${closed ? 'h ' : ''}`;
}
