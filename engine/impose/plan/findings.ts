import { FIT_TOL_MM } from '../../../app/shared/impose/bookSizes.ts';
import type { CreepPlan } from '../../../app/shared/impose/creep.ts';
import type {
  Extent,
  ImposeEnginePreset,
  ImposeFace,
  ImposeStop,
  ImposeWarning,
} from '../../../app/shared/impose/imposeCommand.ts';
import { edgesAround, turnedExtent, wholeOf } from './areas.ts';
import type { BookFormat } from './bookFormat.ts';
import { type CellBlock, layCells } from './cellBlock.ts';
import { roomForMarks } from './marks.ts';
import type { FittedPage } from './pageFit.ts';
import { MOST_BLEED_MM } from './pageSize.ts';
import { facesWith } from './printFaces.ts';
import { askForSize } from './sizeWarning.ts';

/** Sheets as they would be printed, and what led to them. */
export interface PlannedSheets {
  preset: ImposeEnginePreset;
  sheet: Extent;
  format: BookFormat;
  block: CellBlock;
  fitted: readonly FittedPage[];
  /** Those that the user hasn't left out. */
  used: readonly FittedPage[];
  creep: CreepPlan | null;
  faces: readonly ImposeFace[];
}

/** Why nothing may be printed yet. */
export function findStops({ preset, sheet, format, block, used, faces }: PlannedSheets): ImposeStop[] {
  if (!used.length) return [{ code: 'no_pages', page: null, options: [], values: {}, faces: [] }];
  const ofPages = used.flatMap(({ stop }) => stop ?? []);
  const stops = ofPages.map((stop) => ({ ...stop, faces: facesWith(faces, [stop.page!]) }));
  if (block.fits) return stops;

  const turned = turnedExtent(sheet);
  // A sheet that has been turned already was too small before.
  const helps = !preset.sheet_rotated && layCells(preset, turned, format.cell, format.bleed).fits;
  const values = {
    need_w: block.w,
    need_h: block.h,
    avail_w: block.available.w,
    avail_h: block.available.h,
    rotated_w: turned.w,
    rotated_h: turned.h,
  };
  const options: ImposeStop['options'] = helps ? ['rotate_sheet'] : [];
  return [{ code: 'sheet_too_small', page: null, options, values, faces: [...faces.keys()] }, ...stops];
}

export function findWarnings(planned: PlannedSheets): ImposeWarning[] {
  const { preset, sheet, format, block, fitted, used, faces } = planned;
  const pages = used.map(({ page }) => page);
  const { max_pages: max } = preset.saddle;
  const isTooThick = preset.method === 'saddle' && max > 0 && pages.length > max;
  const warnings = [
    ...(format.unknown ? [askForSize(format, format.unknown, preset)] : []),
    ...warnOfWideEdges(planned),
    ...(block.fits ? [...warnOfCutBleed(planned, 'w'), ...warnOfCutBleed(planned, 'h'), ...warnOfMarks(planned)] : []),
    ...(isTooThick ? [info('saddle_too_many', pages, { pages: pages.length, max })] : []),
    ...warnOfCreep(planned),
    ...(preset.sheet_rotated ? [chosen('sheet_rotated', [], { ...sheet })] : []),
    ...fitted.flatMap(({ page, choice }) => (choice ? chosen('choice_applied', [page], { choice }) : [])),
  ];
  return warnings.map((warning) => ({ ...warning, faces: facesWith(faces, warning.pages ?? []) }));
}

const withLevel = (level: ImposeWarning['level']) => (code: string, pages: number[], values: object) =>
  ({ code, level, pages, values: { ...values } }) as ImposeWarning;
const review = withLevel('review');
const info = withLevel('info');
const chosen = withLevel('choice');

/** What lies that far outside the trim line is more than bleed. */
function warnOfWideEdges({ format, preset, used }: PlannedSheets): ImposeWarning[] {
  const most = Math.max(MOST_BLEED_MM, preset.trim.bleed);
  const wide = used.filter(({ page }) => format.sizes[page - 1]!.bleed > most);
  const around = Math.max(...wide.map(({ page }) => format.sizes[page - 1]!.bleed));
  const pages = wide.map(({ page }) => page);
  return pages.length ? [review('bleed_limited', pages, { from: around, to: format.bleed })] : [];
}

function warnOfCutBleed({ format, preset, block, used }: PlannedSheets, side: 'w' | 'h'): ImposeWarning[] {
  const to = block.bleed[side];
  const bleedOf = ({ fit }: FittedPage) => {
    const { left, right, top, bottom } = edgesAround(wholeOf(format.cell), fit.printed);
    return Math.min(format.bleed, side === 'w' ? Math.max(left, right) : Math.max(top, bottom));
  };
  const cut = used.filter((page) => bleedOf(page) - to >= FIT_TOL_MM);
  if (!cut.length) return [];
  const values = {
    from: Math.max(...cut.map(bleedOf)),
    to,
    direction: side === 'w' ? 'lr' : 'tb',
    method: preset.method,
  };
  return [
    review(
      'outer_bleed_cut',
      cut.map(({ page }) => page),
      values,
    ),
  ];
}

function warnOfMarks({ block, preset }: PlannedSheets): ImposeWarning[] {
  const room = roomForMarks(block);
  if (!preset.marks.crop || (room.w && room.h)) return [];
  const space = Math.min(room.w ? Number.POSITIVE_INFINITY : block.x, room.h ? Number.POSITIVE_INFINITY : block.y);
  return [info('marks_no_room', [], { space: Math.max(0, space) })];
}

/** Where pages move further than they bleed, white paper may show at the fore edge. */
function warnOfCreep({ creep, format, block, faces }: PlannedSheets): ImposeWarning[] {
  const bleed = Math.min(format.bleed, block.bleed.w);
  const moved = faces.filter((face) => (face.creep ?? 0) >= bleed + 0.01);
  const pages = new Set(moved.flatMap(({ cells }) => cells.flatMap(({ page }) => page ?? [])));
  const inOrder = [...pages].sort((one, other) => one - other);
  return creep && pages.size ? [info('creep_bleed', inOrder, { shift: creep.max, bleed })] : [];
}
