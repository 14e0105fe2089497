import { expect, it } from 'vitest';
import { stickerOptions } from './stickerOptions.ts';

it('takes what the settings say, a 0 included, and the standard for the rest', () => {
  const standard = stickerOptions(null);
  expect(standard).toMatchObject({
    model: 'u2netp',
    atOnce: 30,
    cutLine: { offset_mm: 3, mask_offset_mm: -1, target_size_mm: 100, spot_color_cmyk: [100, 0, 0, 0], dpi: 350 },
    kissCut: { enabled: false },
  });
  const record = {
    rembgModel: 'u2net',
    rembgChunkSize: 0,
    cutlineOffset: 0,
    cutlineWidth: 0,
    maskOffset: 2,
    cuspRoundMm: null,
    spotColorEnabled: true,
    dieCutSpotName: 'Die',
    spotC: 0,
    kissCutEnabled: true,
    kissCutOffset: 0,
  };
  expect(stickerOptions(record)).toMatchObject({
    model: 'u2net',
    atOnce: 1,
    cutLine: {
      offset_mm: 0,
      cutline_width_pt: 0,
      mask_offset_mm: -2,
      cusp_round_mm: 0.5,
      spot_color_name: 'Die',
      spot_color_cmyk: [0, 0, 0, 0],
    },
    kissCut: { enabled: true, offset_mm: 0, spot_color_name: 'PerfCutContour', spot_color_cmyk: [0, 100, 0, 0] },
  });
  expect(stickerOptions({ ...record, spotColorEnabled: false })).toMatchObject({
    cutLine: { spot_color_name: 'CutContour' },
    kissCut: { spot_color_name: null },
  });
});
