/*
 * Lists a document's page objects in page order, the first page at index 0.
 */
import type * as mupdf from '../pdf/mupdf.ts';

export function pagesOf(pdf: mupdf.PDFDocument): mupdf.PDFObject[] {
  return Array.from({ length: pdf.countPages() }, (_, index) => pdf.findPage(index));
}
