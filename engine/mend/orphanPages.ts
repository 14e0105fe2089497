import type { ReferencePlace, StructureAction } from '../../app/shared/intake/fixCommands.ts';
import type * as mupdf from '../pdf/mupdf.ts';
import { entriesOf, pagesOf } from '../pdf/objects.ts';

/** How many objects are pages. Those that no page tree leads to are left over from pages that were taken out. */
export function countPageObjects(pdf: mupdf.PDFDocument): number {
  let pages = 0;
  for (let number = 1; number < pdf.countObjects(); number++) {
    const object = pdf.newIndirect(number);
    if (isPage(object)) pages++;
    object.destroy();
  }
  return pages;
}

const isPage = (object: mupdf.PDFObject) => object.isDictionary() && object.get('Type').toString() === '/Page';

/**
 * Ends every way that leads to a page outside the document: some readers stop there, and some presses print an empty
 * page. What nothing leads to any more is not written again.
 */
export function dropOrphanPageReferences(pdf: mupdf.PDFDocument): StructureAction[] {
  const pages = pagesOf(pdf);
  const inDocument = new Set(pages.map((page) => page.asIndirect()));
  const isOrphan = (page: mupdf.PDFObject | undefined) =>
    page?.isIndirect() === true && !inDocument.has(page.asIndirect()) && isPage(page);
  const places = new Map<ReferencePlace, StructureAction>();
  const note = (kind: ReferencePlace, page?: number) => {
    let action = places.get(kind);
    if (!action) places.set(kind, (action = { fix: 'orphan_page_refs', kind, count: 0 }));
    action.count++;
    if (page && action.pages?.at(-1) !== page) (action.pages ??= []).push(page);
    return action;
  };

  const root = pdf.getTrailer().get('Root');
  const start = destinationIn(root.get('OpenAction'));
  if (isOrphan(start?.get(0))) {
    start!.put(0, pages[0]);
    const view = start!.get(1);
    Object.assign(note('open_action'), view.isName() && { view: view.asName() });
  }
  for (const names of namedDestinations(root)) {
    for (let at = names.length - 2; at >= 0; at -= 2) {
      if (!isOrphan(destinationIn(names.get(at + 1))?.get(0))) continue;
      names.delete(at + 1);
      names.delete(at);
      note('name_dest');
    }
  }
  const destinations = root.get('Dests');
  for (const name of keysOf(destinations)) {
    if (!isOrphan(destinationIn(destinations.get(name))?.get(0))) continue;
    destinations.delete(name);
    note('dests');
  }
  for (const bookmark of bookmarks(root)) if (endLink(bookmark, isOrphan)) note('outline');
  for (const [index, page] of pages.entries()) {
    for (const annotation of entriesOf(page.get('Annots'))) {
      if (!annotation.isDictionary()) continue;
      if (endLink(annotation, isOrphan)) note('annot_dest', index + 1);
      if (!isOrphan(annotation.get('P'))) continue;
      annotation.put('P', page);
      note('annot_p', index + 1);
    }
  }
  return [...places.values()];
}

type IsOrphan = (page: mupdf.PDFObject | undefined) => boolean;

function endLink(link: mupdf.PDFObject, isOrphan: IsOrphan): boolean {
  const leadsAway = ['Dest', 'A'].filter((key) => isOrphan(destinationIn(link.get(key))?.get(0)));
  for (const key of leadsAway) link.delete(key);
  return leadsAway.length > 0;
}

/** A destination is a list that begins with its page; it may stand in an action or in a dictionary of its own. */
export function destinationIn(value: mupdf.PDFObject): mupdf.PDFObject | undefined {
  const isPlace = value.isDictionary() && /^(\/GoTo|null)$/.test(value.get('S').toString());
  const destination = isPlace ? value.get('D') : value;
  return destination.isArray() && destination.length ? destination : undefined;
}

function keysOf(dictionary: mupdf.PDFObject): string[] {
  const keys: string[] = [];
  if (dictionary.isDictionary()) dictionary.forEach((_, key) => void keys.push(String(key)));
  return keys;
}

/** The lists of the name tree, in which names and destinations take turns. */
export function namedDestinations(root: mupdf.PDFObject): mupdf.PDFObject[] {
  return walk([root.get('Names', 'Dests')], (node) => entriesOf(node.get('Kids')))
    .map((node) => node.get('Names'))
    .filter((names) => names.isArray());
}

export const bookmarks = (root: mupdf.PDFObject) =>
  walk([root.get('Outlines', 'First')], (bookmark) => [bookmark.get('First'), bookmark.get('Next')]);

/** Every dictionary that can be reached, once. */
function walk(start: mupdf.PDFObject[], next: (node: mupdf.PDFObject) => mupdf.PDFObject[]): mupdf.PDFObject[] {
  const found: mupdf.PDFObject[] = [];
  const seen = new Set<number>();
  for (let waiting = start; waiting.length; ) {
    const node = waiting.pop()!;
    const number = node.asIndirect();
    if (!node.isDictionary() || seen.has(number)) continue;
    if (number) seen.add(number);
    found.push(node);
    waiting.push(...next(node));
  }
  return found;
}
