import type { ImposeWarning } from '../../app/shared/impose/imposeCommand.ts';
import type * as mupdf from '../pdf/mupdf.ts';
import { entriesOf } from '../pdf/objects.ts';
import { hiddenLayers } from '../pdf/SheetLayers.ts';

/** Readers may show a layer by how near one looks, in which language, or to whom. On a sheet it is there or not. */
const DEPENDS_ON_READER = ['Zoom', 'Language', 'User'];

/** Sheets show the layers that the book prints. */
export function warnOfLayers(pdf: mupdf.PDFDocument): ImposeWarning[] {
  const properties = pdf.getTrailer().get('Root', 'OCProperties');
  if (!properties.isDictionary()) return [];
  const rules = entriesOf(properties.get('D', 'AS'));
  const differ = rules.some((rule) => {
    const uses = entriesOf(rule.get('Category')).map((use) => use.asName());
    const wanted = DEPENDS_ON_READER.filter((use) => uses.includes(use));
    return entriesOf(rule.get('OCGs')).some((layer) => wanted.some((use) => layer.get('Usage', use).isDictionary()));
  });
  const [onScreen, inPrint] = [hiddenLayers(properties, 'View'), hiddenLayers(properties, 'Print')];
  const hasPrintState = onScreen.size !== inPrint.size || [...onScreen].some((layer) => !inPrint.has(layer));
  const codes = [...(differ ? ['layers_differ'] : []), ...(hasPrintState ? ['layers_print_state'] : [])];
  return codes.map((code) => ({ code, level: 'review', pages: [], values: {} }));
}
