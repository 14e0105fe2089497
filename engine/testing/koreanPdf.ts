/*
 * Builds a one-page PDF with mupdf, writing the text as glyph numbers.
 */
import { readFileSync } from 'node:fs';
import { createRequire } from 'node:module';
import * as mupdf from 'mupdf';

/** A page with one line of text, in a font that the file brings along. */
export function koreanPdf(text: string): Uint8Array {
  const file = '@expo-google-fonts/noto-sans-kr/400Regular/NotoSansKR_400Regular.ttf';
  const font = new mupdf.Font('Noto', readFileSync(createRequire(import.meta.url).resolve(file)));
  // Array.from walks code points, not UTF-16 units. Glyph 300 becomes 012c, four digits like all
  // below 65536.
  const letters = Array.from(text, (letter) => font.encodeCharacter(letter).toString(16).padStart(4, '0'));
  const pdf = new mupdf.PDFDocument();
  const content = `BT /K 20 Tf 10 40 Td <${letters.join('')}> Tj ET`;
  pdf.insertPage(-1, pdf.addPage([0, 0, 200, 100], 0, { Font: { K: pdf.addFont(font) } }, content));
  pdf.subsetFonts();
  // Copied, because the view lies in WebAssembly memory that may be reused later.
  const bytes = pdf.saveToBuffer('').asUint8Array().slice();
  pdf.destroy();
  return bytes;
}
