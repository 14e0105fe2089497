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
  /** Of the shop's press. None: the colours are those of an ordinary one. */
  profile: { path: string; sha256: string; description: string } | null;
  /** For engines that have no sRGB profile of their own. */
  srgb_path: string | null;
  /** Why there is none, and which one was chosen. */
  profile_issue?: ProfileIssue;
  profile_selected?: string;
}

export type ProfileIssue = 'none' | 'missing' | 'sha_mismatch' | 'invalid' | 'load_failed' | 'error';

export interface ColourFixes {
  /** False: only letters were to be converted. */
  spot_on?: boolean;
  converted: ConvertedSpot[];
  /** Inks that are no colours: cut lines, foil, white. */
  excluded: string[];
  skipped: { name: string; reason: string }[];
  images: number;
  shadings: number;
  warnings: string[];
  type3_rgb?: Type3RgbFix;
}

export interface ConvertedSpot {
  name: string;
  /** Of the full tint, in per cent. */
  cmyk: number[];
  /** How often something is painted with it. */
  uses: number;
  /** Only process inks, which had been named like spot colours. */
  process_only: boolean;
}

/** Letters that are drawings, painted in RGB. Colours go from 0 to 1. */
export interface Type3RgbFix {
  status: 'applied' | 'none' | 'failed';
  code?: 'render_mismatch' | 'timeout' | 'unfixable';
  reason?: string;
  /** Places where text is shown; after letters have become plain drawings, each of them. */
  found: number;
  fixed: number;
  /** In forms that are drawn in several colours. */
  unfixed: number;
  /** Colours that only letters had, and those that were set for a letter between others. */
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
