/** The engine commands that make a copy of a finished PDF for one use. The input stays as it is. */
export interface CopyCommands {
  /** Brings pages that are nearly of a standard size to exactly that. */
  print_normalize: {
    payload: { input: string; output: string; deadline_s: number };
    result: NormalizedCopy;
  };

  /** Turns text into paths, for who has none of its fonts. Each page looks as before, or keeps its text. */
  intake_outline: {
    payload: OutlineRequest | { probe: true };
    result: OutlinedCopy | OutlineProbe;
  };
}

export type PageSizeChange = 'trimmed' | 'fitted' | 'normalized';

/** Page lists count from 1 and read like `1-6,8`. */
export interface NormalizedCopy {
  /** The output exists only when it is `applied`. */
  status: 'applied' | 'not_needed' | 'failed';
  /** Why there is no copy; the other fields are missing then. */
  code?: string;
  pages?: number;
  /** By the name of the standard size that the pages of the copy have. */
  sizes?: Record<string, CountedPages>;
  /** Cut down to their size, scaled to it, or only described anew. */
  changed?: Record<PageSizeChange, number>;
  changed_pages?: Partial<Record<PageSizeChange, string>>;
  /** These are copied as they are; `sizes` counts them by millimetres as shown, such as `216x279`. */
  nonstandard?: CountedPages & { sizes: Record<string, number> };
  kept_reasons?: Record<string, CountedPages>;
  fit_scale?: { min: number; max: number };
  /** On the pages that changed. */
  annots?: { merged: number; dropped: number; kept: number };
  elapsed_ms: number;
}

export interface CountedPages {
  pages: string;
  count: number;
}

export interface OutlineRequest {
  input: string;
  output: string;
  deadline_s: number;
  /** A longer document is skipped. */
  max_pages?: number;
  /** Threads that compare pages; as many as the computer can bear where it is `auto`. */
  gate_workers?: 'auto' | number;
  /** Named in the copy as the program that wrote it. */
  producer?: string;
}

export interface OutlineProbe {
  status: 'probe';
  max_pages: number;
  /** How much time a document of any length gets at least. */
  deadline_s: number;
  /** The version of the second reader, where it is known, */
  pdfium?: string;
  /** and whether it works: without it no page can be compared. */
  pdfium_ok: boolean;
  pdfium_missing: string[];
}

/** What was not measured is missing. */
export interface OutlinedCopy {
  /** The output exists only when it is `created`, or `partial`: then some pages still have text. */
  status: 'created' | 'partial' | 'none' | 'skipped' | 'failed';
  code?: string;
  pages?: number;
  text_pages?: number;
  outlined?: number;
  text_left_pages?: number;
  /** How many pages kept their text, by the reason. */
  kept?: Record<string, number>;
  kept_pages?: { page: number; reason: string }[];
  kept_pages_total?: number;
  /** Pages whose pictures differed a little and were compared once more at 600 dots per inch, */
  gate_hires_checked?: number;
  /** and those of them that turned out to be alike. */
  gate_hires_passed?: number;
  /** Pages whose text is invisible: there was nothing to compare. */
  gate_skipped_tr3?: number;
  /** Pages that were compared letter by letter, and those that kept their text after it. */
  glyph_checked?: number;
  glyph_failed?: number;
  /** By the kind of what is odd about them. */
  glyph_notes?: Record<string, CountedGlyphs>;
  /** Fonts that the file lacks, and what was drawn instead. */
  substituted?: { from: string; to: string; rule: string }[];
  /** Pages that kept their text because half-transparent letters overlap. */
  tkoverlap_pages?: number;
  /** How many threads compared pages, and what it depended on. */
  gate_workers?: {
    n: number;
    why: string;
    avail_mb: number;
    est_mb: number;
    cpu: number;
    phys?: number;
    start_ms?: number;
    rounds?: number[];
  };
  /** Why work went on in one thread. */
  parallel_fallback?: { reason: string }[];
  parallel_memory_pages?: number;
  /** In bytes. */
  sizes?: { in: number; out?: number };
  elapsed_ms: number;
  /** Of the whole program, in megabytes. */
  peak_mb?: number;
  max_pages: number;
}

export interface CountedGlyphs {
  count: number;
  /** How often each occurs, by its code point: `U+302E`, or `?` where it has none. */
  unicode: Record<string, number>;
}
