import { FIT_TOL_MM } from '../../../app/shared/impose/bookSizes.ts';
import type { Area, Extent, ImposeEnginePreset } from '../../../app/shared/impose/imposeCommand.ts';
import { turnedExtent } from './areas.ts';

/** The cells of a sheet, which stand in its middle and are never shrunk. */
export interface CellBlock extends Area {
  /** Row by row. */
  cells: BlockCell[];
  /** What the sheet has for them. */
  available: Extent;
  fits: boolean;
  /** How much bleed there is room for: to the left and right, above and below. */
  bleed: Extent;
  /** The same between cells that are cut apart. */
  innerBleed: Extent;
  /** Where the sheet is cut, from its left and from its top. */
  cuts: { x: number[]; y: number[] };
}

export interface BlockCell extends Area {
  /** The cell with the bleed that it may use. */
  room: Area;
}

type Preset = Pick<ImposeEnginePreset, 'method' | 'rotate1' | 'sheet_margin' | 'cutstack' | 'saddle'>;

export const sheetOf = ({ sheet, sheet_rotated }: ImposeEnginePreset) => (sheet_rotated ? turnedExtent(sheet) : sheet);

export function layCells(preset: Preset, sheet: Extent, cell: Extent, bleed: number): CellBlock {
  const [w, h] = [sheet.w, sheet.h].map((side) => Math.max(0, side - 2 * preset.sheet_margin)) as [number, number];
  const available = { w, h };
  const [columns, rows] = gridOf(preset, sheet, available, cell, bleed);
  const across = layInRow(columns, cell.w, sheet.w, bleed);
  const down = layInRow(rows, cell.h, sheet.h, bleed);
  const cells = down.places.flatMap((row) =>
    across.places.map((column) => ({
      x: column.from,
      y: row.from,
      ...cell,
      room: {
        x: column.from - column.before,
        y: row.from - row.before,
        w: cell.w + column.before + column.after,
        h: cell.h + row.before + row.after,
      },
    })),
  );
  return {
    x: across.from,
    y: down.from,
    w: across.length,
    h: down.length,
    cells,
    available,
    fits: across.length <= available.w + FIT_TOL_MM && down.length <= available.h + FIT_TOL_MM,
    bleed: { w: across.bleed, h: down.bleed },
    innerBleed: { w: across.innerBleed, h: down.innerBleed },
    cuts: { x: across.cuts, y: down.cuts },
  };
}

/** What lies between two neighbours. */
interface Joint {
  width: number;
  /** The edges there are those that are bound, and need no bleed. */
  isBound?: true;
  isFold?: true;
}

const FOLD: Joint = { width: 0, isBound: true, isFold: true };
const SPINE_TO_SPINE: Joint = { width: 0, isBound: true };
/** What marks need outside of the bleed. */
export const SHORTEST_MARK_MM = 1;

function gridOf(
  { method, rotate1, cutstack, saddle }: Preset,
  sheet: Extent,
  available: Extent,
  cell: Extent,
  bleed: number,
): [columns: Joint[], rows: Joint[]] {
  // Edges that are cut apart bleed as far as there is room; the outer edges come first.
  const apart = (cells: number, paper: number, most: number): Joint => {
    const left = Math.min(paper - 2 * (bleed + SHORTEST_MARK_MM), most) - cells;
    return { width: Math.max(0, Math.min(2 * bleed, left)) };
  };
  if (method === 'perfect') return [[rotate1 ? SPINE_TO_SPINE : apart(2 * cell.w, sheet.w, available.w)], []];
  if (method === 'saddle') {
    if (!saddle.duplicate) return [[FOLD], []];
    return sheet.w >= sheet.h
      ? [[FOLD, apart(4 * cell.w, sheet.w, available.w), FOLD], []]
      : [[FOLD], [apart(2 * cell.h, sheet.h, available.h)]];
  }
  const width = 2 * bleed + cutstack.gap;
  const asManyAsFit = (side: number, room: number) => Math.floor((room + FIT_TOL_MM + width) / (side + width));
  const [columns, rows] = cutstack.auto
    ? [asManyAsFit(cell.w, available.w), asManyAsFit(cell.h, available.h)]
    : [cutstack.cols, cutstack.rows];
  const joints = (cells: number) => Array<Joint>(Math.max(1, cells) - 1).fill({ width });
  return [joints(columns), joints(rows)];
}

interface Row {
  from: number;
  length: number;
  /** Around all of it, */
  bleed: number;
  /** and between what is cut apart. */
  innerBleed: number;
  cuts: number[];
  /** Each with the bleed that has room before and behind it. */
  places: { from: number; before: number; after: number }[];
}

function layInRow(joints: readonly Joint[], side: number, sheet: number, bleed: number): Row {
  const length = joints.reduce((sum, { width }) => sum + width + side, side);
  const from = (sheet - length) / 2;
  const spaces = [from, ...joints.map(({ width }) => width / 2), from];
  const bleeds = spaces.map((space) => Math.max(0, Math.min(bleed, space)));

  const places: Row['places'] = [];
  const cuts = [from];
  let start = from;
  for (const at of [...joints.keys(), joints.length]) {
    places.push({ from: start, before: bleeds[at]!, after: bleeds[at + 1]! });
    const { width, isFold } = joints[at] ?? SPINE_TO_SPINE;
    if (!isFold) cuts.push(start + side, ...(width > 0 ? [start + side + width] : []));
    start += side + width;
  }
  const innerBleed = Math.min(bleed, ...joints.filter(({ isBound }) => !isBound).map(({ width }) => width / 2));
  return { from, length, bleed: bleeds[0]!, innerBleed, cuts, places };
}
