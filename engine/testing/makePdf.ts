import { writeFileSync } from 'node:fs';
import * as mupdf from 'mupdf';

export interface TestPage {
  /** In points. */
  size: [width: number, height: number];
  content?: string;
}

/** Writes a small PDF for a test; its content may use the font `F1`. */
export function makePdf(path: string, ...pages: TestPage[]): string {
  const pdf = new mupdf.PDFDocument();
  const font = pdf.addSimpleFont(new mupdf.Font('Helvetica'), 'Latin');
  for (const { size, content = '' } of pages) {
    pdf.insertPage(-1, pdf.addPage([0, 0, ...size], 0, { Font: { F1: font } }, content));
  }
  writeFileSync(path, pdf.saveToBuffer('').asUint8Array());
  pdf.destroy();
  return path;
}
