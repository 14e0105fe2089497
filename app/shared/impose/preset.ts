import { oneOf } from '../oneOf.ts';
import { type Creep, normalizeCreep } from './creep.ts';
import type { Extent } from './imposeCommand.ts';
import { readNumber, readRecord, readText } from './readValues.ts';

/** One way of laying books out on press sheets. Lengths are millimetres, sizes of text points. */
export interface ImposePreset {
  /** Empty until it is saved for the first time. */
  id: string;
  name: string;
  builtin?: true;
  method: ImposeMethod;
  duplex: boolean;
  /** The left cell is turned, so that the spines lie in the middle of the sheet. */
  rotate1: boolean;
  /** How the sheet turns over for its back: it has to be as the printer does it. */
  flipAxis: FlipAxis;
  sheet: Extent;
  sheetMargin: number;
  /** `auto`: as many cells as there is room for. The gap comes on top of the bleed of both cells. */
  cutstack: { auto: boolean; cols: number; rows: number; gap: number };
  saddle: {
    duplicate: boolean;
    blankPosition: BlankPosition;
    /** A book of more pages gets a note that recommends perfect binding; 0: none does. */
    maxPages: number;
    creep: Creep;
  };
  /** `auto`: each file's own size counts, and this one where it can't be told. */
  trim: Extent & { auto: boolean; bleed: number };
  numbers: PageNumbers;
  marks: { crop: boolean; bleed: boolean; fileName: boolean };
  output: { namePattern: string; folder: string };
  /** ISO time of the last save. */
  updatedAt?: string;
}

export interface PageNumbers {
  enabled: boolean;
  /** "{page}" is the number, "{total}" that of the last page. */
  format: string;
  position: NumberPosition;
  /** From the trim line. */
  marginX: number;
  marginY: number;
  /** Pages without a number, such as "1, 3-4". */
  exclude: string;
  excludeFromCount: boolean;
  /** The pages before it have no number and don't count. */
  startPage: number;
  /** The number that it bears. */
  start: number;
  size: number;
}

/** The settings record of all presets. */
export interface ImposePresets {
  version: 1;
  presets: ImposePreset[];
  defaultId: string;
  /** The shop's own were damaged, and nobody has confirmed yet what took their place. */
  renewed?: true;
}

export const IMPOSE_PRESETS_KEY = 'impose_presets';

export const METHODS = ['perfect', 'saddle', 'cutstack'] as const;
export type ImposeMethod = (typeof METHODS)[number];

export const FLIP_AXES = ['vertical', 'horizontal'] as const;
export type FlipAxis = (typeof FLIP_AXES)[number];

export const BLANK_POSITIONS = ['end', 'before_back_cover'] as const;
export type BlankPosition = (typeof BLANK_POSITIONS)[number];

/** Outside is right on odd pages and left on even ones. */
export const NUMBER_POSITIONS = [
  'bottom-center',
  'bottom-outside',
  'bottom-inside',
  'top-center',
  'top-outside',
  'top-inside',
] as const;
export type NumberPosition = (typeof NUMBER_POSITIONS)[number];

export const SADDLE_MAX_PAGES = 80;

export const PAPER_SIZES = [
  { key: 'A3', w: 420, h: 297 },
  { key: 'SRA3', w: 450, h: 320 },
  { key: 'INDIGO_A3', w: 430, h: 305 },
  { key: 'PAL8', w: 390, h: 270 },
  { key: 'KUK4', w: 468, h: 318 },
] as const;

const DEFAULT_TEXT = {
  ko: {
    names: ['A4 무선 · Indigo A3', 'A4 중철 · A3', 'A5 중철 복제 · SRA3', '한권 재단 적재 2×2 · SRA3'],
    namePattern: '{원래 이름}_조판',
    folder: String.raw`C:\moxtrel_output\조판`,
  },
  en: {
    names: ['A4 perfect · Indigo A3', 'A4 saddle stitch · A3', 'A5 saddle ×2 · SRA3', 'Cut & stack 2×2 · SRA3'],
    namePattern: '{name}_imposed',
    folder: String.raw`C:\moxtrel_output\impose`,
  },
  ja: {
    names: ['A4 無線綴じ · Indigo A3', 'A4 中綴じ · A3', 'A5 中綴じ 2面 · SRA3', '断裁スタック 2×2 · SRA3'],
    namePattern: '{name}_面付け',
    folder: String.raw`C:\moxtrel_output\面付け`,
  },
} as const;

const defaultText = (language: string) => DEFAULT_TEXT[oneOf(['ko', 'en', 'ja'], language, 'ko')];

const DEFAULT_NUMBERS: PageNumbers = {
  enabled: false,
  format: '{page}',
  position: 'bottom-outside',
  marginX: 10,
  marginY: 10,
  exclude: '',
  excludeFromCount: false,
  startPage: 1,
  start: 1,
  size: 9,
};

export function baseDefaults(language = 'ko'): ImposePreset {
  const { namePattern, folder } = defaultText(language);
  return {
    id: '',
    name: '',
    method: 'perfect',
    duplex: true,
    rotate1: true,
    flipAxis: 'vertical',
    sheet: { w: 430, h: 305 },
    sheetMargin: 0,
    cutstack: { auto: false, cols: 2, rows: 1, gap: 0 },
    saddle: { duplicate: false, blankPosition: 'end', maxPages: SADDLE_MAX_PAGES, creep: normalizeCreep(undefined) },
    trim: { auto: true, w: 210, h: 297, bleed: 3 },
    numbers: { ...DEFAULT_NUMBERS },
    marks: { crop: true, bleed: true, fileName: false },
    output: { namePattern, folder },
  };
}

/** What a shop starts with. */
export function defaultPresets(language = 'ko'): ImposePreset[] {
  const a5 = { auto: true, w: 148, h: 210, bleed: 3 };
  const builtIns: Partial<ImposePreset>[] = [
    { id: 'builtin-perfect-a4' },
    {
      id: 'builtin-saddle-a4',
      method: 'saddle',
      sheet: { w: 420, h: 297 },
      numbers: { ...DEFAULT_NUMBERS, enabled: true, position: 'bottom-center' },
    },
    {
      id: 'builtin-saddle-a5-dup',
      method: 'saddle',
      sheet: { w: 320, h: 450 },
      saddle: { ...baseDefaults().saddle, duplicate: true },
      trim: a5,
    },
    {
      id: 'builtin-cutstack-a5',
      method: 'cutstack',
      sheet: { w: 320, h: 450 },
      cutstack: { auto: false, cols: 2, rows: 2, gap: 0 },
      trim: a5,
    },
  ];
  const { names } = defaultText(language);
  return builtIns.map((own, at) => ({ ...baseDefaults(language), name: names[at]!, builtin: true, ...own }));
}

/** A whole preset, whatever was stored or typed. */
export function normalizePreset(raw: unknown, language = 'ko'): ImposePreset {
  const usual = baseDefaults(language);
  const given = readRecord(raw);
  const [sheet, cutstack, saddle, trim, marks, output] = (
    ['sheet', 'cutstack', 'saddle', 'trim', 'marks', 'output'] as const
  ).map((part) => readRecord(given[part])) as [Given, Given, Given, Given, Given, Given];
  return {
    id: readText(given['id'], ''),
    name: readText(given['name'], '').slice(0, 80),
    ...(given['builtin'] ? { builtin: true } : {}),
    method: oneOf(METHODS, given['method'], usual.method),
    duplex: readFlag(given['duplex'], usual.duplex),
    rotate1: readFlag(given['rotate1'], usual.rotate1),
    flipAxis: oneOf(FLIP_AXES, given['flipAxis'], usual.flipAxis),
    sheet: { w: readNumber(sheet['w'], usual.sheet.w, 10, 3000), h: readNumber(sheet['h'], usual.sheet.h, 10, 3000) },
    sheetMargin: readNumber(given['sheetMargin'], usual.sheetMargin, 0, 100),
    cutstack: {
      auto: readFlag(cutstack['auto'], usual.cutstack.auto),
      cols: readWhole(cutstack['cols'], usual.cutstack.cols, 1, 20),
      rows: readWhole(cutstack['rows'], usual.cutstack.rows, 1, 20),
      gap: readNumber(cutstack['gap'], usual.cutstack.gap, 0, 100),
    },
    saddle: {
      duplicate: readFlag(saddle['duplicate'], usual.saddle.duplicate),
      blankPosition: oneOf(BLANK_POSITIONS, saddle['blankPosition'], usual.saddle.blankPosition),
      maxPages: readWhole(saddle['maxPages'], usual.saddle.maxPages, 0, 2000),
      creep: normalizeCreep(saddle['creep']),
    },
    trim: {
      auto: readFlag(trim['auto'], usual.trim.auto),
      w: readNumber(trim['w'], usual.trim.w, 10, 2000),
      h: readNumber(trim['h'], usual.trim.h, 10, 2000),
      bleed: readNumber(trim['bleed'], usual.trim.bleed, 0, 10),
    },
    numbers: normalizeNumbers(given['numbers']),
    marks: {
      crop: readFlag(marks['crop'], usual.marks.crop),
      bleed: readFlag(marks['bleed'], usual.marks.bleed),
      fileName: readFlag(marks['fileName'], usual.marks.fileName),
    },
    output: {
      namePattern: readText(output['namePattern'], usual.output.namePattern).slice(0, 120) || usual.output.namePattern,
      folder: readText(output['folder'], usual.output.folder).slice(0, 400),
    },
    ...(given['updatedAt'] ? { updatedAt: String(given['updatedAt']) } : {}),
  };
}

/** Older records have one `margin` for both directions. */
export function normalizeNumbers(raw: unknown, otherwise: PageNumbers = DEFAULT_NUMBERS): PageNumbers {
  const given = readRecord(raw);
  return {
    enabled: readFlag(given['enabled'], otherwise.enabled),
    format: readText(given['format'], otherwise.format).slice(0, 60) || '{page}',
    position: oneOf(NUMBER_POSITIONS, given['position'], otherwise.position),
    marginX: readNumber(given['marginX'] ?? given['margin'] ?? undefined, otherwise.marginX, 0, 100),
    marginY: readNumber(given['marginY'] ?? given['margin'] ?? undefined, otherwise.marginY, 0, 100),
    exclude: readText(given['exclude'], '').slice(0, 200),
    excludeFromCount: readFlag(given['excludeFromCount'], otherwise.excludeFromCount),
    startPage: readWhole(given['startPage'], otherwise.startPage, 1, 99_999),
    start: readWhole(given['start'], otherwise.start, 0, 99_999),
    size: readNumber(given['size'], otherwise.size, 4, 36),
  };
}

type Given = Record<string, unknown>;

const readFlag = (value: unknown, otherwise: boolean) => (typeof value === 'boolean' ? value : otherwise);

const readWhole = (value: unknown, otherwise: number, lowest: number, highest: number) =>
  Math.round(readNumber(value, otherwise, lowest, highest));
