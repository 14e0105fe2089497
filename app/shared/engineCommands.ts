import type { WatcherJobEvent } from './jobs.ts';

/**
 * The commands of the engine program: what each takes and what its result message carries.
 * The application's callers and the program itself take their types from here.
 */
export interface EngineCommands {
  /** Draws the first page as a PNG; a list of jobs gives one message a job, in the order they are done. */
  pdf_thumb: {
    payload: { pdf_path: string; output_path: string; width?: number } | { jobs: ThumbJob[]; width?: number };
    result: PageSize;
  };
  /** Writes one sheet: each item is a page of a PDF, drawn into its box. */
  creating_sheet_nest_pdf: {
    payload: SheetPdf;
    result: { output: string; count: number };
  };
  /**
   * Files what lands in a hot folder into job folders until it is ended. It sends no messages: each line of its
   * output is the plain JSON of a `WatcherEvent`.
   */
  watch_hotfolder: {
    payload: { hotfolder_path: string; work_path: string; allowed_exts: string[] };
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

/** One line of a hot-folder watcher. `totals` counts since the watcher's start, a summary since the last one. */
export type WatcherEvent = { totals: WatcherCounts } & (
  | { event: 'summary'; payload: { summary: WatcherCounts & { inbox_files: number } } }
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
  output_profile?: { path: string; description?: string } | null;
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

/** A command as it is sent: its name in `type`, beside its own fields. */
export type EnginePayload<Name extends EngineCommandName = EngineCommandName> = {
  [Each in Name]: { type: Each } & EngineCommands[Each]['payload'];
}[Name];

/** Stands before the JSON of every reply on the engine's standard output; other output is no reply. */
export const REPLY_MARK = 'PYMSG';

/** One reply line of the engine: a result when `ok` is there, else progress or news of one job. */
export interface EngineMessage {
  ok?: boolean;
  error?: string;
  job_id?: string;
  progress?: { phase: string; done: number; total: number };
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
