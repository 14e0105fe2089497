import type {
  Area,
  Extent,
  ImposeCell,
  ImposeEnginePreset,
  ImposeFace,
} from '../../../app/shared/impose/imposeCommand.ts';
import { overlapOf } from './areas.ts';
import type { BlockCell, CellBlock } from './cellBlock.ts';
import type { FittedPage } from './pageFit.ts';
import type { Leaf } from './sheetOrder.ts';

/** A cell as it lies on one side of a sheet. */
export interface LeafSide {
  area: Area;
  /** The cell with its bleed. */
  room: Area;
  page: number | null;
  /** Whether it stands upside down. */
  isTurned: boolean;
  /** Where the page is bound when it stands upright. */
  spine: 'l' | 'r';
  /** How far what it shows moves towards the spine. */
  creep: number;
}

/** The leaves on the front of a sheet. */
export function frontOf(
  leaves: readonly Leaf[],
  block: CellBlock,
  sheet: Extent,
  preset: ImposeEnginePreset,
  creep: number,
): LeafSide[] {
  const isTurnable = preset.rotate1 && preset.method !== 'saddle';
  return block.cells.map(({ room, ...area }: BlockCell, at) => ({
    area,
    room,
    page: leaves[at]!.front,
    isTurned: isTurnable && area.x + area.w / 2 < sheet.w / 2 - 0.1,
    spine: leaves[at]!.spine,
    creep,
  }));
}

/** What lies behind them once the sheet has been turned over. */
export function backOf(
  front: readonly LeafSide[],
  leaves: readonly Leaf[],
  sheet: Extent,
  flipAxis: ImposeEnginePreset['flip_axis'],
): LeafSide[] {
  const isUpsideDown = flipAxis === 'horizontal';
  const behind = (area: Area): Area =>
    isUpsideDown ? { ...area, y: sheet.h - area.y - area.h } : { ...area, x: sheet.w - area.x - area.w };
  return front.map((side, at) => ({
    area: behind(side.area),
    room: behind(side.room),
    page: leaves[at]!.back,
    isTurned: side.isTurned !== isUpsideDown,
    spine: side.spine === 'l' ? 'r' : 'l',
    creep: side.creep,
  }));
}

/** Finds where something on the upright leaf lands on the sheet. */
export function onSheet({ area, isTurned, spine, creep }: LeafSide, { x, y, w, h }: Area): Area {
  const left = x + (spine === 'l' ? -creep : creep);
  return isTurned
    ? { x: area.x + area.w - left - w, y: area.y + area.h - y - h, w, h }
    : { x: area.x + left, y: area.y + y, w, h };
}

export function printCell(side: LeafSide, fitted: FittedPage | undefined): ImposeCell {
  const { area, room, page, isTurned } = side;
  const cell: ImposeCell = { ...area, page, spine: isTurned === (side.spine === 'l') ? 'r' : 'l' };
  if (!fitted) return cell;
  const { fit, stop } = fitted;
  const rotate = (isTurned ? 180 : 0) + fit.turn;
  return {
    ...cell,
    ...(rotate && { rotate }),
    place: onSheet(side, fit.place),
    ...(fit.overflow && { overflow: true }),
    ...(stop ? { problem: true } : { clip: overlapOf(onSheet(side, fit.printed), room) }),
  };
}

/** Answers the positions of the faces on which any of the pages is printed. */
export type FindFaces = (pages: readonly number[]) => number[];

export function facesByPage(faces: readonly ImposeFace[]): FindFaces {
  const found = new Map<number | null, number[]>();
  faces.forEach(({ cells }, at) => {
    for (const { page } of cells) found.set(page, [...(found.get(page) ?? []), at]);
  });
  const facesOf = (page: number) => found.get(page) ?? [];
  return (pages) => [...new Set(pages.flatMap(facesOf))].sort((one, other) => one - other);
}
