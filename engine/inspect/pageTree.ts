import type * as mupdf from '../pdf/mupdf.ts';

export interface FoundPage {
  /** Counted from 1. */
  number: number;
  /** Nothing: the file names a page that it does not hold. */
  object?: mupdf.PDFObject;
}

/** Nobody prints more; a broken tree may go on for ever. */
const MOST_PAGES = 100_000;

/**
 * Finds the pages by walking through the page tree. Readers believe the number that stands there, and so may show
 * fewer pages than there are, or ask for more.
 */
export function findPages(pdf: mupdf.PDFDocument): FoundPage[] {
  const pages: (mupdf.PDFObject | undefined)[] = [];
  const seen = new Set<number>();
  const visit = (node: mupdf.PDFObject) => {
    if (pages.length >= MOST_PAGES) return;
    const kids = node.isDictionary() ? node.get('Kids') : undefined;
    if (!kids?.isArray()) {
      pages.push(kids && node);
    } else if (!seen.has(node.asIndirect())) {
      seen.add(node.asIndirect());
      for (let at = 0; at < kids.length; at++) visit(kids.get(at));
    }
  };
  const root = pdf.getTrailer().get('Root', 'Pages');
  if (root.isDictionary()) visit(root);
  const present = pages.filter((page) => page !== undefined);
  // Some programs leave the places of deleted pages behind, and do not count them.
  const stated = root.isDictionary() ? root.get('Count').asNumber() : 0;
  const wanted = present.length === stated ? present : pages;
  return wanted.map((object, at) => ({ number: at + 1, ...(object && { object }) }));
}
