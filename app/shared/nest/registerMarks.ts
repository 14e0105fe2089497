import type { MarkPosition, RegisterMark, WhiteUnder } from '../engineCommands.ts';

/** Where marks are as long as nobody has chosen. */
export const CORNER_MARKS: Readonly<Partial<Record<MarkPosition, boolean>>> = {
  tl: true,
  tr: true,
  bl: true,
  br: true,
};

export interface RoundMark {
  centre: Point;
  radius: number;
}

/** In millimetres from the sheet's top-left corner. */
export function roundMarks(mark: RegisterMark, sheetWidth: number, sheetHeight: number): RoundMark[] {
  const { diameter = 5, margin = 2.5, orientationDiameter = diameter } = mark;
  if (!mark.enabled || diameter <= 0) return [];
  const inset = margin + diameter / 2;
  return placesOf(mark).map(({ right, down }) => ({
    centre: [along(right, inset, sheetWidth), along(down, inset, sheetHeight)],
    radius: (right === 1 && down === 1 ? orientationDiameter : diameter) / 2,
  }));
}

/** The round marks with the white ink beneath them: what a sheet's pages should leave free. */
export function marksWithWhite(
  mark: RegisterMark,
  whiteUnder: WhiteUnder,
  sheetWidth: number,
  sheetHeight: number,
): RoundMark[] {
  const white = whiteUnder.enabled ? (whiteUnder.size ?? 0) / 2 : 0;
  return roundMarks(mark, sheetWidth, sheetHeight).map(({ centre, radius }) => {
    return { centre, radius: Math.max(radius, white) };
  });
}

interface Page {
  x: number;
  y: number;
  w: number;
  h: number;
}

/** From the page's edge to the mark's; below 0 they overlap. */
function distanceBetween({ x, y, w, h }: Page, { centre: [markX, markY], radius }: RoundMark): number {
  const [aside, down] = [Math.max(x - markX, markX - x - w, 0), Math.max(y - markY, markY - y - h, 0)];
  return Math.hypot(aside, down) - radius;
}

/** Sizes that come from PDFs may be off by a rounding error. */
export const isCovered = (mark: RoundMark, pages: readonly Page[]) =>
  pages.some((page) => distanceBetween(page, mark) < -1e-6);

function placesOf({ positions }: RegisterMark) {
  return Object.entries(positions ?? CORNER_MARKS).flatMap(([position, isOn]) =>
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
export interface CornerLines {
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
