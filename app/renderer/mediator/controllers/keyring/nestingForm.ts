import { oneOf } from '../../../../shared/oneOf.ts';
import type { HotFolderSetting, NestingOptionsRecord, OutputLayer, Rgb } from '../../../../shared/settingsRecords.ts';
import { lengthIn } from '../../../widgets/formValues.ts';
import { readCutOptions } from './cutOptions.ts';

/** The fields of the settings window as they stand there: a number is the text that the user typed. */
export interface NestingForm {
  hotFolderPath: string;
  outputPath: string;
  width: string;
  height: string;
  gap: string;
  nfpRotations: string;
  binPadding: string;
  autoDownloadPdf: boolean;
  skipNestingConfirm: boolean;
  registerMarkEnabled: boolean;
  registerMark: string;
  registerMark2: string;
  registerMarkMargin: string;
  whiteUnderEnabled: boolean;
  whiteUnderSize: string;
  whiteUnderSpotName: string;
  whiteUnderOverprint: boolean;
  cutMode: string;
  cutWidthMode: string;
  cutWidthMm: string;
  cutR: string;
  cutG: string;
  cutB: string;
  cutPdfMarkMode: string;
  cutMarkR: string;
  cutMarkG: string;
  cutMarkB: string;
  qtyRule: string;
  qtyDelimiter: string;
  qtyPosition: string;
}

export const ROTATIONS = ['0', '0,180', '0,90,180,270'] as const;

const LASER_RED: Rgb = { r: 255, g: 0, b: 0 };
const MARK_BLUE: Rgb = { r: 0, g: 0, b: 255 };

/** Options of earlier versions. No field shows them any more, but the cut lines in Illustrator still follow them. */
const LEGACY_CUT_KEYS = [
  'cutlineWidthMode',
  'cutlineWidth',
  'cutlineRenderMode',
  'spotColorEnabled',
  'spotColorName',
  'spotC',
  'spotM',
  'spotY',
  'spotK',
] as const;

// ---- From the records into the form -----------------------------------------------------------

/** A folder that no record names is left out: its field keeps what it shows. */
export function formOf(hotFolder: HotFolderSetting | null, options: NestingOptionsRecord | null): Partial<NestingForm> {
  const stored = options ?? {};
  const cut = colourOf(stored.cutRgb, LASER_RED);
  const mark = colourOf(stored.cutPdfMarkRgb, MARK_BLUE);
  return {
    ...(hotFolder?.hotFolderPath && { hotFolderPath: hotFolder.hotFolderPath }),
    ...(stored.outputPath && { outputPath: stored.outputPath }),
    width: String(stored.width || 600),
    height: String(stored.height || 400),
    gap: String(stored.gap ?? 2),
    nfpRotations: oneOf(ROTATIONS, stored.nfpRotations, '0,180'),
    binPadding: String(stored.binPadding ?? 5),
    autoDownloadPdf: Boolean(stored.autoDownloadPdf),
    skipNestingConfirm: Boolean(stored.skipNestingConfirm),
    registerMarkEnabled: stored.registerMarkEnabled !== false,
    registerMark: String(stored.registerMark ?? 5),
    registerMark2: String(stored.registerMark2 ?? 0),
    registerMarkMargin: String(stored.registerMarkMargin ?? 2.5),
    whiteUnderEnabled: stored.whiteUnderEnabled === true,
    whiteUnderSize: String(stored.whiteUnderSize ?? 7),
    whiteUnderSpotName: stored.whiteUnderSpotName || 'Spot1',
    whiteUnderOverprint: stored.whiteUnderOverprint !== false,
    cutMode: oneOf(['original', 'qk'], stored.cutMode, 'original'),
    cutWidthMode: oneOf(['hairline', 'custom', 'original'], stored.cutWidthMode, 'hairline'),
    cutWidthMm: String(positive(stored.cutWidthMm) ?? 0.01),
    cutR: String(cut.r),
    cutG: String(cut.g),
    cutB: String(cut.b),
    cutPdfMarkMode: oneOf(['none', 'outline', 'trotec'], stored.cutPdfMarkMode, 'none'),
    cutMarkR: String(mark.r),
    cutMarkG: String(mark.g),
    cutMarkB: String(mark.b),
    qtyRule: stored.qtyRule ?? 'none',
    qtyDelimiter: stored.qtyDelimiter ?? '_',
    qtyPosition: String(stored.qtyPosition ?? 4),
  };
}

/** Older records name up to three cut lines one by one. */
export function cutlineNamesOf(options: NestingOptionsRecord | null): string[] {
  const { cutlineNames, cutline1, cutline2, cutline3 } = options ?? {};
  const names: unknown[] = cutlineNames?.length ? cutlineNames : [cutline1, cutline2, cutline3];
  return names.map((name) => (typeof name === 'string' ? name.trim() : '')).filter(Boolean);
}

export interface LayerNames {
  readonly cutline: string;
  readonly others: readonly string[];
}

/** The stored output layers, else one for the cut line and three for the print. */
export function layersOf(options: NestingOptionsRecord | null, defaults: LayerNames): OutputLayer[] {
  const stored = options?.layers?.length ? options.layers : null;
  const layers = stored?.map(({ name, fixed }) => ({ name: String(name ?? ''), fixed: Boolean(fixed) })) ?? [
    { name: '', fixed: true },
    ...defaults.others.map((name) => ({ name, fixed: false })),
  ];
  return namedAfterCutline(layers, cutlineNamesOf(options), defaults.cutline);
}

function namedAfterCutline(layers: readonly OutputLayer[], names: readonly string[], otherwise: string): OutputLayer[] {
  const cutLayer = layers.find(({ fixed }) => fixed);
  return layers.map((layer) => (layer === cutLayer ? { ...layer, name: names[0] ?? otherwise } : layer));
}

// ---- From the form into the records -----------------------------------------------------------

export interface EditedLists {
  readonly cutlineNames: readonly string[];
  readonly layers: readonly OutputLayer[];
}

export function hotFolderRecordOf({ hotFolderPath }: NestingForm): HotFolderSetting {
  return { type: 'hotfolder', hotFolderPath, enabled: true, autoStart: true, savedAt: new Date().toISOString() };
}

/** `loaded` is the record as it was read; `profile` what the profile picker gives for it. */
export function nestingRecordOf(
  form: NestingForm,
  lists: EditedLists,
  loaded: NestingOptionsRecord | null,
  profile: Pick<NestingOptionsRecord, 'iccPath' | 'iccSha256' | 'iccDescription'>,
  cutLayerName: string,
): NestingOptionsRecord {
  const cutlineNames = [...new Set(lists.cutlineNames.map((name) => name.trim()).filter(Boolean))];
  const [cutline1 = '', cutline2 = '', cutline3 = ''] = cutlineNames;
  const marks = form.registerMarkEnabled;
  const diameters = [lengthIn(form.registerMark, 5), lengthIn(form.registerMark2, 0)];
  const cut = readCutOptions(form);
  return {
    type: 'nesting_options',
    outputPath: form.outputPath,
    width: Number.parseInt(form.width, 10) || 600,
    height: Number.parseInt(form.height, 10) || 400,
    gap: lengthIn(form.gap, 2) || 2,
    nfpRotations: form.nfpRotations,
    registerMarkEnabled: marks,
    registerMark: marks ? Math.max(...diameters) : 0,
    registerMark2: marks ? Math.min(...diameters) : 0,
    registerMarkMargin: marks ? lengthIn(form.registerMarkMargin, 2.5) : 0,
    whiteUnderEnabled: marks && form.whiteUnderEnabled,
    whiteUnderSize: lengthIn(form.whiteUnderSize, 7),
    whiteUnderSpotName: form.whiteUnderSpotName.trim() || 'Spot1',
    whiteUnderOverprint: form.whiteUnderOverprint,
    binPadding: lengthIn(form.binPadding, 5) || 5,
    cutlineNames,
    cutline1,
    cutline2,
    cutline3,
    ...Object.fromEntries(LEGACY_CUT_KEYS.flatMap((key) => (loaded && key in loaded ? [[key, loaded[key]]] : []))),
    cutMode: form.cutMode === 'qk' ? 'qk' : 'original',
    cutWidthMode: cut.widthMode,
    cutWidthMm: cut.widthMm > 0 ? cut.widthMm : 0.01,
    cutRgb: cut.rgb ?? LASER_RED,
    cutPdfMarkMode: cut.markMode,
    cutPdfMarkRgb: cut.markRgb ?? MARK_BLUE,
    qtyRule: form.qtyRule === 'auto' ? 'auto' : 'none',
    qtyDelimiter: form.qtyDelimiter || '_',
    qtyPosition: Number.parseInt(form.qtyPosition, 10) || 4,
    skipNestingConfirm: form.skipNestingConfirm,
    autoDownloadPdf: form.autoDownloadPdf,
    ...profile,
    layers: namedAfterCutline(lists.layers, cutlineNames, cutLayerName),
    savedAt: new Date().toISOString(),
  };
}

function colourOf(stored: Partial<Rgb> | undefined, otherwise: Rgb): Rgb {
  const component = (name: keyof Rgb) => {
    const value = stored?.[name];
    return Number.isInteger(value) && value! >= 0 && value! <= 255 ? value! : otherwise[name];
  };
  return { r: component('r'), g: component('g'), b: component('b') };
}

function positive(value: unknown): number | null {
  return typeof value === 'number' && value > 0 ? value : null;
}
