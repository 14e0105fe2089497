import type { ImposeCommands } from './impose/imposeCommand.ts';
import type { CopyCommands } from './intake/copyCommands.ts';
import type { FixCommands } from './intake/fixCommands.ts';
import type { FontfixCommand } from './intake/fontfixCommand.ts';
import type { InspectCommand } from './intake/inspectCommand.ts';
import type { ReceivingCommands } from './intake/receivingCommands.ts';
import type { Spot2cmykCommand } from './intake/spot2cmykCommand.ts';
import type { WatcherJobEvent } from './jobs.ts';
import type { StickerCommands } from './sticker/stickerCommands.ts';

/**
 * The commands of the engine program: what each takes and what its result message carries.
 * The application's callers and the program itself take their types from here.
 */
export interface EngineCommands
  extends StickerCommands,
    InspectCommand,
    FixCommands,
    FontfixCommand,
    Spot2cmykCommand,
    CopyCommands,
    ReceivingCommands,
    ImposeCommands {
  /** Draws the first page as a PNG; a list of jobs gives one message a job, in the order they are done. */
  pdf_thumb: {
    payload: { pdf_path: string; output_path: string; width?: number } | { jobs: ThumbJob[]; width?: number };
    result: PageSize & {
      /** Names of fonts that the page uses and the file does not hold. */
      fonts_missing?: string[];
    };
  };
  /** Writes one sheet: each item is a page of a PDF, drawn into its box. */
  creating_sheet_nest_pdf: {
    payload: SheetPdf;
    result: { output: string; count: number };
  };
  /**
   * Writes `nested.pdf` into the folder of a nesting job: the parts' own pages where `<process id>_final.svg` has
   * their outlines. `count` is the number of copies.
   */
  creating_nest_pdf: {
    payload: NestPdf;
    result: { output: string; count: number; fonts_missing?: string[] };
  };
  /** Gives a sheet's cut lines one ink, above all else. `count` is their number. */
  add_spot_color: {
    payload: {
      input: string;
      /** May be the same file. */
      output: string;
      /** The layer that holds the cut lines. */
      layer_name: string;
      /** All that the shop has named, where there are several. */
      layer_names?: string[];
      spot_name: string;
      /** What shows where the ink is not known: "0,1,0,0". */
      cmyk_values: string;
      tint: number;
    };
    result: { output: string; count: number };
  };
  /** Makes of a nested sheet of stickers the file that is printed and cut. */
  sticker_production_pdf: {
    payload: StickerProductionPdf & { input: string; output: string; output_profile: OutputProfile | null };
    result: { output: string };
  };
  /**
   * Files what lands in a hot folder into job folders until it is ended. It sends no messages: each line of its
   * output is the plain JSON of a `WatcherEvent`.
   */
  watch_hotfolder: {
    payload: {
      hotfolder_path: string;
      /** The hot folder until now: files that wait there at the start are still taken in, later ones are not. */
      left_path?: string;
      work_path: string;
      allowed_exts: string[];
    };
    result: never;
  };
  /**
   * Writes the cut line of one PDF, or of every queued part that has none yet: one message a part, and at the end
   * one with the `job_id` "complete". A part that fails does not make the run fail.
   */
  pdf_to_svg: {
    payload: CutLineSearch & ({ hotfolder_dir: string } | { input: string; output: string });
    result: { cutline_source: CutLineSource };
  };
  /** Makes the outline that nesting places from each cut line: one message a file, `{ filename, ok, error }`. */
  simplify_path: {
    payload: OutlineSettings;
    result: never;
  };
  /** The same with fixed growth and tolerances in nesting units. */
  convert_pdf_svg_flatten: {
    payload: {
      hotfolder: string;
      tol_flat: number;
      rdp_eps: number;
      rdp_eps_curve: number;
      min_seg: number;
      decimals: number;
      offset: number;
    };
    result: never;
  };
  /** Measures the first page as readers show it. */
  extract_pdf_dims: {
    payload: { pdf_path: string };
    result: { width_mm: number; height_mm: number; page_count: number };
  };
}

export interface CutLineSearch {
  /** Nesting units per point. */
  ratio: number;
  /** Names of the layers or spot colours that hold the cut line, joined with commas. */
  layer: string;
  /** The ink that cut lines get on the sheet: a part may bring it along. */
  spot_name?: string;
  /** What the shop calls cuts that leave the backing whole; a usual name is no other cut line's then. */
  kiss_name?: string;
  /** Into what box of pixels viewers fit the drawing: "600x400". */
  size?: string;
  /** Where no such layer or colour is, the outline of what the page shows serves as the cut line. */
  fallback_image_area?: boolean;
  image_area_dpi?: number;
}

/** `layer` stands for spot colours too. */
export type CutLineSource = 'layer' | 'image_area';

/** Lengths are in nesting units. */
export interface OutlineSettings {
  /** The work folder. */
  hotfolder: string;
  /** Into how many lines a curve is divided. */
  bezier_samples: number;
  /** How far the outline may lie from the cut line after points have been left out. */
  line_epsilon: number;
  /** How far the outline is grown, at least. */
  offset_px: number;
  /** The share of the outline's greatest deviation by which it is grown, if that is more. */
  offset_k: number;
  offset_adaptive: boolean;
}

/**
 * One line of a hot-folder watcher. `totals` counts since the watcher's start, a summary since the last one. Its
 * `folder_error` is the system's code for why no file of the hot folder can be taken, such as ENOENT or ENOSPC.
 */
export type WatcherEvent = { totals: WatcherCounts } & (
  | { event: 'summary'; payload: { summary: WatcherCounts & { inbox_files: number; folder_error?: string } } }
  /** The file stays where it is. It is tried again, and when that works its job is reported. */
  | { event: 'retry_exhausted'; payload: { file: string; error: string } }
  /** The file has been moved to the folder `bins`. */
  | { event: 'unsupported_type'; payload: { file: string } }
  | (WatcherJobEvent & { event: 'queued' })
);

export interface WatcherCounts {
  files_seen: number;
  files_enqueued: number;
  moved_to_bins: number;
  errors: number;
}

export interface ThumbJob {
  job_id: string;
  pdf_path: string;
  output_path: string;
}

export interface PageSize {
  page_width_pt: number;
  page_height_pt: number;
}

/** Lengths are in millimetres, positions are measured from the sheet's top-left corner. */
export interface SheetPdf {
  items: SheetItem[];
  output_path: string;
  sheet_w_mm: number;
  sheet_h_mm: number;
  register_mark?: RegisterMark | null;
  white_under?: WhiteUnder | null;
  /** The colour profile of the press, named in the PDF. */
  output_profile?: OutputProfile | null;
  /** For sheets of stickers, which are cut by what they print. */
  production?: StickerProductionPdf;
}

export interface OutputProfile {
  path: string;
  sha256?: string;
  description?: string;
}

/** How a sheet of stickers names its layers and draws its cut lines. */
export interface StickerProductionPdf {
  die_name: string;
  kiss_name: string;
  /** A spot colour that overprints, or CMYK that does not. */
  cut_mode: 'spot' | 'cmyk';
  include_kiss: boolean;
  layer_names: { register: string; image: string };
  srgb_profile_path: string;
  title: string;
}

/** Lengths are in millimetres. */
export interface NestPdf {
  /** Names the folder of the job. */
  process_id: string;
  /** The work folder. */
  hotfolder: string;
  /** Nesting units per point. */
  ratio: number;
  padding?: number;
  is_mark: boolean;
  /** From the sheet's edge to the edge of a round mark. */
  mark_margin: number;
  mark_radius: number;
  /** Of the smaller mark, which stands at the lower right: it tells how the sheet lies. */
  mark_radius2?: number;
  mark_type?: 'circle' | 'L';
  mark_l_length?: number;
  mark_l_line_width?: number;
  mark_l_margin?: number;
  /** Where turned outlines begin on their pages. The parts' outline files say the same. */
  offsets?: unknown[];
  /** Splits the sheet into a print PDF and a cut PDF. */
  finalize?: FinishedCut;
}

/** The keyring settings, as far as finished sheets depend on them. */
export interface FinishedCut {
  cutlineNames?: string[];
  cutline1?: string;
  cutline2?: string;
  cutline3?: string;
  /** "hairline" when it says nothing else. */
  cutWidthMode?: 'custom' | 'original' | 'hairline';
  cutWidthMm?: number;
  cutRgb?: Rgb;
  cutPdfMarkMode?: 'none' | 'outline' | 'trotec';
  cutPdfMarkRgb?: Rgb;
  whiteUnderEnabled?: boolean;
  whiteUnderSize?: number;
  whiteUnderSpotName?: string;
  whiteUnderOverprint?: boolean;
  outputProfile: OutputProfile;
  srgbProfilePath: string;
}

/** Each from 0 to 255. */
export interface Rgb {
  r: number;
  g: number;
  b: number;
}

/** What a shop should know about a cut PDF before it goes to the laser. */
export interface CutWarning {
  code: 'cut_width_zero' | 'cut_width_over' | 'cut_near_duplicate' | 'cut_order_excluded' | 'cut_mark_color_conflict';
  count: number;
  max_mm?: number;
}

export interface SheetItem {
  folder: string;
  file: string;
  /** Counted from 0. */
  page?: number;
  x: number;
  y: number;
  /** The size as placed: a turned item has its page's width here as its height. */
  w: number;
  h: number;
  rot?: 0 | 90;
  /** Says the same as a `rot` of 90. */
  rotated?: boolean;
}

export type MarkPosition = 'tl' | 'tr' | 'bl' | 'br' | 'tc' | 'bc' | 'lc' | 'rc';

/** The marks by which a cutter finds the print: round ones at the edges, or an L in each corner. */
export interface RegisterMark {
  enabled: boolean;
  type?: 'circle' | 'L';
  diameter?: number;
  /** Of the round mark at the lower right, where it is another one: it tells how the sheet lies. */
  orientationDiameter?: number;
  /** From the sheet's edge to the edge of a round mark. */
  margin?: number;
  lLength?: number;
  lLineWidth?: number;
  /** From the sheet's edge to the middle of the line. */
  lMargin?: number;
  positions?: Partial<Record<MarkPosition, boolean>>;
}

/** A disc of white ink under each round mark, so that it can be read on clear material. */
export interface WhiteUnder {
  enabled: boolean;
  /** Diameter. */
  size?: number;
  spotName?: string;
  overprint?: boolean;
}

export type EngineCommandName = keyof EngineCommands;

/**
 * "daemon": in the engine's long-lived process, which is there already, but does one thing after the other. "process": in
 * one of its own, since it may take minutes, or is ended before its time.
 */
export const RUNS_IN: { readonly [Name in EngineCommandName]: 'daemon' | 'process' } = {
  add_spot_color: 'daemon',
  convert_pdf_svg_flatten: 'process',
  creating_cutting_line: 'process',
  creating_nest_pdf: 'daemon',
  creating_sheet_nest_pdf: 'daemon',
  extract_pdf_dims: 'daemon',
  impose: 'process',
  impose_sample: 'process',
  intake_doubira: 'daemon',
  intake_fontfix: 'process',
  intake_inspect: 'process',
  intake_outline: 'process',
  intake_spot2cmyk: 'process',
  intake_structfix: 'process',
  intake_unzip: 'process',
  pdf_thumb: 'daemon',
  pdf_to_svg: 'process',
  print_normalize: 'process',
  remove_background_image_bulk: 'process',
  simplify_path: 'process',
  sticker_full_pipeline: 'process',
  sticker_production_pdf: 'daemon',
  sticker_resize_diecut: 'daemon',
  watch_hotfolder: 'process',
};

/** A command as it is sent: its name in `type`, beside its own fields. */
export type EnginePayload<Name extends EngineCommandName = EngineCommandName> = {
  [Each in Name]: { type: Each } & EngineCommands[Each]['payload'];
}[Name];

/** Stands before the JSON of every reply on the engine's standard output; other output is no reply. */
export const REPLY_MARK = 'PYMSG';

/** How far a long command is. */
export interface EngineProgress {
  progress: true;
  phase: string;
  done: number;
  total: number;
}

/** One reply line of the engine: a result when `ok` is there, else progress or news of one job. */
export interface EngineMessage extends Partial<EngineProgress> {
  ok?: boolean;
  error?: string;
  job_id?: string;
  req_id?: string;
  _daemon?: 'ready';
  _done?: boolean;
  exit_code?: number;
  [field: string]: unknown;
}

/** The message in a line of the engine's output, or null when the line holds none. */
export function readReply(line: string): EngineMessage | null {
  const mark = line.indexOf(REPLY_MARK);
  if (mark < 0) return null;
  try {
    const message: unknown = JSON.parse(line.slice(mark + REPLY_MARK.length));
    return typeof message === 'object' ? (message as EngineMessage | null) : null;
  } catch {
    return null; // Other output that happens to hold the mark.
  }
}
