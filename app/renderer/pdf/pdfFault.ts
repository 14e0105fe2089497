import type { PdfFault } from '../../shared/partFaults.ts';

/** Why the page could not open a PDF, by the names that the renderer gives its errors. */
export function faultOf(error: unknown): PdfFault | 'ERR_PDF_NOT_FOUND' {
  const { name = '', message = '' } = (error ?? {}) as Partial<Error>;
  if (name === 'PasswordException') return 'ERR_PDF_PASSWORD';
  if (name === 'ResponseException') return 'ERR_PDF_NOT_FOUND';
  return /page request/.test(message) ? 'ERR_PDF_NO_PAGE' : 'ERR_PDF_DAMAGED';
}
