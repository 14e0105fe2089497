/*
 * Looks for pages that the page tree no longer reaches, and for links, bookmarks and destinations
 * that still lead to them. The pages found in the tree give a test for such orphans; every
 * reference is put to that test and noted by the kind of place it stands in. The notes then become
 * one finding, whose level depends on the places.
 */
import type { ReferencePlace } from '../../app/shared/intake/fixCommands.ts';
import type { Finding, OrphanReferences } from '../../app/shared/intake/inspectCommand.ts';
import { bookmarks, destinationIn, namedDestinations } from '../pdf/destinations.ts';
import type * as mupdf from '../pdf/mupdf.ts';
import { allObjects, entriesOf } from '../pdf/objects.ts';
import { pageList } from './findings.ts';
import type { FoundPage } from './pageTree.ts';

/** They stay without effect until somebody clicks on them. */
const HARMLESS: readonly ReferencePlace[] = ['annot_dest', 'annot_p'];

/** Tells pages that were taken out of the document, but are still in the file. */
export function orphanTest(pages: readonly FoundPage[]): (object: mupdf.PDFObject) => boolean {
  // What lies outside a damaged tree may be its missing pages, and nobody has deleted them.
  if (pages.some(({ object }) => !object)) return () => false;
  // Object numbers identify the pages, as two PDFObject values may stand for the same object.
  const inTree = new Set(pages.map(({ object }) => object?.asIndirect()));
  return (object) =>
    object.isIndirect() &&
    !inTree.has(object.asIndirect()) &&
    object.isDictionary() &&
    object.get('Type').asName() === 'Page';
}

/** Finds whatever leads to such pages. Some readers stop at such a reference, and some presses print an empty page. */
export function checkPageReferences(pdf: mupdf.PDFDocument, pages: readonly FoundPage[]): Finding[] {
  // With a damaged tree this test answers false throughout, so nothing is noted and no finding
  // comes out.
  const isOrphan = orphanTest(pages);
  // Counts pages, not references: two bookmarks to one orphan make referenced 1 and ref_count 2.
  const targets = new Set<number>();
  const places = new Map<ReferencePlace, { count: number; pages: number[] }>();
  const note = (where: ReferencePlace, target: mupdf.PDFObject | undefined, page?: number) => {
    if (!target || !isOrphan(target)) return;
    targets.add(target.asIndirect());
    let place = places.get(where);
    if (!place) places.set(where, (place = { count: 0, pages: [] }));
    place.count++;
    // Pages count from 1, so only a place outside any page is skipped here.
    if (page) place.pages.push(page);
  };

  const root = pdf.getTrailer().get('Root');
  note('open_action', targetOf(root.get('OpenAction')));
  for (const names of namedDestinations(root)) {
    // Keys and values alternate in these arrays; the destinations stand at the odd places.
    for (let at = 1; at < names.length; at += 2) note('name_dest', targetOf(names.get(at)));
  }
  for (const destination of entriesOf(root.get('Dests'))) note('dests', targetOf(destination));
  for (const bookmark of bookmarks(root)) note('outline', linkTarget(bookmark));
  for (const { number, object } of pages) {
    for (const annotation of object ? entriesOf(object.get('Annots')) : []) {
      if (!annotation.isDictionary()) continue;
      note('annot_dest', linkTarget(annotation), number);
      // P names a page itself, not a destination, so it is tested as it is. One annotation can be
      // noted under both kinds.
      note('annot_p', annotation.get('P'), number);
    }
  }

  // Orphans that nothing leads to are no finding, and the walk through all objects is spared.
  if (!places.size) return [];
  const refs = [...places].map(([where, { count, pages: from }]) => ({
    where,
    count,
    ...(from.length && { pages: pageList(from).pages }),
  }));
  const found: OrphanReferences = {
    orphans: countOrphans(pdf, isOrphan),
    referenced: targets.size,
    ref_count: refs.reduce((sum, { count }) => sum + count, 0),
    refs,
  };
  // A single reference elsewhere is enough for caution, however many harmless ones there are.
  return refs.every(({ where }) => HARMLESS.includes(where))
    ? [{ code: 'orphan_page_ref_minor', level: 'info', ...found }]
    : [{ code: 'orphan_page_ref', level: 'caution', ...found }];
}

/**
 * The first entry of a destination is its page. Where that is a plain number, it is not indirect
 * and never passes for an orphan.
 */
const targetOf = (destination: mupdf.PDFObject) => destinationIn(destination)?.get(0);
/**
 * Dest goes first; the action is asked only when that gives no target.
 */
const linkTarget = (link: mupdf.PDFObject) => targetOf(link.get('Dest')) ?? targetOf(link.get('A'));

function countOrphans(pdf: mupdf.PDFDocument, isOrphan: (object: mupdf.PDFObject) => boolean): number {
  let orphans = 0;
  for (const [, object] of allObjects(pdf)) if (isOrphan(object)) orphans++;
  return orphans;
}
