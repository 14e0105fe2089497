import type { Config } from '../../shared/mediator/Config.ts';
import {
  defaultCutLineOption,
  defaultNestOptions,
  defaultSpotColorOption,
  defaultWhiteUnderOption,
} from '../../shared/mediator/defaultOptions.ts';
import { valuesInUse } from '../../shared/settings/fields.ts';
import { type FreeformOptions, freeformFields } from '../../shared/settings/freeformNesting.ts';
import { type DieCutOptions, dieCutFields } from '../../shared/settings/stickers.ts';
import type { NestingOptionsRecord } from '../../shared/settingsRecords.ts';
import { perMM } from '../../shared/units.ts';

/** The options that a saved record replaces in the configuration. */
export type NestingConfig = Pick<
  Config,
  'perMM' | 'nestOptions' | 'spotColorOption' | 'whiteUnderOption' | 'cutLineOption' | 'nestingOutputPath'
>;

const BLOCKS = ['nestOptions', 'spotColorOption', 'whiteUnderOption', 'cutLineOption'] as const;

export type NestingKey = 'nesting_options' | 'sticker_nesting_options';

/**
 * The options with which a product is nested, as its own record has them. Before anything is saved, those of a new
 * installation.
 */
export function productOptions(key: NestingKey, record: NestingOptionsRecord | null): NestingConfig {
  const options: NestingConfig = {
    perMM,
    nestOptions: defaultNestOptions(),
    spotColorOption: defaultSpotColorOption(),
    whiteUnderOption: defaultWhiteUnderOption(),
    cutLineOption: defaultCutLineOption(),
  };
  if (record) applyNestingOptions(asShown(key, record), options);
  return options;
}

/** What an older record leaves out counts as the settings window shows it. */
function asShown(key: NestingKey, record: NestingOptionsRecord): NestingOptionsRecord {
  const values = key === 'nesting_options' ? valuesInUse(freeformFields, record) : valuesInUse(dieCutFields, record);
  // Such a record may allow turns that the window does not offer.
  return { ...record, ...values, nfpRotations: record.nfpRotations || values.nfpRotations };
}

/** Has the configuration follow a product; nothing of another one's options stays. */
export function useProductOptions(options: NestingConfig, config: NestingConfig): void {
  for (const block of BLOCKS) {
    const target: Record<string, unknown> = config[block] as never;
    for (const name of Object.keys(target)) delete target[name];
    Object.assign(target, options[block]);
  }
  if (options.nestingOutputPath) config.nestingOutputPath = options.nestingOutputPath;
  else delete config.nestingOutputPath;
}

type Settings = FreeformOptions & DieCutOptions;
type Changes = { [Block in (typeof BLOCKS)[number]]?: Partial<NestingConfig[Block]> };

/**
 * What each setting of the two products changes in the options by which sheets are made. None can be left out: it would
 * be shown in the settings window and do nothing.
 */
const CHANGES: {
  readonly [Name in keyof Settings]: ((value: Settings[Name], config: NestingConfig) => Changes) | null;
} = {
  width: (width) => ({ nestOptions: { nestWidth: width, nestWidthPixel: width * perMM } }),
  height: (height) => ({ nestOptions: { nestHeight: height, nestHeightPixel: height * perMM } }),
  gap: (value, { nestOptions }) => {
    const gap = value + nestOptions.gapCorrection;
    return { nestOptions: { gap, nfpGap: gap } };
  },
  binPadding: (nestBinPadding) => ({ nestOptions: { nestBinPadding } }),
  nfpRotations: (list) => ({ nestOptions: { nfpRotations: degreesIn(list) } }),

  registerMarkEnabled: (registerMarkEnabled) => ({ nestOptions: { registerMarkEnabled } }),
  registerMarkType: (type) => ({ nestOptions: { registerMarkType: type === 'circle' ? 'circle' : 'L' } }),
  registerMarkMargin: (registerMarkMargin) => ({ nestOptions: { registerMarkMargin } }),
  regMarkLLength: (regMarkLLength) => ({ nestOptions: { regMarkLLength } }),
  regMarkLLineWidth: (regMarkLLineWidth) => ({ nestOptions: { regMarkLLineWidth } }),
  regMarkLMargin: (regMarkLMargin) => ({ nestOptions: { regMarkLMargin } }),
  whiteUnderEnabled: (enabled) => ({ whiteUnderOption: { enabled } }),
  whiteUnderSize: (size) => ({ whiteUnderOption: { size } }),
  whiteUnderSpotName: (name) => ({ whiteUnderOption: { spotName: name || undefined } }),
  whiteUnderOverprint: (overprint) => ({ whiteUnderOption: { overprint } }),

  spotColorEnabled: (enabled) => ({ spotColorOption: { enabled } }),
  cutlineWidth: (width) => ({
    spotColorOption: { tint: width },
    cutLineOption: { cutline_width_pt: width * perMM },
  }),
  cutlineOffset: (offset_mm) => ({ cutLineOption: { offset_mm } }),
  // The mask always shrinks, whichever sign the user typed.
  maskOffset: (offset) => ({ cutLineOption: { mask_offset_mm: -Math.abs(offset) } }),
  targetSizeMm: (target_size_mm) => ({ cutLineOption: { target_size_mm } }),

  // Several make one option: `combined` has them.
  registerMark: null,
  registerMark2: null,
  spotC: null,
  spotM: null,
  spotY: null,
  spotK: null,
  cutline1: null,
  cutline2: null,
  cutline3: null,

  // Whoever works with these reads the record itself.
  autoDownloadPdf: null,
  skipNestingConfirm: null,
  cutMode: null,
  cutWidthMode: null,
  cutWidthMm: null,
  cutPdfMarkMode: null,
  qtyRule: null,
  qtyDelimiter: null,
  qtyPosition: null,
  kissCutEnabled: null,
  kissCutWidth: null,
  kissCutOffset: null,
  kissCutSpotC: null,
  kissCutSpotM: null,
  kissCutSpotY: null,
  kissCutSpotK: null,
  rembgModel: null,
  borderEnabled: null,
  borderType: null,
  borderMargin: null,
  borderRadius: null,
};

/** Copies the user's nesting options into the configuration. What the record leaves out keeps its current value. */
export function applyNestingOptions(record: NestingOptionsRecord, config: NestingConfig): void {
  for (const [name, change] of Object.entries(CHANGES)) {
    const value = record[name as keyof NestingOptionsRecord];
    if (change && isGiven(value)) take(change(value as never, config), config);
  }
  take(combined(record), config);
  if (record.outputPath) config.nestingOutputPath = record.outputPath;
}

function take(changes: Changes, config: NestingConfig): void {
  for (const block of BLOCKS) copyGiven(config[block], changes[block] ?? {});
}

function combined(record: NestingOptionsRecord): Changes {
  const marks = isGiven(record.registerMark) ? [record.registerMark, record.registerMark2 ?? 0] : [];
  const percentages = [record.spotC, record.spotM, record.spotY, record.spotK];
  const layerNames = cutLineLayerNames(record);
  const [layerName] = layerNames;
  return {
    nestOptions: {
      rotations: degreesIn(record.rotations),
      ...(marks.length > 0 && { registerMark: Math.max(...marks), registerMark2: Math.min(...marks) }),
    },
    spotColorOption: {
      spotName: (record.spotColorEnabled && record.spotColorName) || 'CutContour',
      cmykValues: percentages.some(isGiven) ? percentages.map((value) => (value ?? 0) / 100).join(',') : undefined,
      renderMode: record.cutlineRenderMode || undefined,
      cutlineWidthMode: record.cutlineWidthMode || 'original',
      ...(layerName && { layerName, layerNames }),
    },
    cutLineOption: { cutline_layer_name: layerName },
  };
}

/** The names under which a part's PDF may hold its cut line; older records name up to three one by one. */
function cutLineLayerNames(record: NestingOptionsRecord): string[] {
  const { cutlineNames, cutline1, cutline2, cutline3 } = record;
  const names: unknown[] =
    Array.isArray(cutlineNames) && cutlineNames.length > 0 ? cutlineNames : [cutline1, cutline2, cutline3];
  return names.flatMap((name) => (typeof name === 'string' && name.trim()) || []);
}

/** '0,90' → [0, 90]; none when no number is left. */
function degreesIn(list: string | undefined): number[] | undefined {
  if (!list) return undefined;
  const degrees = String(list)
    .split(',')
    .filter((piece) => piece.trim())
    .map(Number)
    .filter((value) => !Number.isNaN(value));
  return degrees.length > 0 ? degrees : undefined;
}

function isGiven<T>(value: T | null | undefined): value is T {
  return value !== undefined && value !== null;
}

function copyGiven<T extends object>(target: T, values: { [K in keyof T]?: T[K] | null | undefined }): void {
  for (const [field, value] of Object.entries(values)) {
    if (isGiven(value)) (target as Record<string, unknown>)[field] = value;
  }
}
