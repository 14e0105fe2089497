import { FIT_TOL_MM } from '../../../app/shared/impose/bookSizes.ts';
import type { Area, Extent, ImposeEnginePreset } from '../../../app/shared/impose/imposeCommand.ts';
import { turnedExtent } from './areas.ts';

/** The cells of a sheet, which stand in its middle and are never shrunk. */
export interface CellBlock extends Area {
  /** Row by row. */
  cells: BlockCell[];
  /** What the cells need at least, and what the sheet has for them. */
  need: Extent;
  available: Extent;
  fits: boolean;
  /** How much bleed there is room for: to the left and right, above and below. */
  bleed: Extent;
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
  const available = { w: sheet.w - 2 * preset.sheet_margin, h: sheet.h - 2 * preset.sheet_margin };
  const [columns, rows] = gridOf(preset, sheet, available, cell, bleed);
  const across = layInRow(columns, cell.w, sheet.w, available.w, bleed);
  const down = layInRow(rows, cell.h, sheet.h, available.h, bleed);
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
    need: { w: across.need, h: down.need },
    available,
    fits: across.need <= available.w + FIT_TOL_MM && down.need <= available.h + FIT_TOL_MM,
    bleed: { w: across.bleed, h: down.bleed },
    cuts: { x: across.cuts, y: down.cuts },
  };
}

/**
 * What lies between two neighbours. Nothing where the sheet is folded, or cut where two spines meet; else bleed, as far
 * as the sheet has room, or a certain distance.
 */
type Joint = 'fold' | 'spines' | 'bleed' | number;

function gridOf(
  { method, rotate1, cutstack, saddle }: Preset,
  sheet: Extent,
  available: Extent,
  cell: Extent,
  bleed: number,
): [columns: Joint[], rows: Joint[]] {
  if (method === 'perfect') return [[rotate1 ? 'spines' : 'bleed'], []];
  if (method === 'saddle') {
    if (!saddle.duplicate) return [['fold'], []];
    return sheet.w >= sheet.h ? [['fold', 'bleed', 'fold'], []] : [['fold'], ['bleed']];
  }
  const gap = 2 * bleed + cutstack.gap;
  const asManyAsFit = (side: number, room: number) => Math.floor((room + FIT_TOL_MM + gap) / (side + gap));
  const [columns, rows] = cutstack.auto
    ? [asManyAsFit(cell.w, available.w), asManyAsFit(cell.h, available.h)]
    : [cutstack.cols, cutstack.rows];
  const joints = (cells: number) => Array<number>(Math.max(1, cells) - 1).fill(gap);
  return [joints(columns), joints(rows)];
}

interface Row {
  from: number;
  length: number;
  need: number;
  bleed: number;
  cuts: number[];
  places: { from: number; before: number; after: number }[];
}

function layInRow(joints: readonly Joint[], side: number, sheet: number, available: number, bleed: number): Row {
  const need = joints.reduce<number>((sum, joint) => sum + side + (typeof joint === 'number' ? joint : 0), side);
  // The edges inside get as much bleed as the outer ones.
  const bleeding = joints.filter((joint) => joint === 'bleed').length;
  const shared = Math.min(2 * bleed, (sheet - need) / (bleeding + 1), (available - need) / Math.max(1, bleeding));
  const widths = joints.map((joint) => {
    if (typeof joint === 'number') return joint;
    return joint === 'bleed' ? Math.max(0, shared) : 0;
  });
  const length = side * (joints.length + 1) + widths.reduce((sum, width) => sum + width, 0);
  const from = (sheet - length) / 2;

  const room = (space: number) => Math.max(0, Math.min(bleed, space));
  const spaces = [from, ...widths.map((width) => width / 2), from].map(room);
  const places = spaces.slice(1).map((after, at) => {
    const start = from + at * side + widths.slice(0, at).reduce((sum, width) => sum + width, 0);
    return { from: start, before: spaces[at]!, after };
  });
  const isCut = (edge: number) => joints[edge - 1] !== 'fold';
  return {
    from,
    length,
    need,
    places,
    bleed: Math.min(...spaces.filter((_, edge) => isCut(edge) && joints[edge - 1] !== 'spines')),
    cuts: places.flatMap(({ from: start }, at) => [
      ...(isCut(at) ? [start] : []),
      ...(isCut(at + 1) ? [start + side] : []),
    ]),
  };
}
