/** The engine commands that make a copy of a finished PDF for one use. The input stays as it is. */
export interface CopyCommands {
  /** Brings pages that are nearly of a standard size to exactly that. */
  print_normalize: {
    payload: { input: string; output: string; deadline_s: number };
    result: NormalizedCopy;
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
