import { closeSync, fstatSync, openSync, readSync } from 'node:fs';
import { hasItsEnd } from '../hasItsEnd.ts';
import * as mupdf from './mupdf.ts';

/** The library keeps file positions in 32 bits. */
const LARGEST_FILE = 2 ** 31 - 1;

/** The library keeps fonts and pictures for the next page; emptying that store each time costs half of a thumbnail. */
const FILES_BETWEEN_CLEANING = 20;
let opened = 0;

/** Opens a PDF for the time of `use`. The file is read piece by piece as needed, never as a whole. */
export function withPdf<Result>(path: string, use: (pdf: mupdf.PDFDocument) => Result): Result {
  const file = openSync(path, 'r');
  let stream: mupdf.Stream | undefined;
  let pdf: mupdf.Document | undefined;
  try {
    const { size } = fstatSync(file);
    if (size > LARGEST_FILE) throw new Error('PDF files of 2 GB and more cannot be opened');
    stream = new mupdf.Stream({
      fileSize: () => size,
      read: (memory, offset, length, position) => readSync(file, memory, offset, length, position),
      close: () => undefined,
    });
    pdf = mupdf.Document.openDocument(stream, 'application/pdf');
    if (!(pdf instanceof mupdf.PDFDocument)) throw new Error('The file is no PDF');
    if (pdf.needsPassword()) throw new Error('The PDF is protected by a password');
    return use(pdf);
  } finally {
    pdf?.destroy();
    stream?.destroy();
    if (++opened % FILES_BETWEEN_CLEANING === 0) mupdf.emptyStore();
    closeSync(file);
  }
}

/** What may stand behind the end of a complete PDF, in bytes. */
const MOST_BEHIND_END = 100_000;

/**
 * The same for a PDF that will be printed and cut. The library also opens what a copy that was broken off has left,
 * and shows it without the cut line or half of the picture.
 */
export function withWholePdf<Result>(path: string, use: (pdf: mupdf.PDFDocument) => Result): Result {
  return withPdf(path, (pdf) => {
    if (pdf.wasRepaired() && !hasItsEnd(path, '.pdf', MOST_BEHIND_END)) {
      throw new Error('The PDF is damaged: its end is missing');
    }
    return use(pdf);
  });
}
