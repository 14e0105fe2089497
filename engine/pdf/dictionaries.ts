import type * as mupdf from './mupdf.ts';

/** Another dictionary with the same entries; an empty one for what is none. */
export function copyOf(pdf: mupdf.PDFDocument, dictionary: mupdf.PDFObject): mupdf.PDFObject {
  const copy = pdf.newDictionary();
  if (dictionary.isDictionary()) dictionary.forEach((entry, key) => void copy.put(key, entry));
  return copy;
}

/** The dictionary keeps its place in the document and gets the entries of another. */
export function becomeLike(dictionary: mupdf.PDFObject, other: mupdf.PDFObject): void {
  dropEntries(dictionary, () => true);
  other.forEach((entry, key) => void dictionary.put(key, entry));
}

/** Answers how many entries of a dictionary were unwanted and are gone. */
export function dropEntries(dictionary: mupdf.PDFObject, isUnwanted: (entry: mupdf.PDFObject) => boolean): number {
  const keys: (string | number)[] = [];
  if (dictionary.isDictionary()) dictionary.forEach((entry, key) => void (isUnwanted(entry) && keys.push(key)));
  for (const key of keys) dictionary.delete(key);
  return keys.length;
}
