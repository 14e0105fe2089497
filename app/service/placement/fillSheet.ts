import type { PlacedSheetBox, SheetBox } from '../../shared/channels/index.ts';
import type { Box } from '../../shared/geometry/polygon.ts';
import { isCovered, type RoundMark } from '../../shared/nest/registerMarks.ts';
import { exact, type MaxRects, type PackingOrder } from './MaxRects.ts';

export interface PackedBox {
  box: SheetBox;
  placed: PlacedSheetBox;
}

type EmptySheet = (order?: PackingOrder) => MaxRects;

interface Surroundings {
  /** From these, boxes always keep the gap away; */
  taken: readonly Box[];
  /** from these, where nothing is taken, as far as it costs no box. */
  marks: readonly RoundMark[];
  /** Boxes may be turned by 90 degrees. */
  rotate: boolean;
}

export function fillSheet(
  boxes: readonly SheetBox[],
  emptySheet: EmptySheet,
  { taken, marks, rotate }: Surroundings,
): PackedBox[] {
  const sheet = emptySheet();
  const rows = pack(boxes, sheet, rotate);
  if (taken.length > 0) {
    // Straight rows without the boxes there often hold more than rows around the areas.
    const ways = inPlaces(rows, sheet).map((way) => withoutAreas(way, taken, sheet));
    return fullest([...ways, ...packAround(taken, sheet.padding, boxes, emptySheet, rotate)]);
  }
  return coversSome(marks, rows) ? fillBesideMarks(boxes, rows[0]!.box, emptySheet, marks, rotate) : rows;
}

/** Boxes that are too large for any place beside the marks get sheets of their own when it is their turn. */
function fillBesideMarks(
  boxes: readonly SheetBox[],
  first: SheetBox,
  emptySheet: EmptySheet,
  marks: readonly RoundMark[],
  rotate: boolean,
): PackedBox[] {
  const areas = marks.map(areaOfMark);
  const room = sheetWithout(areas, 0, emptySheet());
  const isTooLarge = (box: SheetBox) => !eitherWay(box, rotate, (way) => room.hasRoomFor(way));
  const forLarge = isTooLarge(first);
  const ofThisSheet = boxes.filter((box) => isTooLarge(box) === forLarge);
  const sheet = emptySheet();
  const rows = pack(ofThisSheet, sheet, rotate);
  // Beside round marks, there may still be a place for their corners.
  if (forLarge) return inPlaces(rows, sheet).find((way) => !coversSome(marks, way)) ?? rows;

  const beside = Math.min(...areas.map(({ maxX }) => maxX)) + sheet.padding;
  const below = Math.min(...areas.map(({ maxY }) => maxY)) + sheet.padding;
  // As many boxes as possible; then straight rows, which are cut more easily; then the gap to the marks.
  return fullest([
    withoutAreas(move(rows, beside, 0), areas, sheet),
    withoutAreas(move(rows, 0, below), areas, sheet),
    ...inPlaces(rows, sheet).map((way) => way.filter((packed) => !coversSome(marks, [packed]))),
    ...packAround(areas, sheet.padding, ofThisSheet, emptySheet, rotate),
    ...packAround(areas, 0, ofThisSheet, emptySheet, rotate),
  ]);
}

function packAround(
  areas: readonly Box[],
  gap: number,
  boxes: readonly SheetBox[],
  emptySheet: EmptySheet,
  rotate: boolean,
): PackedBox[][] {
  const orders: PackingOrder[] = ['rows', 'columns', 'tight'];
  return orders.map((order) => pack(boxes, sheetWithout(areas, gap, emptySheet(order)), rotate));
}

function pack(boxes: readonly SheetBox[], sheet: MaxRects, rotate: boolean): PackedBox[] {
  return boxes
    .filter((box) => eitherWay(box, rotate, (way) => sheet.insert(way)))
    .map((box, index) => ({ box, placed: sheet.placed[index]! }));
}

/** Upright, or on its side where that is allowed. */
function eitherWay(box: SheetBox, rotate: boolean, fits: (way: SheetBox) => boolean): boolean {
  return fits(box) || (rotate && box.w !== box.h && fits({ ...box, w: box.h, h: box.w, rotated: true }));
}

function sheetWithout(areas: readonly Box[], gap: number, sheet: MaxRects): MaxRects {
  for (const area of areas) sheet.block(area, gap);
  return sheet;
}

/** Halfway between the sheet's edges, and at each of them. */
function inPlaces(packed: readonly PackedBox[], { sheetW, sheetH, padding }: MaxRects): PackedBox[][] {
  const right = packed.reduce((most, { placed: { x, w } }) => Math.max(most, x + w), 0);
  const bottom = packed.reduce((most, { placed: { y, h } }) => Math.max(most, y + h), 0);
  const [aside, down] = [sheetW - padding - right, sheetH - padding - bottom];
  const shares = [0.5, 0, 1];
  return shares.flatMap((x) => shares.map((y) => move(packed, x * aside, y * down)));
}

function move(packed: readonly PackedBox[], aside: number, down: number): PackedBox[] {
  return packed.map(({ box, placed }) => ({ box, placed: { ...placed, x: placed.x + aside, y: placed.y + down } }));
}

/** Only the boxes that lie on the sheet and keep the gap from the areas. */
function withoutAreas(
  packed: readonly PackedBox[],
  areas: readonly Box[],
  { sheetW, sheetH, padding }: MaxRects,
): PackedBox[] {
  return packed.filter(({ placed: { x, y, w, h } }) => {
    const isOnSheet = exact(x + w + padding) <= exact(sheetW) && exact(y + h + padding) <= exact(sheetH);
    const distanceTo = ({ minX, minY, maxX, maxY }: Box) =>
      Math.max(minX - (x + w), x - maxX, minY - (y + h), y - maxY);
    return isOnSheet && areas.every((area) => exact(distanceTo(area)) >= exact(padding));
  });
}

function fullest(ways: readonly PackedBox[][]): PackedBox[] {
  const areaOf = (page: readonly PackedBox[]) => page.reduce((area, { box }) => area + box.w * box.h, 0);
  return ways.reduce((best, other) => (areaOf(other) > areaOf(best) ? other : best));
}

function coversSome(marks: readonly RoundMark[], packed: readonly PackedBox[]): boolean {
  const page = packed.map(({ placed }) => placed);
  return marks.some((mark) => isCovered(mark, page));
}

function areaOfMark({ centre: [x, y], radius }: RoundMark): Box {
  return { minX: x - radius, minY: y - radius, maxX: x + radius, maxY: y + radius };
}
