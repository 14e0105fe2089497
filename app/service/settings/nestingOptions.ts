import type { Config } from '../../shared/mediator/Config.ts';
import {
  defaultCutLineOption,
  defaultNestOptions,
  defaultSpotColorOption,
  defaultWhiteUnderOption,
} from '../../shared/mediator/defaultOptions.ts';
import { valuesInUse } from '../../shared/settings/fields.ts';
import { freeformFields } from '../../shared/settings/freeformNesting.ts';
import { dieCutFields } from '../../shared/settings/stickers.ts';
import type { NestingOptionsRecord } from '../../shared/settingsRecords.ts';
import { perMM } from '../../shared/units.ts';

/** The options that a saved record replaces in the configuration. */
export type NestingConfig = Pick<
  Config,
  'perMM' | 'nestOptions' | 'spotColorOption' | 'whiteUnderOption' | 'cutLineOption' | 'nestingOutputPath'
>;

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
  for (const block of ['nestOptions', 'spotColorOption', 'whiteUnderOption', 'cutLineOption'] as const) {
    const target: Record<string, unknown> = config[block] as never;
    for (const name of Object.keys(target)) delete target[name];
    Object.assign(target, options[block]);
  }
  if (options.nestingOutputPath) config.nestingOutputPath = options.nestingOutputPath;
  else delete config.nestingOutputPath;
}

/** Copies the user's nesting options into the configuration. What the record leaves out keeps its current value. */
export function applyNestingOptions(record: NestingOptionsRecord, config: NestingConfig): void {
  applySheet(record, config);
  applyRegisterMarks(record, config);
  applySpotColor(record, config);
  applyCutLine(record, config);
  copyGiven(config.whiteUnderOption, {
    enabled: record.whiteUnderEnabled,
    size: record.whiteUnderSize,
    overprint: record.whiteUnderOverprint,
    spotName: record.whiteUnderSpotName || undefined,
  });
  if (record.outputPath) config.nestingOutputPath = record.outputPath;
}

function applySheet(record: NestingOptionsRecord, { nestOptions, perMM }: NestingConfig): void {
  const { width, height } = record;
  const gap = isGiven(record.gap) ? record.gap + nestOptions.gapCorrection : undefined;
  copyGiven(nestOptions, {
    nestWidth: width,
    nestWidthPixel: isGiven(width) ? width * perMM : undefined,
    nestHeight: height,
    nestHeightPixel: isGiven(height) ? height * perMM : undefined,
    gap,
    nfpGap: gap,
    nestBinPadding: record.binPadding,
    rotations: degreesIn(record.rotations),
    nfpRotations: degreesIn(record.nfpRotations),
  });
}

function applyRegisterMarks(record: NestingOptionsRecord, { nestOptions }: NestingConfig): void {
  if (isGiven(record.registerMark)) {
    const sizes = [record.registerMark, record.registerMark2 ?? 0];
    nestOptions.registerMark = Math.max(...sizes);
    nestOptions.registerMark2 = Math.min(...sizes);
  }
  if (isGiven(record.registerMarkType)) {
    nestOptions.registerMarkType = record.registerMarkType === 'circle' ? 'circle' : 'L';
  }
  copyGiven(nestOptions, {
    registerMarkEnabled: record.registerMarkEnabled,
    registerMarkMargin: record.registerMarkMargin,
    regMarkLLength: record.regMarkLLength,
    regMarkLLineWidth: record.regMarkLLineWidth,
    regMarkLMargin: record.regMarkLMargin,
  });
}

function applySpotColor(record: NestingOptionsRecord, { spotColorOption }: NestingConfig): void {
  const percentages = [record.spotC, record.spotM, record.spotY, record.spotK];
  copyGiven(spotColorOption, {
    enabled: record.spotColorEnabled,
    spotName: (record.spotColorEnabled && record.spotColorName) || 'CutContour',
    cmykValues: percentages.some(isGiven) ? percentages.map((value) => (value ?? 0) / 100).join(',') : undefined,
    renderMode: record.cutlineRenderMode || undefined,
    cutlineWidthMode: record.cutlineWidthMode || 'original',
    tint: record.cutlineWidth,
  });
}

function applyCutLine(record: NestingOptionsRecord, { cutLineOption, spotColorOption, perMM }: NestingConfig): void {
  const layerNames = cutLineLayerNames(record);
  if (layerNames.length > 0) {
    spotColorOption.layerNames = layerNames;
    spotColorOption.layerName = layerNames[0]!;
    cutLineOption.cutline_layer_name = layerNames[0]!;
  }
  copyGiven(cutLineOption, {
    cutline_width_pt: isGiven(record.cutlineWidth) ? record.cutlineWidth * perMM : undefined,
    offset_mm: record.cutlineOffset,
    // The mask always shrinks, whichever sign the user typed.
    mask_offset_mm: isGiven(record.maskOffset) ? -Math.abs(record.maskOffset) : undefined,
    target_size_mm: record.targetSizeMm,
  });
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
