import type { PlacedSheetBox, SheetBox } from '../../shared/channels/index.ts';
import type { Box } from '../../shared/geometry/polygon.ts';
import { distanceBetween, isCovered, type Page, type RoundMark } from '../../shared/nest/registerMarks.ts';
import { exact, type MaxRects } from './MaxRects.ts';

export interface PackedBox {
  box: SheetBox;
  placed: PlacedSheetBox;
}

interface Surroundings {
  /** From these, boxes always keep the gap away; */
  taken: readonly Box[];
  /** from these as far as they leave room for it. */
  marks: readonly RoundMark[];
  /** Boxes may be turned by 90 degrees. */
  rotate: boolean;
}

/** Where areas are taken, straight rows without the boxes there often hold more than rows around them. */
export function fillSheet(
  boxes: readonly SheetBox[],
  emptySheet: () => MaxRects,
  { taken, marks, rotate }: Surroundings,
): PackedBox[] {
  const sheet = emptySheet();
  const rows = pack(boxes, sheet, rotate);
  if (taken.length === 0 && !marks.some((mark) => isCovered(mark, sheet.placed))) return rows;

  const areas = [...taken, ...marks.map(areaOfMark)];
  const { restX, restY, rowsAt } = movableRows(rows, sheet, areas);
  const inTheMiddle = rowsAt(restX / 2, restY / 2);
  const sheetWithout = (blocked: readonly Box[]) => {
    const rest = emptySheet();
    for (const area of blocked) rest.block(area);
    return rest;
  };
  if (marks.length === 0) return fullest([inTheMiddle, rowsAt(0, 0), pack(boxes, sheetWithout(areas), rotate)]);

  // Few pages stay near the sheet's corner: in its middle they would waste the rest of it.
  const beside = Math.min(...areas.map(({ maxX }) => maxX)) + sheet.padding;
  const below = Math.min(...areas.map(({ maxY }) => maxY)) + sheet.padding;
  const sheets = { empty: sheetWithout(areas), besideMarks: sheetWithout(areas), withMarks: sheetWithout(taken) };
  const around = packAroundMarks(boxes, sheets, marks, rotate);
  return fullest([rowsAt(beside, 0), rowsAt(0, below), rowsAt(beside, below), around, rowsAt(0, 0), inTheMiddle]);
}

/** Packed rows as they are in another place of the sheet, without the boxes that can't lie there. */
function movableRows(rows: readonly PackedBox[], { placed, sheetW, sheetH, padding }: MaxRects, areas: readonly Box[]) {
  const restX = sheetW - padding - placed.reduce((most, { x, w }) => Math.max(most, x + w), 0);
  const restY = sheetH - padding - placed.reduce((most, { y, h }) => Math.max(most, y + h), 0);
  const isFree = ({ placed: { x, y, w, h } }: PackedBox) =>
    exact(x + w + padding) <= exact(sheetW) &&
    exact(y + h + padding) <= exact(sheetH) &&
    !areas.some((area) => isTooClose({ x, y, w, h }, area, padding));
  const rowsAt = (aside: number, down: number) =>
    rows
      .map(({ box, placed }) => ({ box, placed: { ...placed, x: placed.x + aside, y: placed.y + down } }))
      .filter(isFree);
  return { restX, restY, rowsAt };
}

function fullest(ways: readonly PackedBox[][]): PackedBox[] {
  const areaOf = (page: readonly PackedBox[]) => page.reduce((area, { box }) => area + box.w * box.h, 0);
  return ways.reduce((best, other) => (areaOf(other) > areaOf(best) ? other : best));
}

function pack(boxes: readonly SheetBox[], sheet: MaxRects, rotate: boolean): PackedBox[] {
  return boxes
    .filter((box) => eitherWay(box, rotate, (way) => sheet.insert(way)))
    .map((box, index) => ({ box, placed: sheet.placed[index]! }));
}

/** Boxes that are too large for a place beside the marks are packed as if there were none. */
function packAroundMarks(
  boxes: readonly SheetBox[],
  { empty, besideMarks, withMarks }: Record<'empty' | 'besideMarks' | 'withMarks', MaxRects>,
  marks: readonly RoundMark[],
  rotate: boolean,
): PackedBox[] {
  const isLarge = (box: SheetBox) => !eitherWay(box, rotate, (way) => empty.hasRoomFor(way));
  if (!boxes.some(isLarge)) return pack(boxes, besideMarks, rotate);
  return boxes.flatMap((box) => {
    const [sheet, other] = isLarge(box) ? [withMarks, besideMarks] : [besideMarks, withMarks];
    const isIn = isLarge(box)
      ? insertLarge(box, sheet, marks, rotate)
      : eitherWay(box, rotate, (way) => sheet.insert(way));
    if (!isIn) return [];
    const placed = sheet.placed.at(-1)!;
    const { x, y, w, h } = placed;
    other.block({ minX: x, minY: y, maxX: x + w, maxY: y + h });
    return [{ box, placed }];
  });
}

/** It may still leave the marks alone, only not the whole gap. */
function insertLarge(box: SheetBox, sheet: MaxRects, marks: readonly RoundMark[], rotate: boolean): boolean {
  const { w, h } = box;
  const [aside, down] = [sheet.sheetW - sheet.padding - w, sheet.sheetH - sheet.padding - h];
  const places = [0, 0.5, 1].flatMap((right) => [0, 0.5, 1].map((low) => ({ x: right * aside, y: low * down, w, h })));
  const toMarks = (place: (typeof places)[0]) => Math.min(...marks.map((mark) => distanceBetween(place, mark)));
  const best = places.reduce((farthest, place) => (toMarks(place) > toMarks(farthest) ? place : farthest));
  if (marks.some((mark) => isCovered(mark, [best]))) return eitherWay(box, rotate, (way) => sheet.insert(way));
  return sheet.insertAt(box, best.x, best.y);
}

function areaOfMark({ centre: [x, y], radius }: RoundMark): Box {
  return { minX: x - radius, minY: y - radius, maxX: x + radius, maxY: y + radius };
}

function isTooClose({ x, y, w, h }: Page, { minX, minY, maxX, maxY }: Box, gap: number): boolean {
  const between = Math.max(minX - (x + w), x - maxX, minY - (y + h), y - maxY);
  return exact(between) < exact(gap);
}

/** Upright, or on its side where that is allowed. */
function eitherWay(box: SheetBox, rotate: boolean, fits: (way: SheetBox) => boolean): boolean {
  return fits(box) || (rotate && box.w !== box.h && fits({ ...box, w: box.h, h: box.w, rotated: true }));
}
