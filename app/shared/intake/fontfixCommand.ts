import type { FixOutcome, PdfToFix } from './fixCommands.ts';

export interface FontfixCommand {
  /** Embeds missing fonts and corrects wrongly declared ones. `partial`: some could not be mended. */
  intake_fontfix: {
    payload: PdfToFix & {
      /** The fonts that the application brings. */
      fonts_dir: string;
      /** Where the list of this computer's fonts is kept from run to run. */
      font_index_cache: string;
    };
    result: FixOutcome & FontFixes;
  };
}

/** By what a font was mended: this computer's own font, one that looks like it, or only its declared type. */
export type FontRule = 'pc' | 'liberation' | 'noto' | 'type_fix';

export interface FontFixes {
  counts: Record<FontRule | 'unfixed', number>;
  /** Visible text may look different from before. */
  substituted: boolean;
  dicts: FontFix[];
  /** This computer's fonts made the first try fail; it was repeated without them. */
  retried_without_pc?: true;
  first_code?: string;
  direct_unfixed?: number;
  /** False: not all of this computer's fonts could be listed in time. */
  font_index_complete?: boolean;
}

/** One font dictionary of the file. */
export interface FontFix {
  name: string;
  form: string;
  status: 'fixed' | 'skipped' | 'failed';
  rule?: FontRule;
  /** The font that took its place. */
  font?: string;
  /** In Korean, for the report. */
  reason?: string;
  /** No text is set in it, */
  unused?: boolean;
  /** or only text that nobody sees. */
  hidden_only?: boolean;
  glyphs?: number;
  /** Characters that another program would show wrongly, and some of them. */
  affected?: number;
  examples?: string[];
  /** Characters that no font has. */
  missing?: number;
  /** Characters that stay empty. */
  notdef?: number;
  notdef_examples?: string[];
  /** A: the font program stays as it is; B: it was made anew as TrueType, true to `tolerance`. */
  method?: 'A' | 'B';
  tolerance?: string;
  pc_ext?: string;
  pc_failed?: boolean;
  pc_fail?: string;
  pc_note?: string;
  symbol?: boolean;
}
