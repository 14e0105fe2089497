import type { PlacedSheetBox, SheetBox } from '../../../../shared/channels/index.ts';
import type { SheetItem } from '../../../../shared/engineCommands.ts';
import type { Box } from '../../../../shared/geometry/polygon.ts';
import type { JobTicket } from '../../../../shared/jobs.ts';
import { markedCorners } from '../../../../shared/nest/markedCorners.ts';
import type { StickerSheetOptions } from '../../../../shared/settings/stickers.ts';
import type { TextKey } from '../../../i18nRenderer.ts';

/** Lengths are millimetres. */
export interface Size {
  readonly w: number;
  readonly h: number;
}

/** One sticker as it goes onto its sheet. */
export interface StickerPdf {
  readonly uuid: string;
  readonly folder: string;
  /** In the job folder. */
  readonly file: string;
  readonly size: Size;
  readonly pageCount: number;
}

/** What the margins leave of the sheet. */
export function areaInside({
  width,
  height,
  marginLeft,
  marginRight,
  marginTop,
  marginBottom,
}: StickerSheetOptions): Size {
  return { w: width - marginLeft - marginRight, h: height - marginTop - marginBottom };
}

/** Upright or on its side. */
export function fitsInto(area: Size, { w, h }: Size): boolean {
  return (w <= area.w && h <= area.h) || (h <= area.w && w <= area.h);
}

/** What the register marks take of that area. */
export function areasOfMarks(options: StickerSheetOptions): Box[] {
  const { registerMarkEnabled, width, height, marginLeft, marginTop } = options;
  const corners = registerMarkEnabled ? markedCorners(options, width, height) : [];
  return corners.map(({ minX, minY, maxX, maxY }) => ({
    minX: minX - marginLeft,
    minY: minY - marginTop,
    maxX: maxX - marginLeft,
    maxY: maxY - marginTop,
  }));
}

/** About twice as many copies as fit, so that the first sheet becomes full. */
export function copiesFor(area: Size, gap: number, { uuid, file, size }: StickerPdf): SheetBox[] {
  const fitting = Math.ceil((area.w * area.h) / ((size.w + gap) * (size.h + gap)));
  return Array.from({ length: Math.max(8, fitting * 2 + 4) }, (_, index) => ({
    id: `${uuid}_${index + 1}`,
    file,
    ...size,
  }));
}

/**
 * The copies as the sheet's PDF takes them: from the sheet's corner, not from the margins. They show the pages of the
 * sticker's PDF in turn.
 */
export function placedCopies(
  copies: readonly PlacedSheetBox[],
  { folder, file, pageCount }: StickerPdf,
  { marginLeft, marginTop }: StickerSheetOptions,
): SheetItem[] {
  return copies.map(({ x, y, w, h, rotated }, index) => ({
    folder,
    file,
    page: index % pageCount,
    x: toHundredths(x + marginLeft),
    y: toHundredths(y + marginTop),
    w,
    h,
    rot: rotated ? 90 : 0,
  }));
}

/** The folder of the next sheet, behind all that stand beside it. */
export function nextFolderName(names: readonly string[]): string {
  const numbers = names.map((name) => Number.parseInt(name, 10)).filter((number) => number >= 0);
  return String(Math.max(0, ...numbers) + 1).padStart(4, '0');
}

export interface KnownSizes {
  /** The sticker as it was made; a rectangle around it does not change it. */
  readonly sticker: Size | null;
  readonly kissCut: Size | null;
}

/** What the sticker's ticket tells of its sizes; `shown` is the size on the sheet. */
export function knownSizes({ pdf_size, cutlineOffset, kissCutOffset }: Partial<JobTicket>, shown: Size): KnownSizes {
  const sticker = pdf_size?.widthMm && pdf_size.heightMm ? { w: pdf_size.widthMm, h: pdf_size.heightMm } : null;
  if (typeof cutlineOffset !== 'number' || typeof kissCutOffset !== 'number') return { sticker, kissCut: null };
  const between = 2 * (cutlineOffset - kissCutOffset);
  const { w, h } = sticker ?? shown;
  return { sticker, kissCut: { w: toHundredths(w - between), h: toHundredths(h - between) } };
}

/** A die-cut stays this far from what it surrounds, both sides together. */
const LEAST_DISTANCE = 1;

export interface Refusal {
  readonly text: TextKey;
  readonly values?: Readonly<Record<string, number>>;
}

/** Why the sticker cannot get a rectangle of this size as its die-cut; null: it can. */
export function dieCutRefusal({ w, h }: Size, { sticker, kissCut }: KnownSizes): Refusal | null {
  if (!(w > 0 && h > 0)) return { text: 'stickerSheetNest.invalidSize' };
  const isTight = (inner: Size | null): inner is Size =>
    inner !== null && inner.w > 0 && inner.h > 0 && (w < inner.w + LEAST_DISTANCE || h < inner.h + LEAST_DISTANCE);
  const least = (inner: Size) => ({ minW: leastAround(inner.w), minH: leastAround(inner.h) });
  if (isTight(sticker)) {
    const [origW, origH] = [toHundredths(sticker.w), toHundredths(sticker.h)];
    return { text: 'stickerSheetNest.dieCutVsStickerWarn', values: { origW, origH, w, h, ...least(sticker) } };
  }
  if (isTight(kissCut)) {
    const { w: kissW, h: kissH } = kissCut;
    return { text: 'stickerSheetNest.dieCutVsKissWarn', values: { kissW, kissH, w, h, ...least(kissCut) } };
  }
  return null;
}

/** To a tenth, upwards. */
function leastAround(length: number): number {
  return Math.ceil(toHundredths((length + LEAST_DISTANCE) * 10)) / 10;
}

function toHundredths(length: number): number {
  return Math.round(length * 100) / 100;
}
