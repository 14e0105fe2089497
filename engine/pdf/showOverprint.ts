import type * as mupdf from './mupdf.ts';
import { entriesOf, isForm } from './objects.ts';

/**
 * For pictures only, since it changes the page in memory: the library draws an ink that overprints as if it covered
 * what lies below, and artwork under white ink shows as a blank shape. Multiplied with it, it shows what is printed.
 */
export function showOverprint(page: mupdf.PDFObject): void {
  const seen = new Set<number>();
  const show = (resources: mupdf.PDFObject) => {
    if (!resources.isDictionary()) return;
    if (entriesOf(resources.get('ColorSpace')).some(isInk)) entriesOf(resources.get('ExtGState')).forEach(blend);
    for (const object of entriesOf(resources.get('XObject'))) {
      if (!isForm(object) || seen.has(object.asIndirect())) continue;
      seen.add(object.asIndirect());
      show(object.get('Resources'));
    }
  };
  show(page.getInheritable('Resources'));
}

function isInk(space: mupdf.PDFObject): boolean {
  const kind = space.isArray() ? space.get(0).toString() : '';
  return kind === '/Separation' || kind === '/DeviceN';
}

/** A state without a blend mode keeps the former one, so what ends the overprint ends this too. */
function blend(state: mupdf.PDFObject): void {
  const areas = state.get('op');
  const overprint = areas.isBoolean() ? areas : state.get('OP');
  const mode = state.get('BM');
  if (!overprint.isBoolean() || !(mode.isNull() || mode.toString() === '/Normal')) return;
  state.put('BM', overprint.asBoolean() ? 'Multiply' : 'Normal');
}
