/*
 * Judges planned sheets before they are printed: stops forbid printing, warnings only inform. Both
 * work on the same PlannedSheets and change nothing in it. Page numbers count from 1, so a page is
 * looked up at its number less one, and facesOf turns page numbers into the faces to be shown with
 * a finding. Bleed is judged by comparing what each page would print beyond its cell with what the
 * block has room for.
 */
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
import { placeFileName, roomForMarks } from './marks.ts';
import type { FittedPage, PageFit } from './pageFit.ts';
import { MOST_BLEED_MM } from './pageSize.ts';
import type { FindFaces } from './printFaces.ts';
import { askForSize } from './sizeWarning.ts';

/** Sheets as they would be printed, and what led to them. */
export interface PlannedSheets {
  preset: ImposeEnginePreset;
  sheet: Extent;
  format: BookFormat;
  block: CellBlock;
  /**
   * Every page in the order of the book, those left out included: warnOfCreep looks pages up here
   * by their number.
   */
  fitted: readonly FittedPage[];
  /** Those that the user hasn't left out. */
  used: readonly FittedPage[];
  creep: CreepPlan | null;
  faces: readonly ImposeFace[];
  facesOf: FindFaces;
}

/** Why nothing may be printed yet. */
export function findStops({ preset, sheet, format, block, used, faces, facesOf }: PlannedSheets): ImposeStop[] {
  // Comes first, since without pages no other stop would mean anything.
  if (!used.length) return [{ code: 'no_pages', page: null, options: [], values: {}, faces: [] }];
  const ofPages = used.flatMap(({ stop }) => stop ?? []);
  const stops = ofPages.map((stop) => ({ ...stop, faces: facesOf([stop.page!]) }));
  if (block.fits) return stops;

  const turned = turnedExtent(sheet);
  // Lays the same cells on the turned sheet to see whether turning is worth offering. Two cells of
  // 210 by 297 mm, spine to spine and without margins, need 420 mm: too wide for a sheet of 320 by
  // 450, but they fit on 450 by 320.
  const helps = layCells(preset, turned, format.cell, format.bleed).fits;
  const values = {
    need_w: block.w,
    need_h: block.h,
    avail_w: block.available.w,
    avail_h: block.available.h,
    rotated_w: turned.w,
    rotated_h: turned.h,
  };
  const options: ImposeStop['options'] = helps ? ['rotate_sheet'] : [];
  // The stop for the sheet concerns all faces and stands before those of single pages.
  return [{ code: 'sheet_too_small', page: null, options, values, faces: [...faces.keys()] }, ...stops];
}

export function findWarnings(planned: PlannedSheets): ImposeWarning[] {
  const { preset, sheet, format, block, fitted, used, facesOf } = planned;
  const pages = used.map(({ page }) => page);
  const { max_pages: max } = preset.saddle;
  // A max_pages of 0 sets no limit.
  const isTooThick = preset.method === 'saddle' && max > 0 && pages.length > max;
  // Bleed and marks are judged only if the block fits; otherwise the stop for the sheet says what
  // matters. Choices are taken from all fitted pages, since one that was left out is missing from
  // used.
  const warnings = [
    ...(format.unknown ? [askForSize(format, format.unknown, preset)] : []),
    ...warnOfWideEdges(planned),
    ...(block.fits ? [...warnOfCutBleed(planned, 'w'), ...warnOfCutBleed(planned, 'h'), ...warnOfMarks(planned)] : []),
    ...(isTooThick ? [info('saddle_too_many', pages, { pages: pages.length, max })] : []),
    ...warnOfCreep(planned),
    ...(preset.sheet_rotated ? [chosen('sheet_rotated', [], { ...sheet })] : []),
    ...fitted.flatMap(({ page, choice }) => (choice ? chosen('choice_applied', [page], { choice }) : [])),
  ];
  return warnings.map((warning) => ({ ...warning, faces: facesOf(warning.pages ?? []) }));
}

const withLevel = (level: ImposeWarning['level']) => (code: string, pages: number[], values: object) =>
  ({ code, level, pages, values: { ...values } }) as ImposeWarning;
const review = withLevel('review');
const info = withLevel('info');
const chosen = withLevel('choice');

/** What lies that far outside the trim line is more than bleed. */
function warnOfWideEdges({ format, preset, used }: PlannedSheets): ImposeWarning[] {
  if (!format.bleed) return [];
  const most = Math.max(MOST_BLEED_MM, preset.trim.bleed);
  const wide = used.filter(({ page }) => format.sizes[page - 1]!.bleed > most);
  // With no wide page this is -Infinity, which goes nowhere: the warning is made only if there are
  // pages.
  const around = Math.max(...wide.map(({ page }) => format.sizes[page - 1]!.bleed));
  const pages = wide.map(({ page }) => page);
  return pages.length ? [review('bleed_limited', pages, { from: around, to: format.bleed })] : [];
}

/**
 * Compares each page with the room at the outer edges, then with that between cells cut apart. If
 * a page bleeds 3 mm and the block has room for 1, the warning goes from 3 to 1. Where no cells
 * are cut apart, innerBleed is the full bleed, so the second check finds nothing.
 */
function warnOfCutBleed({ format, preset, block, used }: PlannedSheets, side: 'w' | 'h'): ImposeWarning[] {
  const bleeds = used.map(({ page, fit }) => ({ page, bleed: bleedOf(fit, format, side) }));
  const warn = (code: string, to: number) => {
    const cut = bleeds.filter(({ bleed }) => bleed - to >= FIT_TOL_MM);
    const from = Math.max(...cut.map(({ bleed }) => bleed));
    const values = { from, to, direction: side === 'w' ? 'lr' : 'tb', method: preset.method };
    const pages = cut.map(({ page }) => page);
    return pages.length ? [review(code, pages, values)] : [];
  };
  return [...warn('outer_bleed_cut', block.bleed[side]), ...warn('inner_bleed_cut', block.innerBleed[side])];
}

/** How far the page would be printed beyond its cell. */
function bleedOf({ printed }: PageFit, { cell, bleed }: BookFormat, side: 'w' | 'h'): number {
  const { left, right, top, bottom } = edgesAround(wholeOf(cell), printed);
  // The wider of the two edges counts, within 0 and the bleed of the book: with a bleed of 3,
  // edges of 5 and 2 give 3, and a page that ends inside its cell gives 0.
  return Math.max(0, Math.min(bleed, side === 'w' ? Math.max(left, right) : Math.max(top, bottom)));
}

function warnOfMarks({ block, preset, sheet }: PlannedSheets): ImposeWarning[] {
  const { crop, file_name } = preset.marks;
  const room = roomForMarks(block);
  const tooNarrow = [...(room.w ? [] : [block.x]), ...(room.h ? [] : [block.y])];
  // An empty text will do to ask for room, because the place doesn't depend on the text.
  const isNameLeftOut = file_name && !placeFileName('', block, sheet).length;
  // Marks are wanted on both sides, so the narrowest side that lacks room is told. The name needs
  // only one place, so the larger space is told: with 1.2 mm beside and 0.8 below, that is 1.2.
  return [
    ...(crop && tooNarrow.length ? [info('marks_no_room', [], { space: Math.max(0, Math.min(...tooNarrow)) })] : []),
    ...(isNameLeftOut ? [info('file_name_no_room', [], { space: Math.max(0, block.x, block.y) })] : []),
  ];
}

/** Where pages move further than they bleed, white paper may show at the fore edge. */
function warnOfCreep({ creep, format, block, fitted, faces }: PlannedSheets): ImposeWarning[] {
  if (!creep) return [];
  const room = Math.min(block.bleed.w, block.innerBleed.w);
  const foreEdge = (page: number) => Math.min(room, bleedOf(fitted[page - 1]!.fit, format, 'w'));
  // The 0.01 keeps pages without bleed on faces that don't move from being reported, as 0 would
  // reach 0. With room for 1 mm, a shift of 1.2 is reported and one of 0.9 isn't.
  const moved = faces.flatMap(({ cells, creep: shift = 0 }) =>
    cells.flatMap(({ page }) => (page !== null && shift >= foreEdge(page) + 0.01 ? page : [])),
  );
  // A page can stand on several faces, for instance when the book is printed twice, but is named
  // once.
  const pages = [...new Set(moved)].sort((one, other) => one - other);
  const bleed = Math.min(...pages.map(foreEdge));
  return pages.length ? [info('creep_bleed', pages, { shift: creep.max, bleed })] : [];
}
