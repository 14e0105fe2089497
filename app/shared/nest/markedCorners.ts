import type { Box } from '../geometry/polygon.ts';

/** In millimetres. */
export interface MarkSettings {
  registerMarkType: 'circle' | 'L';
  /** Diameter of round marks, and their distance from the sheet's edges. */
  registerMark: number;
  registerMarkMargin: number;
  regMarkLLength: number;
  regMarkLLineWidth: number;
  /** From the sheet's edge to the middle of the line. */
  regMarkLMargin: number;
}

/** What register marks take of a sheet's corners: each mark, and all that lies between it and the sheet's edges. */
export function markedCorners(marks: MarkSettings, sheetWidth: number, sheetHeight: number): Box[] {
  const inCorners = (width: number, height: number) =>
    [0, sheetWidth - width].flatMap((minX) =>
      [0, sheetHeight - height].map((minY) => ({ minX, minY, maxX: minX + width, maxY: minY + height })),
    );
  if (marks.registerMarkType === 'circle') {
    const reach = marks.registerMarkMargin + marks.registerMark;
    return marks.registerMark > 0 ? inCorners(reach, reach) : [];
  }
  const innerSide = marks.regMarkLMargin + marks.regMarkLLineWidth / 2;
  const end = Math.max(innerSide, marks.regMarkLMargin + marks.regMarkLLength);
  return [...inCorners(end, innerSide), ...inCorners(innerSide, end)];
}
