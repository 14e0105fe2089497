import type * as mupdf from '../pdf/mupdf.ts';
import { entriesOf } from '../pdf/objects.ts';
import type { PdfValue } from '../pdf/values.ts';

/** What an operator's `/name` stands for; null where the resources have none of that name. */
export function resourceNamed(resources: mupdf.PDFObject, kind: string, name: PdfValue | undefined): mupdf.PDFObject {
  return resources.isDictionary() ? resources.get(kind, typeof name === 'string' ? name.slice(1) : '') : resources;
}

/** The layers themselves, where a rule over several stands in their place. */
export function groupsOf(layer: mupdf.PDFObject): number[] {
  const groups = layer.get('OCGs');
  if (layer.get('Type').toString() !== '/OCMD') return [layer.asIndirect()];
  return (groups.isArray() ? entriesOf(groups) : [groups]).map((group) => group.asIndirect());
}
