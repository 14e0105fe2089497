import { type Operation, readOperations } from './contentStream.ts';
import type * as mupdf from './mupdf.ts';
import { entriesOf, isForm, isTile, resourcesWithin } from './objects.ts';
import { readContent } from './pageContent.ts';
import { INVISIBLE } from './textModes.ts';

/** Names of the fonts that a page writes with and its file does not hold. A press takes others in their place. */
export function missingFonts(page: mupdf.PDFPage): string[] {
  const object = page.getObject();
  if (!namesMissingFonts(object)) return [];
  const names = new Set<string>();
  const seen = new Set<string>();

  const read = (content: Uint8Array, resources: mupdf.PDFObject, startMode: number) => {
    let missing: string | undefined;
    let mode = startMode;
    const saved: [typeof missing, number][] = [];
    for (const operation of readOperations(content)) {
      const { operator } = operation;
      const named = (kind: string, ...path: string[]) =>
        resources.get(kind, String(operation.operands.at(-1)).slice(1), ...path);
      if (operator === 'Tf') missing = nameIfMissing(resources.get('Font', String(operation.operands[0]).slice(1)));
      else if (operator === 'Tr') mode = operation.numbers[0] ?? 0;
      else if (operator === 'q') saved.push([missing, mode]);
      else if (operator === 'Q') [missing, mode] = saved.pop() ?? [missing, mode];
      else if (operator === 'Do') readForm(named('XObject'), resources, mode);
      else if (operator === 'gs') readForm(named('ExtGState', 'SMask', 'G'), resources, 0);
      else if (operator === 'scn' || operator === 'SCN') readForm(named('Pattern'), resources, 0);
      else if (missing && SHOWS_TEXT.has(operator) && mode !== INVISIBLE && hasLetters(operation)) names.add(missing);
    }
  };
  const readForm = (form: mupdf.PDFObject, outerResources: mupdf.PDFObject, mode: number) => {
    const key = `${form.asIndirect()} ${mode}`;
    if ((!isForm(form) && !isTile(form)) || seen.has(key)) return;
    seen.add(key);
    const own = form.get('Resources');
    read(readContent(form), own.isDictionary() ? own : outerResources, mode);
  };

  read(readContent(object.get('Contents')), object.getInheritable('Resources'), 0);
  return [...names];
}

const hasLetters = ({ operands }: Operation) =>
  operands.flat().some((value) => value instanceof Uint8Array && value.length > 0);

const FONT_FILES = ['FontFile', 'FontFile2', 'FontFile3'];
const SHOWS_TEXT = new Set(['Tj', 'TJ', "'", '"']);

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
