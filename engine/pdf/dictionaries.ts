import type * as mupdf from '../pdf/mupdf.ts';

/** Another dictionary with the same entries. */
export function copyOf(pdf: mupdf.PDFDocument, dictionary: mupdf.PDFObject): mupdf.PDFObject {
  const copy = pdf.newDictionary();
  dictionary.forEach((entry, key) => void copy.put(key, entry));
  return copy;
}

/** The dictionary keeps its place in the document and gets the entries of another. */
export function becomeLike(dictionary: mupdf.PDFObject, other: mupdf.PDFObject): void {
  const keys: (string | number)[] = [];
  dictionary.forEach((_, key) => void keys.push(key));
  for (const key of keys) dictionary.delete(key);
  other.forEach((entry, key) => void dictionary.put(key, entry));
}
