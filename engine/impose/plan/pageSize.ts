import {
  BOOK_SIZES,
  findStandardSize,
  type NamedSize,
  SIZE_MATCH_TOL_MM,
  sameSize,
} from '../../../app/shared/impose/bookSizes.ts';
import type { Area, Extent, ImposeDetect, ImposeEnginePreset } from '../../../app/shared/impose/imposeCommand.ts';
import { least } from '../../copies/fitPage.ts';
import type { BookPage } from '../book.ts';
import { centredIn, edgesAround, extentOf, wholeOf } from './areas.ts';

/** The largest that presets know: whatever is wider holds more than bleed. */
export const MOST_BLEED_MM = 10;

/** The finished page, and how it was found. */
export interface PageSize extends CutPage {
  code: ImposeDetect['reason']['code'];
  /** Neither the file nor the preset says how large the finished page is. */
  isUnknown?: true;
}

interface CutPage {
  /** From the top left of what is visible. */
  trim: Area;
  /** Standard sizes as their standard has them: programs round. */
  finished: Extent;
  /** What may be printed, from the same corner. */
  printable: Area;
  /** How wide that is around the trim line, where it is narrowest. */
  bleed: number;
}

export function findPageSize({ visible, trim, whole }: BookPage, preset: ImposeEnginePreset['trim']): PageSize {
  const all = wholeOf(visible);
  if (!preset.auto) {
    if (trim && sameSize(trim, preset)) return { code: 'preset', ...cutPage(trim, whole) };
    // Bleed may lie outside of what is visible.
    if (sameSize(visible, preset)) return { code: 'preset', ...cutPage(all, whole) };
    return sameSize(visible, withBleed(preset, preset.bleed))
      ? { code: 'preset', ...cutPage(centredIn(visible, preset), all) }
      : { code: 'preset', ...cutPage(all, all), isUnknown: true };
  }
  const known = findStandardSize(visible) ? 'standard' : sameSize(visible, preset) ? 'preset_size' : undefined;
  const inner = known ? undefined : standardSizeWithin(visible);
  // Some programs write the whole page as its trim box, with all that they have added around it.
  if (trim && !(inner && sameSize(trim, whole))) return { code: 'trimbox', ...cutPage(trim, whole) };
  if (known) return { code: known, ...cutPage(all, all) };
  return inner
    ? { code: 'standard_bleed', ...cutPage(centredIn(visible, inner), all) }
    : { code: 'fallback', ...cutPage(all, all), isUnknown: true };
}

function cutPage(trim: Area, around: Area): CutPage {
  const finished = extentOf(findStandardSize(trim) ?? trim);
  const edges = Object.values(edgesAround(trim, around)).filter((width) => width > SIZE_MATCH_TOL_MM);
  return edges.length
    ? { trim, finished, printable: around, bleed: Math.min(...edges) }
    : { trim, finished, printable: trim, bleed: 0 };
}

function standardSizeWithin(page: Extent): NamedSize | undefined {
  return least(BOOK_SIZES, (size) => bleedAround(size, page));
}

/** What a page has around a size, if it may be bleed: the same all around. */
export function bleedAround(size: Extent, page: Extent): number | undefined {
  const edge = (page.w - size.w) / 2;
  const isBleed = edge > SIZE_MATCH_TOL_MM && edge <= MOST_BLEED_MM + SIZE_MATCH_TOL_MM / 2;
  return isBleed && sameSize(page, withBleed(size, edge)) ? edge : undefined;
}

const withBleed = ({ w, h }: Extent, bleed: number): Extent => ({ w: w + 2 * bleed, h: h + 2 * bleed });
