import type * as mupdf from './mupdf.ts';

export const isForm = (object: mupdf.PDFObject) => object.isStream() && object.get('Subtype').toString() === '/Form';

/** Of an array or a dictionary; nothing else has any. */
export function entriesOf(list: mupdf.PDFObject): mupdf.PDFObject[] {
  const entries: mupdf.PDFObject[] = [];
  if (list.isArray() || list.isDictionary()) list.forEach((entry) => void entries.push(entry));
  return entries;
}
