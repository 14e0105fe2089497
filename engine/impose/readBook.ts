import type { Area } from '../../app/shared/impose/imposeCommand.ts';
import { perMM } from '../../app/shared/units.ts';
import { findPages } from '../inspect/pageTree.ts';
import type * as mupdf from '../pdf/mupdf.ts';
import type { Book, BookPage } from './book.ts';
import { isScan } from './isScan.ts';

export function readBook(pdf: mupdf.PDFDocument): Book {
  const count = pdf.countPages();
  const found = findPages(pdf);
  // Readers believe the number that stands in the file, and show an empty page for one that is missing.
  if (found.length > count || found.some(({ object }) => !object)) throw new Error('ERR_PDF_DAMAGED');
  return { pages: Array.from({ length: count }, (_, index) => readPage(pdf, index)) };
}

function readPage(pdf: mupdf.PDFDocument, index: number): BookPage {
  const page = pdf.loadPage(index) as mupdf.PDFPage;
  const ownBox = (name: 'TrimBox' | 'BleedBox') =>
    page.getObject().get(name).isArray() ? areaOf(page.getBounds(name)) : null;
  const [trim, bleed] = [ownBox('TrimBox'), ownBox('BleedBox')];
  // Beyond the bleed there are marks. Some programs write all boxes alike, which tells nothing about it.
  const endsWithBleed = trim && bleed && Math.max(bleed.w - trim.w, bleed.h - trim.h) > 1;
  const book: BookPage = {
    visible: areaOf(page.getBounds()),
    trim: trim && trim.w > 0 && trim.h > 0 ? trim : null,
    whole: endsWithBleed ? bleed : areaOf(page.getBounds('MediaBox')),
    isScan: isScan(page),
  };
  page.destroy();
  return book;
}

function areaOf([left, top, right, bottom]: mupdf.Rect): Area {
  return { x: left / perMM, y: top / perMM, w: (right - left) / perMM, h: (bottom - top) / perMM };
}
