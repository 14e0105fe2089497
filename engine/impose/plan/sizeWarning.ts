/*
 * Builds the question that is put when a book's page size does not match the preset's trim. It
 * lays the pages at their own size on the sheet, upright and turned, compares their shape and
 * bleed with the trim, and from that recommends one way to place them.
 */
import { findStandardSize } from '../../../app/shared/impose/bookSizes.ts';
import type {
  Extent,
  ImposeEnginePreset,
  ImposeWarning,
  SizeChoice,
} from '../../../app/shared/impose/imposeCommand.ts';
import { growthInto, hasShapeOf, turnedExtent } from './areas.ts';
import type { BookFormat } from './bookFormat.ts';
import { layCells, sheetOf } from './cellBlock.ts';
import { bleedAround } from './pageSize.ts';

/** Asks what becomes of pages whose size nobody knows, with all that helps to decide. */
export function askForSize(format: BookFormat, page: Extent, preset: ImposeEnginePreset): ImposeWarning {
  const { w, h } = preset.trim;
  const { scan, reason } = format.detect;
  const sheet = sheetOf(preset);
  const [asItIs, onTurnedSheet] = [sheet, turnedExtent(sheet)].map((paper) => layCells(preset, paper, page, 0));
  const isSameShape = hasShapeOf(page, preset.trim);
  // The first rule that holds wins: pages with bleed around the trim are centred even where the
  // original size would fit too. In the last rule one longer side is enough: 160 x 200 on a trim
  // of 148 x 210 gives `fit`.
  const recommend = (): SizeChoice => {
    if (bleedAround(preset.trim, page)) return 'center';
    if (isSameShape) return 'fit';
    if (asItIs!.fits) return 'original';
    return page.w > w || page.h > h ? 'fit' : 'center';
  };
  // The differences are page less trim, so a smaller page has negative ones. `shape_pct` compares
  // widths alone: 222 on 148 is 150.
  return {
    code: reason.code === 'preset' ? 'size_mismatch' : 'detect_fallback',
    level: reason.choice ? 'choice' : 'review',
    needs_choice: true,
    pages: [...format.usual],
    values: {
      preset_w: w,
      preset_h: h,
      w: page.w,
      h: page.h,
      dw: page.w - w,
      dh: page.h - h,
      scan,
      same_shape: isSameShape,
      preset_size: findStandardSize(preset.trim)?.name ?? null,
      shape_pct: (page.w / w) * 100,
      fit_pct: growthInto(preset.trim, page) * 100,
      recommended: recommend(),
      ...(reason.choice && { choice: reason.choice }),
      original: {
        need_w: asItIs!.w + 2 * preset.sheet_margin,
        need_h: asItIs!.h + 2 * preset.sheet_margin,
        sheet_w: sheet.w,
        sheet_h: sheet.h,
        fits: asItIs!.fits,
        fits_rotated: onTurnedSheet!.fits,
      },
    },
  };
}
