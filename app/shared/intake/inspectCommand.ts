import type { ReferencePlace } from './fixCommands.ts';

/** The engine command that looks at a customer's PDF before anything is done with it. */
export interface InspectCommand {
  /**
   * Answers an `Inspection` also when the file cannot be read: what is wrong with it is a finding. Two earlier ones
   * with `partial` arrive on the way, for the case that the process is ended before its time.
   */
  intake_inspect: {
    payload: {
      input: string;
      /** The answer is there after so many seconds, whatever the file is. */
      deadline_s: number;
      /** How long the check of every single object may take. */
      deep_check_s: number;
    };
    result: Inspection;
  };
}

export interface Inspection {
  /** The level of the gravest finding; findings for information leave it at "ok". */
  verdict: 'ok' | 'caution' | 'danger';
  findings: Finding[];
  info: InspectionInfo;
  structure?: StructureCheck;
  page_boxes?: PageBoxes;
  page_sizes?: PageSizes;
  /** Every font that a page names. */
  fonts?: { embedded: boolean; identity: boolean; to_unicode: boolean }[];
  hidden_text?: {
    found: boolean;
    sampled_pages: number;
    pages_with_invisible_text: number[];
    ocr_fonts: string[];
  };
  partial?: true;
  /** How far a partial answer got. With "before_deep" only pictures and the whole structure are left to check. */
  stage?: 'pages' | 'before_deep';
}

export interface InspectionInfo {
  /** Counted page by page, since the number that a file states may be wrong. */
  pages?: number;
  /** What the second reader makes of the file. */
  pdfium_pages?: number;
  file_size: number;
  elapsed_ms: number;
  phases_ms: Partial<Record<InspectPhase, number>>;
  engine: { moxtrel_tool: string | null; pdfium: string | null; moxtrel_tool_build: string | null };
}

export interface StructureCheck {
  /** "killed": the application ended the engine before it. */
  deep_check: 'done' | 'timeout' | 'skipped' | 'killed';
  /** How often the first reader had to mend something before it could open the file. */
  open_warnings: number;
  benign_repairs: number;
  images: ImageCheck;
}

export interface ImageCheck {
  total: number;
  checked: number;
  /** Their kind cannot be checked; `unsupported` counts them by filter. */
  unchecked: number;
  unsupported: Record<string, number>;
  /** There was no time for them. */
  not_reached: number;
  /** Why the first of the unchecked was left out. */
  sample_reason?: string;
}

/** Lengths are in millimetres, as the page is shown. */
export interface PageBoxes {
  pages: number;
  groups: PageBoxGroup[];
  groups_truncated: boolean;
  /** The pages beyond the listed groups. */
  rest?: {
    count: number;
    short_min: number;
    short_max: number;
    long_min: number;
    long_max: number;
    trim_any: boolean;
  };
}

export interface PageBoxGroup {
  w: number;
  h: number;
  /** The size of the trimmed page; else of the visible one. */
  trim: boolean;
  count: number;
  pages: [first: number, last: number][];
}

/** The most frequent size first, in whole millimetres. */
export interface PageSizes {
  kinds: number;
  top: [width: number, height: number, pages: number][];
}

/** What is checked, step by step. The report and the screens have a text for each. */
export type InspectPhase =
  | 'open'
  | 'pages'
  | 'page_sizes'
  | 'content_streams'
  | 'fonts'
  | 'font_types'
  | 'type3_shared'
  | 'type3_rgb'
  | 'hidden_text'
  | 'spots'
  | 'hidden_layers'
  | 'printer_marks'
  | 'print_annots'
  | 'diagnostics'
  | 'page_refs'
  | 'ai_native'
  | 'images'
  | 'deep_check';

/** Those of which the report can tell that they are not complete. */
export type ReportedPhase =
  | Exclude<InspectPhase, 'open' | 'pages' | 'deep_check'>
  /** Whether both readers find as many pages. */
  | 'page_count';

/** One row for each code: its level or levels, and its own fields. */
interface Findings {
  // The file cannot be printed whole.
  not_pdf: { level: 'danger'; zero_filled: boolean; size: number };
  open_failed: { level: 'danger'; engine: 'mupdf' | 'pdfium'; error: string };
  encrypted: { level: 'danger'; kind: 'open' } | { level: 'caution'; kind: 'permissions' };
  page_load_failed: {
    level: 'danger';
    pages: number[];
    /** "content": the pages are there, but the data of what they show is damaged. */
    cause?: 'content';
    content_pages?: number[];
    damage?: ContentDamage[];
  };
  /** The counts of the first and of the second reader. */
  page_count_mismatch: { level: 'danger'; qpdf: number; pdfium: number };
  image_missing: { level: 'danger' } & DamagedImages;
  ai_no_pdf_content: { level: 'danger' };
  ai_legacy_format: { level: 'danger'; creator_version: string | null };

  // It can be printed, but somebody should have a look, or a fix mends it.
  image_damage: { level: 'caution'; max_missing_pct?: number } & DamagedImages;
  structure_repaired: { level: 'caution'; warnings: number; deep_problems: number };
  content_tail_cut: { level: 'caution'; pages: number[] };
  orphan_page_ref: { level: 'caution' } & OrphanReferences;
  hidden_layer_content: {
    level: 'caution';
    count: number;
    layers: string[];
    uses: number;
    /** Some are hidden by a rule over several layers. */
    complex: boolean;
  } & PageList;
  print_annots: {
    level: 'caution';
    count: number;
    page_count: number;
    subtypes: string[];
    /** Rectangles that cover something. */
    white_boxes: number;
    widgets: number;
    widget_page_count: number;
    widget_pages: number[];
    widget_pages_truncated?: true;
  } & PageList;
  type3_fonts: { level: 'caution'; dicts: number; glyphs: number } & FontsOnPages;
  type3_rgb_text: { level: 'caution'; count: number; colors: { rgb: number[]; uses: number }[] } & PageList;
  fonts_not_embedded: { level: 'caution'; fonts: { name: string; forms: string[]; identity: boolean }[] };
  /** The font's program is of another kind than its dictionary says; `affected` characters may show as others. */
  font_type_mismatch: {
    level: 'info' | 'caution';
    fonts: { name: string; affected: number; examples: string[]; hidden_only: boolean }[];
  };
  spot_blend_risk: { level: 'caution'; spots: string[]; blend_modes: string[]; overprint: boolean };
  mixed_page_sizes: { level: 'caution' } & PageSizes;
  ai_no_pdf_content_suspect: { level: 'caution'; pages: number[] };
  inspect_incomplete: { level: 'caution'; phases: ReportedPhase[] };

  // Good to know.
  orphan_page_ref_minor: { level: 'info' } & OrphanReferences;
  orphan_pages: { level: 'info'; orphans: number };
  type3_shared: { level: 'info'; fonts: number; copies: number } & PageList;
  type3_shared_form: { level: 'info'; fonts: number } & PageList;
  image_damage_minor: { level: 'info'; count: number; pages: number[] };
  image_damage_unused: { level: 'info'; count: number };
  unused_font_refs: { level: 'info'; names: string[]; count: number };
  hidden_text: { level: 'info' };
  benign_repairs: {
    level: 'info';
    count: number;
    kinds: { kind: string; label: string; count: number; pages: number[] }[];
  };
  illustrator_native: {
    level: 'info';
    present: true;
    format_version: string | null;
    creator_version: string | null;
    private_bytes: number;
  };
  apple_truetype_header: { level: 'info' } & FontsOnPages;
  apple_system_fonts: { level: 'info' } & FontsOnPages;
  spot_colors: { level: 'info'; spots: string[]; excluded: string[] };
  printer_marks_layer: { level: 'info'; pages: number[] };
}

export type FindingCode = keyof Findings;

export type Finding<Code extends FindingCode = FindingCode> = {
  [Each in Code]: { code: Each } & Findings[Each];
}[Code];

/**
 * "undecodable": nothing comes out of the packed data; "corrupt": unpacking breaks on the way; "truncated": the data
 * ends on the way; "checksum": all comes out, but not what was put in.
 */
export type ContentDamage = 'truncated' | 'checksum' | 'undecodable' | 'corrupt';

/** A long list is cut. */
export interface PageList {
  pages: number[];
  pages_truncated?: true;
}

interface FontsOnPages extends PageList {
  /** Of different names. */
  count: number;
  fonts: string[];
  page_count: number;
}

/** What refers to pages that are in the file, but no longer among its pages. */
export interface OrphanReferences {
  orphans: number;
  referenced: number;
  ref_count: number;
  refs: { where: ReferencePlace; count: number; pages?: number[] }[];
}

interface DamagedImages {
  count: number;
  pages: number[];
  /** The first of them. */
  images: DamagedImage[];
}

export interface DamagedImage {
  /** Number and generation: "17 0". */
  obj: string;
  filter: string;
  /** "missing": nearly nothing of it can be decoded. */
  grade: 'missing' | 'partial' | 'unknown';
  /** How much is missing, from the bottom up. */
  missing_pct?: number;
  pages: number[];
  /** "unknown": the content that may draw it could not be read. */
  use: 'drawn' | 'unknown';
}
