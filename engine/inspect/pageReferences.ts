import type { Finding, OrphanReferences, ReferencePlace } from '../../app/shared/intake/inspectCommand.ts';
import type * as mupdf from '../pdf/mupdf.ts';
import { entriesOf } from '../pdf/objects.ts';
import { pageList } from './findings.ts';
import type { FoundPage } from './pageTree.ts';

/** They stay without effect until somebody clicks on them. */
const HARMLESS: readonly ReferencePlace[] = ['annot_dest', 'annot_p'];
const MOST_ENTRIES = 200_000;

/** Tells pages that were taken out of the document, but are still in the file. */
export function orphanTest(pages: readonly FoundPage[]): (object: mupdf.PDFObject) => boolean {
  // What lies outside a damaged tree may be its missing pages, and nobody has deleted them.
  if (pages.some(({ object }) => !object)) return () => false;
  const inTree = new Set(pages.map(({ object }) => object?.asIndirect()));
  return (object) =>
    object.isIndirect() &&
    !inTree.has(object.asIndirect()) &&
    object.isDictionary() &&
    object.get('Type').asName() === 'Page';
}

/** Finds whatever leads to such pages. Some readers stop at such a reference, and some presses print an empty page. */
export function checkPageReferences(pdf: mupdf.PDFDocument, pages: readonly FoundPage[]): Finding[] {
  const isOrphan = orphanTest(pages);
  const targets = new Set<number>();
  const places = new Map<ReferencePlace, { count: number; pages: number[] }>();
  const note = (where: ReferencePlace, target: mupdf.PDFObject | undefined, page?: number) => {
    if (!target || !isOrphan(target)) return;
    targets.add(target.asIndirect());
    let place = places.get(where);
    if (!place) places.set(where, (place = { count: 0, pages: [] }));
    place.count++;
    if (page) place.pages.push(page);
  };

  const root = pdf.getTrailer().get('Root');
  note('open_action', targetOf(root.get('OpenAction')));
  for (const destination of namedDestinations(root)) note('name_dest', targetOf(destination));
  for (const destination of entriesOf(root.get('Dests'))) note('dests', targetOf(destination));
  for (const item of outlineItems(root)) note('outline', linkTarget(item));
  for (const { number, object } of pages) {
    for (const annotation of object ? entriesOf(object.get('Annots')) : []) {
      if (!annotation.isDictionary()) continue;
      note('annot_dest', linkTarget(annotation), number);
      note('annot_p', annotation.get('P'), number);
    }
  }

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
  return refs.every(({ where }) => HARMLESS.includes(where))
    ? [{ code: 'orphan_page_ref_minor', level: 'info', ...found }]
    : [{ code: 'orphan_page_ref', level: 'caution', ...found }];
}

/** The page of a destination, which may stand in an action or a dictionary of its own. */
function targetOf(destination: mupdf.PDFObject): mupdf.PDFObject | undefined {
  const direct = destination.isDictionary() ? destination.get('D') : destination;
  return direct.isArray() ? direct.get(0) : undefined;
}

function linkTarget(link: mupdf.PDFObject): mupdf.PDFObject | undefined {
  const target = targetOf(link.get('Dest'));
  return target ?? (link.get('A', 'S').asName() === 'GoTo' ? targetOf(link.get('A')) : undefined);
}

function namedDestinations(root: mupdf.PDFObject): mupdf.PDFObject[] {
  const found: mupdf.PDFObject[] = [];
  const nodes = [root.get('Names', 'Dests')];
  const seen = new Set<number>();
  for (const node of nodes) {
    if (!node.isDictionary() || seen.has(node.asIndirect()) || found.length > MOST_ENTRIES) continue;
    if (node.isIndirect()) seen.add(node.asIndirect());
    nodes.push(...entriesOf(node.get('Kids')));
    found.push(...entriesOf(node.get('Names')).filter((entry) => !entry.isString()));
  }
  return found;
}

function* outlineItems(root: mupdf.PDFObject): Generator<mupdf.PDFObject, void> {
  const waiting = [root.get('Outlines', 'First')];
  const seen = new Set<number>();
  while (waiting.length && seen.size < MOST_ENTRIES) {
    const item = waiting.pop()!;
    if (!item.isDictionary() || seen.has(item.asIndirect())) continue;
    seen.add(item.asIndirect());
    yield item;
    waiting.push(item.get('Next'), item.get('First'));
  }
}

function countOrphans(pdf: mupdf.PDFDocument, isOrphan: (object: mupdf.PDFObject) => boolean): number {
  const objects = Math.min(pdf.countObjects(), MOST_ENTRIES);
  let orphans = 0;
  for (let number = 1; number < objects; number++) {
    const object = pdf.newIndirect(number);
    if (isOrphan(object)) orphans++;
    object.destroy();
  }
  return orphans;
}
