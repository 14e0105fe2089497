import { writeFileSync } from 'node:fs';
import * as mupdf from 'mupdf';

export interface TestPage {
  /** In points. */
  size: [width: number, height: number];
  content?: string;
  /** Spot colours that the content may use, each by its own name. */
  inks?: readonly string[];
}

/** Writes a small PDF for a test; its content may use the font `F1`. */
export function makePdf(path: string, ...pages: TestPage[]): string {
  const pdf = new mupdf.PDFDocument();
  const font = pdf.addSimpleFont(new mupdf.Font('Helvetica'), 'Latin');
  const separation = (ink: string) => [pdf.newName('Separation'), pdf.newName(ink), pdf.newName('DeviceGray'), {}];
  for (const { size, content = '', inks = [] } of pages) {
    const ColorSpace = Object.fromEntries(inks.map((ink) => [ink, pdf.addObject(separation(ink))]));
    pdf.insertPage(-1, pdf.addPage([0, 0, ...size], 0, { Font: { F1: font }, ColorSpace }, content));
  }
  writeFileSync(path, pdf.saveToBuffer('').asUint8Array());
  pdf.destroy();
  return path;
}
