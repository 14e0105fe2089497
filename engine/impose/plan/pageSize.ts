import {
  bookSizes,
  findStandardSize,
  type NamedSize,
  SIZE_MATCH_TOL_MM,
  sameSize,
} from '../../../app/shared/impose/bookSizes.ts';
import type { Area, Extent, ImposeDetect, ImposeEnginePreset } from '../../../app/shared/impose/imposeCommand.ts';
import { least } from '../../copies/fitPage.ts';
import type { BookPage } from '../book.ts';
import { centredIn, edgesAround, wholeOf } from './areas.ts';

/** The largest that presets know: whatever is wider holds more than bleed. */
export const MOST_BLEED_MM = 10;

/** The finished page, and how it was found. */
export interface PageSize {
  code: ImposeDetect['reason']['code'];
  /** From the top left of what is visible. */
  trim: Area;
  /** What lies around it in the file. */
  bleed: number;
  /** Neither the file nor the preset says how large the finished page is. */
  isUnknown?: true;
}

export function findPageSize(page: BookPage, preset: ImposeEnginePreset['trim']): PageSize {
  const { visible, trim, whole } = page;
  const asItIs = { trim: wholeOf(visible), bleed: 0 };
  if (!preset.auto) {
    if (sameSize(visible, preset)) return { code: 'preset', ...asItIs };
    return sameSize(visible, withBleed(preset, preset.bleed))
      ? { code: 'preset', trim: centredIn(visible, preset), bleed: preset.bleed }
      : { code: 'preset', ...asItIs, isUnknown: true };
  }
  const inner = findStandardSize(visible) ? undefined : standardSizeWithin(visible);
  // Some programs write the whole page as its trim box, with all that they have added around it.
  if (trim && !(inner && sameSize(trim, visible))) {
    const outside = Object.values(edgesAround(trim, whole)).filter((width) => width > SIZE_MATCH_TOL_MM);
    return { code: 'trimbox', trim, bleed: outside.length ? Math.min(...outside) : 0 };
  }
  if (findStandardSize(visible)) return { code: 'standard', ...asItIs };
  if (sameSize(visible, preset)) return { code: 'preset_size', ...asItIs };
  return inner
    ? { code: 'standard_bleed', trim: centredIn(visible, inner), bleed: (visible.w - inner.w) / 2 }
    : { code: 'fallback', ...asItIs, isUnknown: true };
}

/** One with the same edge all around. */
function standardSizeWithin(page: Extent): NamedSize | undefined {
  return least(bookSizes(), (size) => {
    const edge = (page.w - size.w) / 2;
    const isBleed = edge > SIZE_MATCH_TOL_MM && edge <= MOST_BLEED_MM + SIZE_MATCH_TOL_MM / 2;
    return isBleed && sameSize(page, withBleed(size, edge)) ? edge : undefined;
  });
}

const withBleed = ({ w, h }: Extent, bleed: number): Extent => ({ w: w + 2 * bleed, h: h + 2 * bleed });
