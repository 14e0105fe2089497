/*
 * Turns a stored preset and the changes made for one file into the settings that the engine reads,
 * with its own field names. The preset is normalised first, then trim, page numbers and creep are
 * each merged with the job's values, which win over the preset's. The merging functions for trim
 * and numbers are exported, so other code can work out the same values without building the whole
 * engine preset.
 */
import { creepToEngine, effectiveCreep } from './creep.ts';
import {
  ANNOTS_CHOICES,
  type AnnotsChoice,
  type ImposeEnginePreset,
  SIZE_CHOICES,
  type SizeChoice,
} from './imposeCommand.ts';
import { type ImposePreset, normalizeNumbers, normalizePreset, type PageNumbers } from './preset.ts';
import { readRecord } from './readValues.ts';

/** What the user changed for one file only. */
export interface ImposeOverrides {
  /**
   * Replaces only the fields it has: `{ auto: false }` leaves the preset's width, height and
   * bleed.
   */
  trim?: Partial<ImposePreset['trim']>;
  /**
   * False is a choice too, and overrides a preset that says true.
   */
  rotate1?: boolean;
  /** Older ones have one `margin`. */
  numbers?: Partial<PageNumbers> & { margin?: number };
  /**
   * May still have the older `mode` and `total`; these are upgraded before they are merged.
   */
  creep?: Record<string, unknown>;
  /** The pages fit only on the sheet turned by 90°. */
  sheetRotated?: boolean;
  sizeChoice?: SizeChoice;
  annots?: AnnotsChoice;
}

/** The preset as the engine takes it, with what the job changes. */
export function toEnginePreset(raw: unknown, overrides: ImposeOverrides = {}): ImposeEnginePreset {
  const preset = normalizePreset(raw);
  const { saddle, marks } = preset;
  // The job's lengths are merged as they come, which is why they pass through `Number` below.
  const trim = effectiveTrim(preset, overrides);
  const numbers = effectiveNumbers(preset.numbers, overrides.numbers);
  // Saddle work is always duplex, whatever the preset says. An unknown size choice becomes null,
  // an unknown one for annotations "merge".
  return {
    method: preset.method,
    duplex: preset.method === 'saddle' || preset.duplex,
    rotate1: typeof overrides.rotate1 === 'boolean' ? overrides.rotate1 : preset.rotate1,
    flip_axis: preset.flipAxis,
    sheet: preset.sheet,
    sheet_margin: preset.sheetMargin,
    cutstack: preset.cutstack,
    saddle: {
      duplicate: saddle.duplicate,
      blank_position: saddle.blankPosition,
      max_pages: saddle.maxPages,
      creep: creepToEngine(effectiveCreep(saddle.creep, overrides.creep)),
    },
    trim: { auto: trim.auto, w: Number(trim.w), h: Number(trim.h), bleed: Number(trim.bleed) },
    numbers: {
      enabled: numbers.enabled,
      format: numbers.format,
      position: numbers.position,
      margin: numbers.marginY,
      margin_x: numbers.marginX,
      margin_y: numbers.marginY,
      start_page: numbers.startPage,
      exclude: numbers.exclude,
      exclude_from_count: numbers.excludeFromCount,
      start: numbers.start,
      size: numbers.size,
    },
    marks: { crop: marks.crop, bleed: marks.bleed, file_name: marks.fileName },
    sheet_rotated: overrides.sheetRotated === true,
    size_choice: SIZE_CHOICES.find((choice) => choice === overrides.sizeChoice) ?? null,
    annots: ANNOTS_CHOICES.find((choice) => choice === overrides.annots) ?? 'merge',
  };
}

export function effectiveTrim(preset: ImposePreset, overrides: ImposeOverrides): ImposePreset['trim'] {
  const trim = { ...preset.trim, ...readRecord(overrides.trim) };
  // Anything but a plain false leaves the automatic size on.
  return { ...trim, auto: trim.auto !== false };
}

/** The preset's, with what the job changes. */
export function effectiveNumbers(ofPreset: unknown, ofJob: unknown): PageNumbers {
  const numbers = normalizeNumbers(ofPreset);
  const own = readRecord(ofJob);
  const { margin } = own;
  const isOlder = margin !== undefined && own['marginX'] === undefined;
  // An older margin of 5 becomes 5 both across and down. It is spread last, so it also replaces
  // the preset's two margins, which would otherwise hide it.
  return normalizeNumbers({ ...numbers, ...own, ...(isOlder && { marginX: margin, marginY: margin }) }, numbers);
}

export function sameNumbers(one: unknown, other: unknown): boolean {
  // Compares text, so both sides need their keys in the same order; normalising first also fills
  // in what one of them leaves out.
  return JSON.stringify(normalizeNumbers(one)) === JSON.stringify(normalizeNumbers(other));
}
