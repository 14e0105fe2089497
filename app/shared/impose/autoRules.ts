import type { AutoKind, ImposeSidecar } from './autoLink.ts';
import { isSize, presetBaseSize, SIZE_MATCH_TOL_MM, sameSize } from './bookSizes.ts';
import type { Extent, ImposeDetect, ImposeStats, ImposeStop, ImposeWarning } from './imposeCommand.ts';
import { type ImposeMethod, type ImposePreset, normalizePreset } from './preset.ts';
import { readRecord, readText } from './readValues.ts';

/** How files from watched folders are imposed by themselves, and what keeps one back for a person. */

/** Single sheets are copied, not imposed. */
export const KIND_METHOD: Readonly<Record<AutoKind, ImposeMethod | null>> = {
  perfect: 'perfect',
  saddle: 'saddle',
  spring: 'cutstack',
  single: null,
};

export const IMPOSE_AUTO_KEY = 'impose_auto';

export interface AutoSettings {
  watch: boolean;
  /** Empty: the folder into which customer intake sends. */
  folder: string;
  autoExport: boolean;
  /** Where single sheets go; empty: with the output of the default preset. */
  singleFolder: string;
}

export function normalizeAutoSettings(raw: unknown): AutoSettings {
  const { watch, folder, autoExport, singleFolder } = readRecord(raw);
  return {
    watch: watch === true,
    folder: readText(folder, '').trim(),
    autoExport: autoExport !== false,
    singleFolder: readText(singleFolder, '').trim(),
  };
}

/** Throws when the text is no record of customer intake. */
export function parseSidecar(text: string): Pick<ImposeSidecar, 'product' | 'intakeRef' | 'content' | 'receivedAt'> {
  const given: unknown = JSON.parse(text);
  const { v, product, intakeRef, content, receivedAt } = readRecord(given);
  if (v !== 1) throw new Error('unknown record');
  const textOrNull = (value: unknown) => (typeof value === 'string' ? value : null);
  const { contentCode, submitId, orderKey } = readRecord(intakeRef);
  const { sha256, size } = readRecord(content);
  return {
    product: readText(product, ''),
    intakeRef: {
      contentCode: textOrNull(contentCode),
      submitId: textOrNull(submitId),
      orderKey: textOrNull(orderKey),
    },
    content: typeof sha256 === 'string' && sha256 ? { sha256, size: Number(size) || 0 } : null,
    receivedAt: readText(receivedAt, ''),
  };
}

/** Within what two files of the same content are the same job. */
export interface DuplicateScope {
  source: 'intake' | 'folder';
  kind: string;
  /** Local date of arrival. */
  day: string;
  orderKey: string | null;
  submitId: string | null;
}

/** Customers may order the same file again: only one order, or one folder on one day, has it twice by mistake. */
export function sameDuplicateScope(
  current: DuplicateScope | null | undefined,
  earlier: DuplicateScope | null | undefined,
): boolean {
  if (!current || !earlier) return false;
  if (current.source !== 'intake') return sameText(current.kind, earlier.kind) && sameText(current.day, earlier.day);
  if (earlier.source !== 'intake') return false;
  if (current.orderKey && earlier.orderKey) return current.orderKey === earlier.orderKey;
  return sameText(current.submitId, earlier.submitId);
}

const sameText = (one: string | null, other: string | null) => Boolean(one) && one === other;

/** As in "2026-12-31"; empty for what is no time. */
export function localDay(at: Date | string | number): string {
  const time = new Date(at);
  if (Number.isNaN(time.getTime())) return '';
  const twoDigits = (number: number) => String(number).padStart(2, '0');
  return `${time.getFullYear()}-${twoDigits(time.getMonth() + 1)}-${twoDigits(time.getDate())}`;
}

export interface MatchSize extends Extent {
  size: string | null;
}

/** The size by which a preset is looked for: what is visible where no size was recognised. */
export function fileSizeForMatch(detect: Partial<ImposeDetect> | null | undefined): MatchSize | null {
  const base = detect?.base;
  if (!isSize(base)) return null;
  if (base.source !== 'fallback') return { w: base.w, h: base.h, size: base.size ?? null };
  const [w = 0, h = 0] = detect?.reason?.visible ?? [];
  return w > 0 && h > 0 ? { w, h, size: null } : null;
}

export type PickedPreset =
  { status: 'ok'; preset: ImposePreset } | { status: 'many'; presets: ImposePreset[] } | { status: 'none' | 'unknown' };

export function pickPresetFor(
  presets: readonly ImposePreset[] | null | undefined,
  kind: AutoKind,
  size: Extent | null | undefined,
): PickedPreset {
  if (!KIND_METHOD[kind]) return { status: 'none' };
  if (!size) return { status: 'unknown' };
  const found = presetsOfKind(presets, kind).filter((preset) => sameSize(presetBaseSize(preset), size));
  const [preset] = found;
  if (!preset) return { status: 'none' };
  return found.length === 1 ? { status: 'ok', preset } : { status: 'many', presets: found };
}

export function firstPresetOfKind(presets: readonly ImposePreset[] | null | undefined, kind: AutoKind) {
  return presetsOfKind(presets, kind)[0] ?? null;
}

function presetsOfKind(presets: readonly ImposePreset[] | null | undefined, kind: AutoKind): ImposePreset[] {
  const method = KIND_METHOD[kind];
  return (presets ?? []).filter((preset) => method && normalizePreset(preset).method === method);
}

/** What came of looking for a preset. */
export interface AutoSelect {
  /** "manual": a person has chosen one. */
  status: PickedPreset['status'] | 'manual';
  w: number | null;
  h: number | null;
  size: string | null;
  ms?: number;
  /** Where several suit. */
  count?: number;
  names?: string[];
}

const COVER_NAME = /표지|cover|表紙/i;
const COVER_MAX_PAGES = 4;
const SPINE_MAX_MM = 120;

export type CoverReason = 'pages' | 'spread' | 'name';

/** Why a file looks like a cover; those are printed in another way. */
export function coverReasons(file: {
  fileName: string;
  pages: number;
  size: Extent | null;
  presets: readonly ImposePreset[] | null | undefined;
  kind: AutoKind;
}): CoverReason[] {
  const { fileName, pages, size, presets, kind } = file;
  const isSpread = presetsOfKind(presets, kind)
    .map(presetBaseSize)
    .some(({ w, h }) => {
      const spine = size ? size.w - 2 * w : Number.NaN;
      const isAsHigh = Math.abs((size?.h ?? 0) - h) <= SIZE_MATCH_TOL_MM;
      return isAsHigh && spine >= -SIZE_MATCH_TOL_MM && spine <= SPINE_MAX_MM;
    });
  const reasons: Record<CoverReason, boolean> = {
    pages: pages > 0 && pages <= COVER_MAX_PAGES,
    spread: isSpread,
    name: COVER_NAME.test(fileName.normalize('NFC')),
  };
  return (['pages', 'spread', 'name'] as const).filter((reason) => reasons[reason]);
}

export const AUTO_HOLD_CODES = [
  'auto_no_preset',
  'auto_preset_many',
  'auto_scan',
  'auto_mixed',
  'auto_cover',
  'auto_duplicate',
  'auto_export_failed',
  'auto_replaced',
] as const;
export type AutoHoldCode = (typeof AUTO_HOLD_CODES)[number];

/** Notes to a person who looks on; a file that goes out by itself waits for one. */
export const AUTO_PROMOTE_CODES: readonly string[] = ['preset_size_mismatch', 'saddle_too_many'];

export function holdWarning(code: AutoHoldCode, kind: AutoKind | null, values: object = {}): ImposeWarning {
  return { code, level: 'review', pages: [], values: { kind, ...values } };
}

/** The engine's warnings, and what else a person should see before the file goes out. */
export function autoWarnings(
  warnings: readonly ImposeWarning[],
  run: {
    kind: AutoKind;
    select: AutoSelect | null;
    detect: Partial<ImposeDetect>;
    stats: Partial<ImposeStats>;
    stops: readonly Pick<ImposeStop, 'code'>[];
    fileName: string;
    presets: readonly ImposePreset[];
    duplicate: { at: string | null; name: string } | null;
  },
): ImposeWarning[] {
  const { kind, select, detect, stops, duplicate } = run;
  const pages = run.stats.pages ?? 0;
  const size = fileSizeForMatch(detect);
  const cover = coverReasons({ ...run, pages, size });
  const { w, h, size: name } = select?.w ? select : (size ?? { w: null, h: null, size: null });
  const unknownSize = { w: null, h: null, size: null };
  const isMixed = (detect.groups?.length ?? 0) > 1 && !stops.some(({ code }) => code.startsWith('mixed_'));
  const isScan = detect.scan === true || detect.reason?.scan === true;

  const holds = [
    // The spread of a cover has no preset of its size: it is held as a cover.
    select?.status === 'none' && !cover.includes('spread') && holdWarning('auto_no_preset', kind, { w, h, size: name }),
    select?.status === 'unknown' && stops.length === 0 && holdWarning('auto_no_preset', kind, unknownSize),
    select?.status === 'many' &&
      holdWarning('auto_preset_many', kind, {
        w: select.w,
        h: select.h,
        size: select.size,
        count: select.count ?? 0,
        names: (select.names ?? []).slice(0, 4),
      }),
    isMixed && holdWarning('auto_mixed', kind, { sizes: detect.groups!.length }),
    isScan && holdWarning('auto_scan', kind),
    cover.length > 0 && holdWarning('auto_cover', kind, { why: cover, pages }),
    duplicate && holdWarning('auto_duplicate', kind, { at: duplicate.at, name: duplicate.name }),
  ];
  // Another preset's size says nothing where none was found.
  const hasNoPreset = select?.status === 'none' || select?.status === 'many';
  return [
    ...warnings
      .filter(({ code }) => !(hasNoPreset && code === 'preset_size_mismatch'))
      .map((warning) => (AUTO_PROMOTE_CODES.includes(warning.code) ? promoted(warning) : warning)),
    ...holds.filter((hold): hold is ImposeWarning => Boolean(hold)),
  ];
}

function promoted(warning: ImposeWarning): ImposeWarning {
  return { ...warning, level: 'review', values: { ...warning.values, auto: true } };
}
