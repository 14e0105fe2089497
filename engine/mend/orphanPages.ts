/*
 * Finds references to page objects that the page tree does not hold, and ends or redirects each.
 * `dropOrphanPageReferences` goes through the opening action, named destinations, bookmarks and
 * annotations with one test, `isOrphan`, and `note` sums up the changes by kind of place.
 * `countPageObjects` gives the caller the number to compare before and after.
 */
import type { ReferencePlace, StructureAction } from '../../app/shared/intake/fixCommands.ts';
import { bookmarks, destinationIn, namedDestinations } from '../pdf/destinations.ts';
import { dropEntries } from '../pdf/dictionaries.ts';
import type * as mupdf from '../pdf/mupdf.ts';
import { allObjects, entriesOf, pagesOf } from '../pdf/objects.ts';

/** How many objects are pages. Those that no page tree leads to are left over from pages that were taken out. */
export function countPageObjects(pdf: mupdf.PDFDocument): number {
  let pages = 0;
  for (const [, object] of allObjects(pdf)) if (isPage(object)) pages++;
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
  // A missing destination or a reference to something other than a page is no orphan and stays
  // untouched.
  const isOrphan = (page: mupdf.PDFObject | undefined) =>
    page?.isIndirect() === true && !inDocument.has(page.asIndirect()) && isPage(page);
  const places = new Map<ReferencePlace, StructureAction>();
  const note = (kind: ReferencePlace, page?: number) => {
    let action = places.get(kind);
    if (!action) places.set(kind, (action = { fix: 'orphan_page_refs', kind, count: 0 }));
    action.count++;
    // Pages are visited in ascending order, so a look at the last one prevents repeats: two links
    // on page 3 give a count of 2 and the pages [3].
    if (page && action.pages?.at(-1) !== page) (action.pages ??= []).push(page);
    return action;
  };

  const root = pdf.getTrailer().get('Root');
  const start = destinationIn(root.get('OpenAction'));
  if (isOrphan(start?.get(0))) {
    // Redirected to the first page, not removed; the rest of the destination stays.
    start!.put(0, pages[0]);
    const view = start!.get(1);
    Object.assign(note('open_action'), view.isName() && { view: view.asName() });
  }
  for (const names of namedDestinations(root)) {
    // Names and destinations alternate. Going backwards, and deleting the destination before its
    // name, keeps the positions still to visit valid: a list of 6 is read at 4, 2 and 0.
    for (let at = names.length - 2; at >= 0; at -= 2) {
      if (!isOrphan(destinationIn(names.get(at + 1))?.get(0))) continue;
      names.delete(at + 1);
      names.delete(at);
      note('name_dest');
    }
  }
  const dropped = dropEntries(root.get('Dests'), (destination) => isOrphan(destinationIn(destination)?.get(0)));
  for (let count = 0; count < dropped; count++) note('dests');
  for (const bookmark of bookmarks(root)) if (endLink(bookmark, isOrphan)) note('outline');
  for (const [index, page] of pages.entries()) {
    for (const annotation of entriesOf(page.get('Annots'))) {
      if (!annotation.isDictionary()) continue;
      if (endLink(annotation, isOrphan)) note('annot_dest', index + 1);
      // The annotation itself stays, and its page entry is set to the page that lists it.
      if (!isOrphan(annotation.get('P'))) continue;
      annotation.put('P', page);
      note('annot_p', index + 1);
    }
  }
  return [...places.values()];
}

type IsOrphan = (page: mupdf.PDFObject | undefined) => boolean;

function endLink(link: mupdf.PDFObject, isOrphan: IsOrphan): boolean {
  // Both keys may lead away; the link still counts once.
  const leadsAway = ['Dest', 'A'].filter((key) => isOrphan(destinationIn(link.get(key))?.get(0)));
  for (const key of leadsAway) link.delete(key);
  return leadsAway.length > 0;
}
