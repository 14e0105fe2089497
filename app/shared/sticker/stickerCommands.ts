import type { defaultCutLineOption } from '../mediator/defaultOptions.ts';

/** The engine commands that turn pictures into stickers. Colours are in per cent. */
export interface StickerCommands {
  /**
   * Takes the background off each picture and draws its cut lines. Two messages a part, `StickerReply`: the second one
   * only when its background is off.
   */
  sticker_full_pipeline: {
    payload: PicturesToCutOut & {
      model: string;
      cutline_option: CutLineOption;
      kiss_cut_option: KissCutOption;
      /** The colour profile of the press; left out: none is named in the PDF. */
      iccFilePath?: string;
      sRGBPath: string;
    };
    result: never;
  };
  /** The first half of the same: one message a part, `{ job_id, ok }`. */
  remove_background_image_bulk: {
    payload: PicturesToCutOut & { model?: string };
    result: never;
  };
  /** The second half: one message a part, `{ job_id, ok }`. */
  creating_cutting_line: {
    payload: {
      hotfolder: string;
      jobs: { job_id: string }[];
      option: CutLineOption;
      iccFilePath?: string;
      sRGBPath: string;
    };
    result: never;
  };
  /** Gives a finished sticker a rectangle as its die-cut line; the picture stays in the middle, at its size. */
  sticker_resize_diecut: {
    payload: {
      hotfolder: string;
      job_id: string;
      input_pdf: string;
      output_pdf: string;
      die_cut_width_mm: number;
      die_cut_height_mm: number;
      die_cut_option: CutLineLook;
      kiss_cut_regen: KissCutRedrawn;
      /** How the line that goes is named in PDFs that do not mark it themselves. */
      existing_die_cut: { spot_color_name: string; layer_name: string };
    };
    result: Record<string, never>;
  };
}

export type CutLineOption = ReturnType<typeof defaultCutLineOption>;

export interface PicturesToCutOut {
  /** The work folder. */
  hotfolder: string;
  jobs: { job_id: string }[];
  /** The background stays when at least this share of the pixels is transparent already; 0: always remove it. */
  skip_rembg_alpha_percent: number;
  color_gate_thresh: number;
  color_gate_high: number;
}

export type KissCutOption =
  | { enabled: false }
  | {
      enabled: true;
      /** From the picture's edge. */
      offset_mm: number;
      width_pt: number;
      /** Null: the line is drawn in CMYK. */
      spot_color_name: string | null;
      spot_color_cmyk: number[];
      layer_name: string;
    };

export interface CutLineLook {
  cutline_width_pt: number;
  spot_color_enabled: boolean;
  spot_color_name: string | null;
  spot_color_cmyk: number[];
}

/** The kiss-cut line as it was made with the sticker; null where that is not known any more. */
export interface KissCutRedrawn {
  target_size_mm: number | null;
  orig_width_mm: number | null;
  orig_height_mm: number | null;
  offset_mm: number;
  mask_offset_mm: number | null;
  simplify_tolerance_mm: number;
  kiss_cut_offset_mm: number;
  kiss_cut_width_pt: number;
  kiss_cut_spot_enabled: boolean;
  kiss_cut_spot_color_name: string | null;
  kiss_cut_spot_color_cmyk: number[];
}

/** What the engine tells of each part while it makes stickers. */
export type StickerReply = { job_id: string } & (
  | { phase: 'rembg'; ok: true }
  | { phase: 'rembg'; ok: false; error: string; error_type?: 'model_failed' | 'image_error'; model?: string }
  | {
      phase: 'cutline';
      ok: true;
      /** In the form "해상도 281dpi (권장 350dpi)". */
      dpi_warning?: string;
      /** Width and height of the page: the box around the die-cut line. */
      pdf_size_mm: [number, number];
    }
  | { phase: 'cutline'; ok: false; error: string }
);
