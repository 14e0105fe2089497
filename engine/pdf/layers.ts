import type * as mupdf from './mupdf.ts';
import type { ObjectCopier } from './ObjectCopier.ts';
import type { PdfDictionary, PdfValue, Reference } from './values.ts';

/** Layers copied from one document, by what its readers do with them. */
export interface LayerSettings {
  all: Reference[];
  hidden: Reference[];
  /** Rules that show or hide layers on screen and in print. */
  automatic: PdfDictionary[];
}

/** What a document says about those of its layers that have been copied. */
export function layerSettingsOf(source: mupdf.PDFDocument, objects: ObjectCopier): LayerSettings {
  const properties = source.getTrailer().get('Root', 'OCProperties');
  if (!properties.isDictionary()) return { all: [], hidden: [], automatic: [] };
  const copied = (list: mupdf.PDFObject) => entriesOf(list).flatMap((layer) => objects.copyOf(layer) ?? []);
  const all = copied(properties.get('OCGs'));
  const shown = new Set(copied(properties.get('D', 'ON')));
  const areHiddenUnlessNamed = properties.get('D', 'BaseState').toString() === '/OFF';
  return {
    all,
    hidden: areHiddenUnlessNamed ? all.filter((layer) => !shown.has(layer)) : copied(properties.get('D', 'OFF')),
    automatic: entriesOf(properties.get('D', 'AS')).map((rule) => ({
      Event: objects.copy(rule.get('Event')),
      Category: objects.copy(rule.get('Category')),
      OCGs: copied(rule.get('OCGs')),
    })),
  };
}

/** The catalog's entry for the layers of all documents that went into a file; nothing when there are none. */
export function layerProperties(documents: readonly LayerSettings[]): PdfDictionary | undefined {
  const join = <Entry extends PdfValue>(pick: (settings: LayerSettings) => Entry[]) => documents.flatMap(pick);
  const all = join(({ all }) => all);
  if (!all.length) return undefined;
  return { OCGs: all, D: { Order: all, OFF: join(({ hidden }) => hidden), AS: join(({ automatic }) => automatic) } };
}

function entriesOf(list: mupdf.PDFObject): mupdf.PDFObject[] {
  return list.isArray() ? Array.from({ length: list.length }, (_, index) => list.get(index)) : [];
}
