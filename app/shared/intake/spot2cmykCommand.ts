import type { FixOutcome, PdfToFix } from './fixCommands.ts';

export interface Spot2cmykCommand {
  /** Turns spot colours, and the RGB of letters that are drawings, into process colours. */
  intake_spot2cmyk: {
    payload: PdfToFix & {
      spot: boolean;
      /** Left out: those letters stay as they are. */
      type3_rgb?: Type3RgbOptions;
    };
    result: FixOutcome & ColourFixes;
  };
}

export interface Type3RgbOptions {
  /** None: the colours are converted by a formula. */
  profile: { path: string; sha256: string; description: string } | null;
  srgb_path: string | null;
  /** Why there is none, and which one was chosen. */
  profile_issue?: ProfileIssue;
  profile_selected?: string;
}

export type ProfileIssue = 'none' | 'missing' | 'sha_mismatch' | 'invalid' | 'load_failed' | 'error';

export interface ColourFixes {
  /** False: only letters were to be converted. */
  spot_on?: boolean;
  converted: { name: string; cmyk: number[]; uses: number; process_only: boolean }[];
  /** Inks that are no colours: cut lines, foil, white. */
  excluded: string[];
  skipped: { name: string; reason: string }[];
  images: number;
  shadings: number;
  warnings: string[];
  type3_rgb?: Type3RgbFix;
}

/** Letters that are drawings, painted in RGB. */
export interface Type3RgbFix {
  status: 'applied' | 'none' | 'failed';
  code?: 'render_mismatch' | 'timeout' | 'unfixable';
  reason?: string;
  found: number;
  fixed: number;
  unfixed: number;
  replaced?: number;
  inserted?: number;
  pages: number[];
  method?: 'icc' | 'approx';
  profile?: string;
  profile_issue?: ProfileIssue;
  profile_selected?: string;
  colors: { rgb: number[]; cmyk: number[]; uses: number }[];
  gate?: { ok: boolean; reason?: string };
}
