import type * as mupdf from './mupdf.ts';

export const isForm = (object: mupdf.PDFObject) => object.isStream() && object.get('Subtype').toString() === '/Form';

/** A colour of its own, or a mixture of several. */
export function isSpotColor(space: mupdf.PDFObject): boolean {
  const kind = space.isArray() ? space.get(0).toString() : '';
  return kind === '/Separation' || kind === '/DeviceN';
}

/** What a page's content names, and that of every form that it may draw. */
export function* resourcesWithin(page: mupdf.PDFObject): Generator<mupdf.PDFObject, void> {
  const seen = new Set<number>();
  const found = [page.getInheritable('Resources')];
  for (const resources of found) {
    if (!resources.isDictionary()) continue;
    yield resources;
    for (const object of entriesOf(resources.get('XObject'))) {
      if (!isForm(object) || seen.has(object.asIndirect())) continue;
      seen.add(object.asIndirect());
      found.push(object.get('Resources'));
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
