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
