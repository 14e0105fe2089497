import type * as mupdf from './mupdf.ts';

/** Programs that fill in a form often leave its fields as they looked before, and ask the reader to draw them all. */
export const leavesFieldsToReader = (pdf: mupdf.PDFDocument) =>
  pdf.getTrailer().get('Root', 'AcroForm', 'NeedAppearances').asBoolean();

/** The page with its fields as the file has them, whatever it asks the reader for. */
export function loadWithFields(pdf: mupdf.PDFDocument, index: number): mupdf.PDFPage {
  if (!leavesFieldsToReader(pdf)) return pdf.loadPage(index) as mupdf.PDFPage;
  const form = pdf.getTrailer().get('Root', 'AcroForm');
  form.put('NeedAppearances', false);
  const page = pdf.loadPage(index) as mupdf.PDFPage;
  form.put('NeedAppearances', true);
  return page;
}

/** Whether a field shows something else than what was typed or chosen. */
export function isOutdated(field: mupdf.PDFWidget): boolean {
  if (!(field.isText() || field.isComboBox()) || field.isPassword()) return false;
  const drawing = field.toDisplayList();
  const text = drawing.toStructuredText('');
  const shown = text.asText();
  text.destroy();
  drawing.destroy();
  const typed = wordsIn(field);
  return !isAlike(comparable(shown), comparable(typed)) && !isSameNumber(shown, typed);
}

/** "1,234.50 €" for 1234.5: scripts of the form write it so, which nobody runs here. */
function isSameNumber(shown: string, typed: string): boolean {
  const [, decimals = ''] = /[.,](\d{1,2})\D*$/.exec(shown) ?? [];
  const unit = 10 ** -decimals.length;
  const value = Number(shown.replace(/\D/g, '')) * unit * (/[-−(]/.test(shown) ? -1 : 1);
  return /\d/.test(shown) && typed.trim() !== '' && Math.abs(value - Number(typed)) < unit / 2;
}

/** Lines break where a program wants, and some write two letters as one. */
const comparable = (text: string) => Array.from(text.normalize('NFKC').replace(/\s/g, ''));

/** Not every font tells which letters it shows. */
const UNKNOWN = '\uFFFD';

const isAlike = (shown: readonly string[], typed: readonly string[]) =>
  shown.length === typed.length && shown.every((letter, at) => letter === UNKNOWN || letter === typed[at]);

/** Lists can have a code for each of their words. The library would draw the code. */
function wordsIn(field: mupdf.PDFWidget): string {
  const value = field.getValue();
  const at = field.isComboBox() ? field.getOptions(true).indexOf(value) : -1;
  return field.getOptions()[at] ?? value;
}

export function drawField(pdf: mupdf.PDFDocument, field: mupdf.PDFWidget): void {
  const words = wordsIn(field);
  const object = field.getObject();
  const own = object.get('V');
  if (words !== field.getValue()) object.put('V', pdf.newString(words));
  field.update();
  if (own.isNull()) object.delete('V');
  else object.put('V', own);
}
