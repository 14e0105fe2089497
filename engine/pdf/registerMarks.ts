import type { MarkPosition, RegisterMark, WhiteUnder } from '../../app/shared/engineCommands.ts';
import { OVERPRINT, spotColor } from './color.ts';
import { type Drawing, NOTHING } from './drawing.ts';
import { writeNumbers } from './values.ts';

/** What a nested sheet calls the drawing of its marks. */
export const REGISTER_MARKS = 'RegisterMarks';

const CORNERS = { tl: true, tr: true, bl: true, br: true };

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

export interface RoundMark {
  centre: Point;
  radius: number;
}

/** In millimetres from the sheet's top-left corner. */
export function roundMarks(mark: RegisterMark, sheetWidth: number, sheetHeight: number): RoundMark[] {
  const { diameter = 5, margin = 2.5, orientationDiameter = diameter } = mark;
  if (diameter <= 0) return [];
  const inset = margin + diameter / 2;
  return placesOf(mark).map(({ right, down }) => ({
    centre: [along(right, inset, sheetWidth), along(down, inset, sheetHeight)],
    radius: (right === 1 && down === 1 ? orientationDiameter : diameter) / 2,
  }));
}

function placesOf({ positions }: RegisterMark) {
  return Object.entries(positions ?? CORNERS).flatMap(([position, isOn]) =>
    isOn ? [place(position as MarkPosition)] : [],
  );
}

type Point = [x: number, y: number];

/** −1 at the left or upper edge, 1 at the right or lower one, 0 halfway. */
function place(position: MarkPosition): { right: number; down: number } {
  const side = (first: string, last: string) => Number(position.includes(last)) - Number(position.includes(first));
  return { right: side('l', 'r'), down: side('t', 'b') };
}

function along(side: number, inset: number, length: number): number {
  if (side === 0) return length / 2;
  return side < 0 ? inset : length - inset;
}

/** An L, its arms along the sheet's edges and pointing inwards. */
interface CornerLines {
  corner: Point;
  ends: [Point, Point];
  width: number;
}

/** In millimetres from the sheet's top-left corner. */
export function cornerLines(mark: RegisterMark, sheetWidth: number, sheetHeight: number): CornerLines[] {
  const { lLength = 20, lLineWidth = 1, lMargin = 15 } = mark;
  return placesOf(mark)
    .filter(({ right, down }) => right && down)
    .map(({ right, down }) => {
      const x = along(right, lMargin, sheetWidth);
      const y = along(down, lMargin, sheetHeight);
      const ends: [Point, Point] = [
        [x - right * lLength, y],
        [x, y - down * lLength],
      ];
      return { corner: [x, y], ends, width: lLineWidth };
    });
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
