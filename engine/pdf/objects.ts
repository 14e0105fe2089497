import type * as mupdf from './mupdf.ts';
import type { PdfValue } from './values.ts';

export function pagesOf(pdf: mupdf.PDFDocument): mupdf.PDFObject[] {
  return Array.from({ length: pdf.countPages() }, (_, index) => pdf.findPage(index));
}

/** Every object of a document by its number; each is gone when the next one comes. */
export function* allObjects(pdf: mupdf.PDFDocument): Generator<[number: number, object: mupdf.PDFObject], void> {
  const count = pdf.countObjects();
  for (let number = 1; number < count; number++) {
    const object = pdf.newIndirect(number);
    yield [number, object];
    object.destroy();
  }
}

/** The object's number; one that stands inside another has none and is known by its place in memory. */
export const identityOf = (object: mupdf.PDFObject) => object.asIndirect() || -Number(object.pointer);

export const isForm = (object: mupdf.PDFObject) => object.isStream() && object.get('Subtype').toString() === '/Form';

/** A pattern that is a small drawing, again and again. */
export const isTile = (object: mupdf.PDFObject) => object.isStream() && object.get('PatternType').asNumber() === 1;

/** A colour of its own, or a mixture of several. */
export function isSpotColor(space: mupdf.PDFObject): boolean {
  const kind = space.isArray() ? space.get(0).toString() : '';
  return kind === '/Separation' || kind === '/DeviceN';
}

/** What an operator's `/name` stands for; null where the resources have none of that name. */
export function resourceNamed(resources: mupdf.PDFObject, kind: string, name: PdfValue | undefined): mupdf.PDFObject {
  return resources.isDictionary() ? resources.get(kind, typeof name === 'string' ? name.slice(1) : '') : resources;
}

/** What a page's content names, and that of every form and pattern that it may draw; on request, of masks as well. */
export function* resourcesWithin(page: mupdf.PDFObject, { masks = false } = {}): Generator<mupdf.PDFObject, void> {
  const seen = new Set<number>();
  const found = [page.getInheritable('Resources')];
  for (const resources of found) {
    if (!resources.isDictionary()) continue;
    yield resources;
    const drawings = [
      ...entriesOf(resources.get('XObject')).filter(isForm),
      ...entriesOf(resources.get('Pattern')).filter(isTile),
      ...(masks ? entriesOf(resources.get('ExtGState')).map((state) => state.get('SMask', 'G')) : []),
    ];
    for (const drawing of drawings) {
      if (!drawing.isStream() || seen.has(drawing.asIndirect())) continue;
      seen.add(drawing.asIndirect());
      found.push(drawing.get('Resources'));
    }
  }
}

/** Of an array or a dictionary; nothing else has any, and null is none. */
export function entriesOf(list: mupdf.PDFObject): mupdf.PDFObject[] {
  const entries: mupdf.PDFObject[] = [];
  const add = (entry: mupdf.PDFObject) => {
    if (!entry.isNull()) entries.push(entry);
  };
  if (list.isArray() || list.isDictionary()) list.forEach(add);
  return entries;
}

/** A box; its corners may come in any order. */
export function rectangle(list: mupdf.PDFObject): mupdf.Rect | undefined {
  if (!list.isArray() || list.length < 4) return undefined;
  const [x1 = 0, y1 = 0, x2 = 0, y2 = 0] = entriesOf(list).map((entry) => entry.asNumber());
  return [Math.min(x1, x2), Math.min(y1, y2), Math.max(x1, x2), Math.max(y1, y2)];
}
