import type { Area } from '../../app/shared/impose/imposeCommand.ts';
import { perMM } from '../../app/shared/units.ts';
import { findPages } from '../inspect/pageTree.ts';
import * as mupdf from '../pdf/mupdf.ts';
import { rectangle } from '../pdf/objects.ts';
import type { Book, BookPage } from './book.ts';
import { isScan } from './isScan.ts';
import { overlapOf } from './plan/areas.ts';

export function readBook(pdf: mupdf.PDFDocument): Book {
  const count = pdf.countPages();
  const found = findPages(pdf);
  // Readers believe the number that stands in the file, and show an empty page for one that is missing.
  if (found.length > count || found.some(({ object }) => !object)) throw new Error('ERR_PDF_DAMAGED');
  return { pages: Array.from({ length: count }, (_, index) => readPage(pdf, index)) };
}

/** Presets know no smaller pages: such a box says nothing, nor does one that lies outside the page. */
const SHORTEST_SIDE_MM = 10;

function readPage(pdf: mupdf.PDFDocument, index: number): BookPage {
  const page = pdf.loadPage(index) as mupdf.PDFPage;
  const media = areaOf(page.getBounds('MediaBox'));
  const ownBox = (name: 'TrimBox' | 'BleedBox'): Area | null => {
    const box = rectangle(page.getObject().get(name));
    const area = box && overlapOf(areaOf(mupdf.Rect.transform(box, page.getTransform())), media);
    return area && Math.min(area.w, area.h) >= SHORTEST_SIDE_MM ? area : null;
  };
  const [trim, bleed] = [ownBox('TrimBox'), ownBox('BleedBox')];
  // Beyond the bleed there are marks. Some programs write all boxes alike, which tells nothing about it.
  const endsWithBleed = trim && bleed && Math.max(bleed.w - trim.w, bleed.h - trim.h) > 1;
  const book: BookPage = {
    visible: areaOf(page.getBounds()),
    trim,
    whole: endsWithBleed ? bleed : media,
    isScan: isScan(page),
  };
  page.destroy();
  return book;
}

function areaOf([left, top, right, bottom]: mupdf.Rect): Area {
  return { x: left / perMM, y: top / perMM, w: (right - left) / perMM, h: (bottom - top) / perMM };
}
