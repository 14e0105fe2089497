/*
 * Answers two separate questions about a book and a preset: whether their page sizes are the same,
 * and whether the pages have room on the preset's sheet at their own size. The first rests on a
 * comparison with a small tolerance, the second on the number of cells that the binding method
 * puts side by side. Presets are normalised before their measurements are read, so incomplete ones
 * can be passed in. The searches take the first match in list order and give null when there is
 * none.
 */
import { standardSizes } from '../standardSizes.ts';
import { effectiveTrim, type ImposeOverrides } from './enginePreset.ts';
import type { Extent, ImposeDetect, ImposeWarning } from './imposeCommand.ts';
import { type ImposePreset, normalizePreset } from './preset.ts';

/** Which preset suits a book's size. Lengths are millimetres; a page that lies across has another size. */

export const SIZE_MATCH_TOL_MM = 0.5;
/**
 * Slack for rounding when a block of pages is measured against the sheet.
 */
export const FIT_TOL_MM = 0.1;

type Presets = readonly ImposePreset[] | null | undefined;

export function presetBaseSize(preset: unknown): Extent {
  const { w, h } = normalizePreset(preset).trim;
  return { w, h };
}

export function sameSize(
  one: Extent | null | undefined,
  other: Extent | null | undefined,
  tolerance = SIZE_MATCH_TOL_MM,
): boolean {
  // A missing size is like no other, not even another missing one. Width is compared with width
  // only, so 210 x 297 and 297 x 210 differ.
  return Boolean(one && other) && differsBy(one!.w, other!.w, tolerance) && differsBy(one!.h, other!.h, tolerance);
}

/** Tells that the book has another size than the preset. Where its size is unknown, the engine asks what to do. */
export function presetSizeMismatch(
  detect: Partial<ImposeDetect> | null | undefined,
  preset: unknown,
  overrides: ImposeOverrides = {},
): ImposeWarning | null {
  const base = detect?.base;
  // A fallback size is no recognised size, so there is nothing to compare.
  if (!isSize(base) || base.source === 'fallback') return null;
  // The job's own trim counts here, not just the preset's: a job that sets its width to 297 no
  // longer differs from a book of 297.
  const { auto, w, h } = effectiveTrim(normalizePreset(preset), overrides);
  if (!auto || sameSize(base, { w, h })) return null;
  const values = { w: base.w, h: base.h, size: base.size ?? null, preset_w: w, preset_h: h };
  return { code: 'preset_size_mismatch', level: 'info', pages: [], values };
}

export interface NamedSize extends Extent {
  name: string;
}

/** Upright and across. */
export const BOOK_SIZES: readonly NamedSize[] = [...standardSizes()]
  .filter(({ isSheet }) => !isSheet)
  .map(({ key, width, height }) => ({ name: key, w: width, h: height }));

/** The standard size of a page, as the page lies. */
export function findStandardSize(page: Extent): NamedSize | undefined {
  return BOOK_SIZES.find((size) => sameSize(page, size));
}

/**
 * Strings, NaN and infinite numbers fail as well, since nothing is converted.
 */
export function isSize<Size extends Extent>(size: Size | null | undefined): size is Size {
  return Number.isFinite(size?.w) && Number.isFinite(size?.h);
}

export function suggestPresetForSize(presets: Presets, size: Extent, excludeId: string | null = null) {
  return others(presets, excludeId).find((preset) => sameSize(presetBaseSize(preset), size)) ?? null;
}

/** One on whose sheet the pages have room as large as they are. */
export function presetFittingOriginal(presets: Presets, w: number, h: number, excludeId: string | null = null) {
  return others(presets, excludeId).find((preset) => originalFitsPreset(preset, w, h)) ?? null;
}

/** One for perfect binding, best of the same size. */
export function suggestPerfectPreset(presets: Presets, size: Extent | null, excludeId: string | null = null) {
  const perfect = others(presets, excludeId).filter(({ method }) => method === 'perfect');
  // Without a size no preset matches, and the first perfect one is taken.
  return perfect.find((preset) => sameSize(presetBaseSize(preset), size)) ?? perfect[0] ?? null;
}

export function originalFitsPreset(raw: unknown, w: number, h: number): boolean {
  // Also turns away NaN, which a test for `w <= 0` would let through.
  if (!(w > 0 && h > 0)) return false;
  const preset = normalizePreset(raw);
  const { sheet, sheetMargin } = preset;
  const [columns, rows, gap] = cellsOf(preset);
  const hasRoom = (block: number, side: number) => block <= side - 2 * sheetMargin + FIT_TOL_MM;
  // Gaps stand only between cells: two columns of 148 mm with a gap of 20 need 316 mm. With a
  // margin of 10 the sheet has to be 336 mm wide, less the tolerance.
  return hasRoom(columns * w + (columns - 1) * gap, sheet.w) && hasRoom(rows * h + (rows - 1) * gap, sheet.h);
}

function cellsOf({ method, saddle, sheet, cutstack }: ImposePreset): [columns: number, rows: number, gap: number] {
  // With automatic cells it is enough that a single page fits.
  if (method === 'cutstack') return cutstack.auto ? [1, 1, 0] : [cutstack.cols, cutstack.rows, cutstack.gap];
  if (method === 'perfect' || !saddle.duplicate) return [2, 1, 0];
  // A duplicated saddle job has four pages on a side: in one row on a wide sheet, two by two on a
  // tall one.
  return sheet.w >= sheet.h ? [4, 1, 0] : [2, 2, 0];
}

const others = (presets: Presets, excludeId: string | null) => (presets ?? []).filter(({ id }) => id !== excludeId);

const differsBy = (one: number, other: number, most: number) => Math.abs(one - other) <= most;
