import type * as mupdf from './mupdf.ts';
import { entriesOf, isSpotColor, resourcesWithin } from './objects.ts';

/**
 * For pictures only, since it changes the page in memory: the library draws an ink that overprints as if it covered
 * what lies below, and artwork under white ink shows as a blank shape. Multiplied with it, it shows what is printed.
 * Process colours need that only where former spot colours are among them.
 */
export function showOverprint(page: mupdf.PDFObject, ofProcessColors = false): void {
  for (const resources of resourcesWithin(page)) {
    const isNeeded = ofProcessColors || entriesOf(resources.get('ColorSpace')).some(isSpotColor);
    if (isNeeded) entriesOf(resources.get('ExtGState')).forEach(blend);
  }
}

/** A state without a blend mode keeps the former one, so what ends the overprint ends this too. */
function blend(state: mupdf.PDFObject): void {
  const areas = state.get('op');
  const overprint = areas.isBoolean() ? areas : state.get('OP');
  const mode = state.get('BM');
  if (!overprint.isBoolean() || !(mode.isNull() || mode.toString() === '/Normal')) return;
  state.put('BM', overprint.asBoolean() ? 'Multiply' : 'Normal');
}
