import type * as mupdf from '../pdf/mupdf.ts';
import { entriesOf } from '../pdf/objects.ts';

/** Takes layers out of the document's list. What belonged to them must be gone, or belong to none any more. */
export function dropLayers(pdf: mupdf.PDFDocument, layers: ReadonlySet<number>): void {
  const root = pdf.getTrailer().get('Root');
  const properties = root.get('OCProperties');
  if (!layers.size || !properties.isDictionary()) return;
  prune(properties.get('OCGs'), layers);
  for (const view of [properties.get('D'), ...entriesOf(properties.get('Configs'))]) {
    if (!view.isDictionary()) continue;
    for (const key of ['ON', 'OFF', 'Order', 'RBGroups', 'Locked']) prune(view.get(key), layers);
    for (const rule of entriesOf(view.get('AS'))) prune(rule.get('OCGs'), layers);
  }
  if (!entriesOf(properties.get('OCGs')).length) root.delete('OCProperties');
}

/** The lists may hold further lists. */
function prune(list: mupdf.PDFObject, layers: ReadonlySet<number>): void {
  if (!list.isArray()) return;
  for (let at = list.length - 1; at >= 0; at--) {
    const entry = list.get(at);
    if (layers.has(entry.asIndirect())) list.delete(at);
    else prune(entry, layers);
  }
}
