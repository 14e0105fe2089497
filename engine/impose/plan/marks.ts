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
  const positions = (lines: number[], from: number, length: number, around: number): [at: number, mark: number][] => [
    ...(marks.crop ? lines.map((line): [number, number] => [line, CROP_MARK_MM]) : []),
    ...(marks.bleed && around > 0
      ? [from - around, from + length + around].map((line): [number, number] => [line, BLEED_MARK_MM])
      : []),
  ];
  const upright = room.h ? positions(cuts.x, block.x, block.w, bleed.w) : [];
  const across = room.w ? positions(cuts.y, block.y, block.h, bleed.h) : [];
  return [
    ...upright.flatMap(([x, length]) =>
      marksBeside(block.y, bleed.h, sheet.h, length).map(([from, to]) => ({
        from: [x, from] as const,
        to: [x, to] as const,
      })),
    ),
    ...across.flatMap(([y, length]) =>
      marksBeside(block.x, bleed.w, sheet.w, length).map(([from, to]) => ({
        from: [from, y] as const,
        to: [to, y] as const,
      })),
    ),
  ];
}

type Span = [from: number, to: number];

/** From where to where a mark goes, before the cells and behind them. */
function marksBeside(space: number, bleed: number, sheet: number, length: number): Span[] {
  const from = space - Math.max(bleed, DISTANCE_MM);
  const to = Math.max(0, from - length);
  return [
    [from, to],
    [sheet - from, sheet - to],
  ];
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
