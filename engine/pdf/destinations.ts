import type * as mupdf from './mupdf.ts';
import { entriesOf } from './objects.ts';

/** A destination is a list that begins with its page; it may stand in an action or in a dictionary of its own. */
export function destinationIn(value: mupdf.PDFObject): mupdf.PDFObject | undefined {
  const isPlace = value.isDictionary() && /^(\/GoTo|null)$/.test(value.get('S').toString());
  const destination = isPlace ? value.get('D') : value;
  return destination.isArray() && destination.length ? destination : undefined;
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
