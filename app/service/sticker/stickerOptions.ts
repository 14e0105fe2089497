import { defaultCutLineOption } from '../../shared/mediator/defaultOptions.ts';
import type { SavedRecord } from '../../shared/settingsRecords.ts';
import { LIGHTEST_MODEL, picturesAtOnce } from '../../shared/sticker/backgroundModels.ts';
import type { CutLineOption, KissCutOption, PicturesToCutOut } from '../../shared/sticker/stickerCommands.ts';
import { resolveCutNames } from '../../shared/sticker/stickerCutNames.ts';
import { perMM } from '../../shared/units.ts';

/** How stickers are made of pictures, as the engine takes it from the settings of die-cut stickers. */
export interface StickerOptions {
  model: string;
  cutLine: CutLineOption;
  kissCut: KissCutOption;
  /** Pictures in one request to the engine. */
  atOnce: number;
}

export function stickerOptions(record: Readonly<SavedRecord> | null): StickerOptions {
  /** A 0 is a choice like any other. */
  const given = (field: string, otherwise: number) => Number(record?.[field] ?? otherwise);
  const standard = defaultCutLineOption();
  const names = resolveCutNames(record);
  const isSpotColor = record?.['spotColorEnabled'] === true;
  const model = String(record?.['rembgModel'] || LIGHTEST_MODEL);

  const cutLine: CutLineOption = {
    ...standard,
    offset_mm: given('cutlineOffset', standard.offset_mm),
    cutline_width_pt: given('cutlineWidth', 0.1) * perMM,
    target_size_mm: given('targetSizeMm', standard.target_size_mm),
    mask_offset_mm: -given('maskOffset', -standard.mask_offset_mm),
    simplify_tolerance_mm: given('simplifyToleranceMm', standard.simplify_tolerance_mm),
    bezier_fit_tolerance_mm: given('bezierFitToleranceMm', standard.bezier_fit_tolerance_mm),
    alpha_blur_mm: given('alphaBlurMm', standard.alpha_blur_mm),
    cusp_round_mm: given('cuspRoundMm', standard.cusp_round_mm),
    spot_color_name: isSpotColor ? names.die : standard.spot_color_name,
    spot_color_cmyk: [given('spotC', 100), given('spotM', 0), given('spotY', 0), given('spotK', 0)],
  };
  const kissCut: KissCutOption =
    record?.['kissCutEnabled'] === true
      ? {
          enabled: true,
          offset_mm: given('kissCutOffset', 2),
          width_pt: given('kissCutWidth', 0.1) * perMM,
          spot_color_name: isSpotColor ? names.kiss : null,
          spot_color_cmyk: [
            given('kissCutSpotC', 0),
            given('kissCutSpotM', 100),
            given('kissCutSpotY', 0),
            given('kissCutSpotK', 0),
          ],
          layer_name: standard.cutline_perf_layer_name,
        }
      : { enabled: false };
  const atOnce = Math.max(1, Math.trunc(given('rembgChunkSize', picturesAtOnce(model))) || 1);
  return { model, cutLine, kissCut, atOnce };
}

/** How the background of pictures is recognised. */
export function backgroundOptions(): Omit<PicturesToCutOut, 'hotfolder' | 'jobs'> {
  const { skip_rembg_alpha_percent, color_gate_thresh, color_gate_high } = defaultCutLineOption();
  return { skip_rembg_alpha_percent, color_gate_thresh, color_gate_high };
}
