import type { FlipAxis, ImposeMethod, NumberPosition } from './preset.ts';

/**
 * The engine commands that lay the pages of a book out on press sheets. Lengths are millimetres, pages count from 1.
 * The engine answers codes and numbers; the words are the window's.
 */
export interface ImposeCommands {
  impose: {
    payload: ImposeRequest | SizeRequest | { probe: true };
    result: ImposeAnswer | Pick<ImposeAnswer, 'detect'> | { status: 'probe'; features: string[] };
  };

  /** A book of numbered pages that show which way is up. It is made once for each size. */
  impose_sample: {
    payload: {
      trim_w: number;
      trim_h: number;
      bleed: number;
      pages: number;
      cache_dir: string;
      font_path: string;
    };
    result: { output: string };
  };
}

export interface ImposeRequest {
  input: string;
  output: string;
  /** Where the layout is written, as JSON. */
  layout_path: string;
  preset: ImposeEnginePreset;
  /** By page number: what the user chose for a page that stopped an earlier run. */
  choices: Record<string, PageChoice>;
  /** The font of page numbers and file names. */
  font_path: string;
  /** Printed beside the marks where the preset asks for it. */
  file_label: string;
}

/** How large are the pages? Nothing is written. */
export interface SizeRequest extends Omit<ImposeRequest, 'output' | 'layout_path'> {
  no_output: true;
}

export interface ImposeEnginePreset {
  method: ImposeMethod;
  duplex: boolean;
  /** The left one of two cells is turned, so that the spines meet. */
  rotate1: boolean;
  flip_axis: FlipAxis;
  sheet: Extent;
  sheet_margin: number;
  cutstack: { auto: boolean; cols: number; rows: number; gap: number };
  saddle: {
    duplicate: boolean;
    blank_position: 'end' | 'before_back_cover';
    /** 0: never too many. */
    max_pages: number;
    creep: EngineCreep;
  };
  trim: Extent & { auto: boolean; bleed: number };
  numbers: {
    enabled: boolean;
    format: string;
    position: NumberPosition;
    /** What `margin_x` and `margin_y` were once. */
    margin: number;
    margin_x: number;
    margin_y: number;
    start_page: number;
    exclude: string;
    exclude_from_count: boolean;
    start: number;
    /** In points. */
    size: number;
  };
  marks: { crop: boolean; bleed: boolean; file_name: boolean };
  sheet_rotated: boolean;
  size_choice: SizeChoice | null;
  annots: AnnotsChoice;
}

export type EngineCreep =
  | { enabled: boolean; mode: 'thickness'; thickness_mm: number }
  | { enabled: boolean; mode: 'total'; thickness_mm: number; total_mm: number };

/** Pages of unknown size: as they are, centred in the preset's cell, or scaled to it. */
export const SIZE_CHOICES = ['original', 'center', 'fit'] as const;
export type SizeChoice = (typeof SIZE_CHOICES)[number];

export const ANNOTS_CHOICES = ['merge', 'drop'] as const;
export type AnnotsChoice = (typeof ANNOTS_CHOICES)[number];

/** For one page that is unlike the others. */
export const PAGE_CHOICES = ['rotate90', 'rotate', 'center', 'scale_up', 'scale_down', 'skip'] as const;
export type PageChoice = (typeof PAGE_CHOICES)[number];

export interface ImposeAnswer {
  /** Missing where a stop kept the book from being imposed. */
  output?: string;
  stats: ImposeStats;
  warnings: ImposeWarning[];
  stops: ImposeStop[];
  detect: ImposeDetect;
  /** Of a saddle-stitched book with creep, also when it has one sheet only. */
  creep?: CreepSummary;
  elapsed_ms: number;
}

export interface ImposeStats {
  sheets: number;
  /** Printed sides. */
  faces: number;
  /** Of the book. */
  pages: number;
  blanks: number;
  duplex: boolean;
}

export interface CreepSummary {
  max_shift_mm: number;
  [detail: string]: unknown;
}

/** "review": somebody has to confirm it before the export; "choice": what was chosen. */
export type WarningLevel = 'review' | 'info' | 'choice';

export interface ImposeWarning {
  code: string;
  /** Older answers leave it out. */
  level?: WarningLevel;
  pages?: number[];
  values?: Record<string, unknown>;
  /** Only a handling of the pages' size settles it; `values.choice` names it then. */
  needs_choice?: boolean;
  /** Between these the user can change. */
  options?: AnnotsChoice[];
  /** Positions in the layout's `sheets`. */
  faces?: number[];
}

/** Why nothing was written. */
export interface ImposeStop {
  code: string;
  /** Null where no single page is the reason. */
  page: number | null;
  /** What helps, the best first; "rotate_sheet" is for the whole job. */
  options: (PageChoice | 'rotate_sheet')[];
  values: Record<string, unknown>;
  faces?: number[];
}

/** How the size of the pages was found. */
export interface ImposeDetect {
  base: Extent & {
    /** The name of a standard size. */
    size?: string | null;
    /** "fallback": no size was recognised, the preset's stands in. */
    source: string;
    bleed?: number;
  };
  /** More than one: the book mixes sizes. */
  groups: (Extent & { pages: number[] })[];
  scan: boolean;
  reason: {
    code: 'trimbox' | 'standard' | 'standard_bleed' | 'preset_size' | 'preset' | 'fallback';
    visible: [width: number, height: number];
    trim?: [width: number, height: number];
    size?: string | null;
    bleed?: number;
    choice?: SizeChoice | null;
    /** 1 is 100 %. */
    scale?: number;
    scan?: boolean;
    mismatch?: boolean;
  };
}

/** What the window draws above the imposed PDF, whose page i + 1 is `sheets[i]`. The origin is at the top left. */
export interface ImposeLayout {
  method: ImposeMethod;
  duplex: boolean;
  flip_axis: FlipAxis;
  sheet: Extent;
  sheets: ImposeFace[];
  stops: ImposeStop[];
  warnings: ImposeWarning[];
  stats: ImposeStats;
  detect: ImposeDetect;
  pages: { index: number; visible_w: number; visible_h: number }[];
  creep?: CreepSummary;
}

export interface ImposeFace {
  /** Of the sheet, from 1: both of its sides have the same. */
  index: number;
  side: 'front' | 'back';
  cells: ImposeCell[];
  /** How far this sheet's pages are moved towards the spine. */
  creep?: number;
}

export interface ImposeCell extends Area {
  /** Null: a blank page. */
  page: number | null;
  /** Degrees; missing: upright. */
  rotate?: number;
  /** The edge at which the book is bound. */
  spine?: 'l' | 'r' | 't' | 'b';
  /** Where the visible page lands, */
  place?: Area;
  /** and what of it is shown, with bleed that the file holds outside of it. Missing for a page that stopped the run. */
  clip?: Area;
  /** The page is larger than its cell. */
  overflow?: boolean;
  problem?: boolean;
}

export interface Extent {
  w: number;
  h: number;
}

export interface Area extends Extent {
  x: number;
  y: number;
}
