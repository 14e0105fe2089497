import { type Operation, readOperations } from './contentStream.ts';
import { GraphicsState, operatorsFor, START, type State } from './GraphicsState.ts';
import type * as mupdf from './mupdf.ts';
import { entriesOf, isForm, isTile, resourcesWithin } from './objects.ts';
import { readContent } from './pageContent.ts';
import { INVISIBLE, SHOWS_TEXT } from './textModes.ts';

/** Names of the fonts that a page writes with and its file does not hold. A press takes others in their place. */
export function missingFonts(page: mupdf.PDFPage): string[] {
  const object = page.getObject();
  if (!namesMissingFonts(object)) return [];
  const names = new Set<string>();
  const seen = new Set<string>();

  const read = (content: Uint8Array, resources: mupdf.PDFObject, start: TextState) => {
    const state = new GraphicsState(resources, start, { fontOf: nameIfMissing });
    for (const operation of readOperations(content, OPERATORS)) {
      const { operator } = operation;
      const named = (kind: string, ...path: string[]) =>
        resources.get(kind, String(operation.operands.at(-1)).slice(1), ...path);
      const { font, textMode } = state.now;
      if (operator === 'Do') readForm(named('XObject'), resources, state.now);
      else if (operator === 'scn' || operator === 'SCN') readForm(named('Pattern'), resources);
      else if (SHOWS_TEXT.has(operator)) {
        if (font && textMode !== INVISIBLE && hasLetters(operation)) names.add(font);
      } else {
        if (operator === 'gs') readForm(named('ExtGState', 'SMask', 'G'), resources);
        state.apply(operation);
      }
    }
  };
  const readForm = (form: mupdf.PDFObject, outerResources: mupdf.PDFObject, start: TextState = START) => {
    const key = `${form.asIndirect()} ${start.textMode} ${start.font}`;
    if ((!isForm(form) && !isTile(form)) || seen.has(key)) return;
    seen.add(key);
    const own = form.get('Resources');
    read(readContent(form), own.isDictionary() ? own : outerResources, start);
  };

  read(readContent(object.get('Contents')), object.getInheritable('Resources'), START);
  return [...names];
}

const hasLetters = ({ operands }: Operation) =>
  operands.flat().some((value) => value instanceof Uint8Array && value.length > 0);

const FONT_FILES = ['FontFile', 'FontFile2', 'FontFile3'];
const OPERATORS = operatorsFor(['font', 'textMode'], ['Do', 'scn', 'SCN', ...SHOWS_TEXT]);
/** With the name of a font that is missing. */
type TextState = State<undefined, string | undefined>;

/** Looks no further than the lists of fonts: most pages need not be read for them. */
function namesMissingFonts(page: mupdf.PDFObject): boolean {
  for (const resources of resourcesWithin(page, { masks: true })) {
    if (entriesOf(resources.get('Font')).some(isMissing)) return true;
  }
  return false;
}

export function isMissing(font: mupdf.PDFObject): boolean {
  if (!font.isDictionary() || font.get('Subtype').toString() === '/Type3') return false; // It is drawn by the page itself.
  const described = font.get('DescendantFonts').isArray() ? ['DescendantFonts', 0] : [];
  return !FONT_FILES.some((file) => font.get(...described, 'FontDescriptor', file).isStream());
}

/** Without the letters that mark a font of which only some characters are there. */
function nameIfMissing(font: mupdf.PDFObject): string | undefined {
  if (!isMissing(font)) return undefined;
  const name = font.get('BaseFont');
  return name.isName() ? name.asName().replace(/^[A-Z]{6}\+/, '') : '?';
}
