import type * as mupdf from './mupdf.ts';

export const isForm = (object: mupdf.PDFObject) => object.isStream() && object.get('Subtype').toString() === '/Form';

/** Of an array or a dictionary; nothing else has any, and null is none. */
export function entriesOf(list: mupdf.PDFObject): mupdf.PDFObject[] {
  const entries: mupdf.PDFObject[] = [];
  const add = (entry: mupdf.PDFObject) => {
    if (!entry.isNull()) entries.push(entry);
  };
  if (list.isArray() || list.isDictionary()) list.forEach(add);
  return entries;
}
