import { FIT_TOL_MM } from '../../../app/shared/impose/bookSizes.ts';
import type { Extent, ImposeEnginePreset } from '../../../app/shared/impose/imposeCommand.ts';
import { perMM } from '../../../app/shared/units.ts';
import type { MarkLine, PlacedText } from '../sheetPlan.ts';
import { type CellBlock, SHORTEST_MARK_MM } from './cellBlock.ts';
import { DIGIT_HEIGHT } from './pageNumbers.ts';

const CROP_MARK_MM = 5;
const BLEED_MARK_MM = 3;
/** Marks and names stay away from the trim line, also where nothing bleeds. */
const DISTANCE_MM = 1;

/** Whether marks have room to the left and right, above and below. */
export function roomForMarks(block: CellBlock): { w: boolean; h: boolean } {
  const hasRoom = (space: number, bleed: number) =>
    space - Math.max(bleed, DISTANCE_MM) >= SHORTEST_MARK_MM - FIT_TOL_MM;
  return { w: hasRoom(block.x, block.bleed.w), h: hasRoom(block.y, block.bleed.h) };
}

/** Both sides of a sheet have the same marks: the cells stand in its middle. */
export function drawMarks(block: CellBlock, sheet: Extent, marks: ImposeEnginePreset['marks']): MarkLine[] {
  const { cuts, bleed } = block;
  const room = roomForMarks(block);
  const upright = room.h ? marksAt(cuts.x, bleed.w, marks, block.y, bleed.h, sheet.h) : [];
  const across = room.w ? marksAt(cuts.y, bleed.h, marks, block.x, bleed.w, sheet.w) : [];
  return [
    ...upright.map(({ at, from, to }): MarkLine => ({ from: [at, from], to: [at, to] })),
    ...across.map(({ at, from, to }): MarkLine => ({ from: [from, at], to: [to, at] })),
  ];
}

/** At each cut, and where the bleed beside the first and the last one ends: before the cells and behind them. */
function marksAt(
  cuts: readonly number[],
  bleedBeside: number,
  { crop, bleed }: ImposeEnginePreset['marks'],
  space: number,
  bleedBefore: number,
  sheet: number,
): { at: number; from: number; to: number }[] {
  const bleedEnds = bleedBeside > 0 ? [cuts[0]! - bleedBeside, cuts.at(-1)! + bleedBeside] : [];
  const wanted = [
    ...(crop ? cuts.map((at) => ({ at, length: CROP_MARK_MM })) : []),
    ...(bleed ? bleedEnds.map((at) => ({ at, length: BLEED_MARK_MM })) : []),
  ];
  const from = space - Math.max(bleedBefore, DISTANCE_MM);
  return wanted.flatMap(({ at, length }) => {
    const to = Math.max(0, from - length);
    return [
      { at, from, to },
      { at, from: sheet - from, to: sheet - to },
    ];
  });
}

const NAME_PT = 6;
const NAME_MM = (NAME_PT / perMM) * DIGIT_HEIGHT;

/** Below the cells, or beside them; where the bleed takes all the room, on its outer edge. None if there is too little. */
export function placeFileName(text: string, block: CellBlock, sheet: Extent): PlacedText[] {
  const fromTrim = (space: number, bleed: number) => {
    const room = space - NAME_MM - DISTANCE_MM / 2;
    return room < DISTANCE_MM ? null : Math.min(bleed + DISTANCE_MM, room);
  };
  const [below, beside] = [fromTrim(block.y, block.bleed.h), fromTrim(block.x, block.bleed.w)];
  const common = { text, align: 'left', size: NAME_PT } as const;
  if (below !== null) {
    const y = block.y + block.h + below + NAME_MM;
    return [{ ...common, x: block.x + 2 * DISTANCE_MM, y, rotate: 0 }];
  }
  if (beside === null) return [];
  const x = block.x - beside;
  return [{ ...common, x, y: sheet.h - block.y - 2 * DISTANCE_MM, rotate: 270 }];
}
