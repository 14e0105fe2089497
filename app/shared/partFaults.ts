/**
 * Why a part cannot be prepared. The engine answers these codes, databases and marker files keep them, and the part
 * lists show their texts. Some carry a value behind a bar, which stands in the text.
 */
export const PDF_FAULTS = [
  'ERR_NO_PDF',
  'ERR_PDF_DAMAGED',
  /** A copy that was broken off. */
  'ERR_PDF_INCOMPLETE',
  'ERR_PDF_NO_PAGE',
  'ERR_PDF_PASSWORD',
  'ERR_PDF_TOO_LARGE',
  /** It takes more time, memory or depth than any part needs. */
  'ERR_PDF_TOO_COMPLEX',
] as const;

export type PdfFault = (typeof PDF_FAULTS)[number];

/** The PDF is sound, but no cut line comes out of it. */
export type CutLineFault =
  | 'ERR_PDF_NOT_FOUND'
  | `ERR_INVALID_PAGE_SIZE|${string}`
  | `ERR_NO_PATH_IN_LAYER|${string}`
  | `ERR_CONVERSION_FAILED_IN_LAYER|${string}`
  | 'ERR_NO_PATHS'
  | 'ERR_NO_CLOSED_CURVE'
  | 'ERR_CUTLINE_NOT_FOUND'
  | 'ERR_NO_VALID_PATHS';

/** A picture does not become a sticker. The second one names its model behind a bar. */
export const PICTURE_FAULTS = [
  'ERR_PICTURE_DAMAGED',
  'ERR_BACKGROUND_MODEL',
  'ERR_BACKGROUND',
  'ERR_CUTLINE_NOT_DRAWN',
  /** The engine broke down, not the picture. */
  'ERR_BROKEN_OFF',
] as const;

export function isPdfFault(text: unknown): text is PdfFault {
  return PDF_FAULTS.includes(text as PdfFault);
}
