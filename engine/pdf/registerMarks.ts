import type { RegisterMark, WhiteUnder } from '../../app/shared/engineCommands.ts';
import { type CornerLines, cornerLines, type RoundMark, roundMarks } from '../../app/shared/nest/registerMarks.ts';
import { OVERPRINT, spotColor } from './color.ts';
import { type Drawing, NOTHING } from './drawing.ts';
import { writeNumbers } from './values.ts';

/** What a nested sheet calls the drawing of its marks. */
export const REGISTER_MARKS = 'RegisterMarks';

/** Drawn in millimetres with the origin at the sheet's top-left corner. */
export function drawRegisterMarks(
  mark: RegisterMark | null | undefined,
  whiteUnder: WhiteUnder | null | undefined,
  sheetWidth: number,
  sheetHeight: number,
): Drawing {
  if (!mark?.enabled) return NOTHING;
  if (mark.type === 'L') return drawCornerLines(cornerLines(mark, sheetWidth, sheetHeight));

  const marks = roundMarks(mark, sheetWidth, sheetHeight);
  if (!marks.length) return NOTHING;
  const discs = `0 0 0 1 k ${marks.map(disc).join('')}f\n`;
  if (!whiteUnder?.enabled) return { content: discs, resources: {} };

  // The black overprints, or it would take the white away from below itself.
  const { size = 7, spotName = 'Spot1', overprint = true } = whiteUnder;
  const white = `/White cs 1 scn ${marks.map(({ centre }) => disc({ centre, radius: size / 2 })).join('')}f\n`;
  return {
    content: `q ${overprint ? '/Overprint gs ' : ''}${white}/Overprint gs ${discs}Q\n`,
    resources: { ColorSpace: { White: spotColor(spotName, [0, 0, 0, 0]) }, ExtGState: { Overprint: OVERPRINT } },
  };
}

function drawCornerLines(marks: readonly CornerLines[]): Drawing {
  const lines = marks.map(({ corner, ends: [across, along], width }) => {
    return `${writeNumbers(width)} w ${writeNumbers(...across)} m ${writeNumbers(...corner)} l ${writeNumbers(...along)} l S\n`;
  });
  return { content: `0 0 0 1 K\n${lines.join('')}`, resources: {} };
}

/** How far a curve's handles reach to look like a quarter of a circle. */
const HANDLE = 0.5522847;

export function disc({ centre: [x, y], radius }: RoundMark): string {
  const handle = radius * HANDLE;
  const quarter = (fromX: number, fromY: number, toX: number, toY: number) =>
    `${writeNumbers(
      x + fromX * radius + toX * handle,
      y + fromY * radius + toY * handle,
      x + toX * radius + fromX * handle,
      y + toY * radius + fromY * handle,
      x + toX * radius,
      y + toY * radius,
    )} c\n`;
  return `${writeNumbers(x + radius, y)} m\n${quarter(1, 0, 0, 1)}${quarter(0, 1, -1, 0)}${quarter(-1, 0, 0, -1)}${quarter(0, -1, 1, 0)}h\n`;
}
