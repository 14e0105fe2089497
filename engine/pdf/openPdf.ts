import { closeSync, existsSync, fstatSync, openSync, readSync } from 'node:fs';
import { isPdfFault, type PdfFault } from '../../app/shared/partFaults.ts';
import { hasItsEnd } from '../hasItsEnd.ts';
import * as mupdf from './mupdf.ts';
import { readAhead } from './readAhead.ts';

/** The library keeps file positions in 32 bits. */
export const LARGEST_FILE = 2 ** 31 - 1;

/** What may stand behind the end of a complete PDF, in bytes. */
const MOST_BEHIND_END = 100_000;

/** The library keeps fonts and pictures for the next page; emptying that store each time costs half of a thumbnail. */
const FILES_BETWEEN_CLEANING = 20;
let filesOpened = 0;

/**
 * Opens a PDF for the time of `use`. What is wrong with it is thrown as a `PdfFault`, and whoever opens it finds the
 * same one.
 */
export function withPdf<Result>(path: string, use: (pdf: mupdf.PDFDocument) => Result): Result {
  if (!existsSync(path)) throw new Error('ERR_PDF_NOT_FOUND');
  const file = openSync(path, 'r');
  let opened: OpenDocument | undefined;
  try {
    if (fstatSync(file).size > LARGEST_FILE) throw fault('ERR_PDF_TOO_LARGE');
    opened = openInPieces(file);
    const pdf = opened.document;
    if (!(pdf instanceof mupdf.PDFDocument)) throw fault('ERR_NO_PDF');
    if (pdf.needsPassword()) throw fault('ERR_PDF_PASSWORD');
    // What a copy that was broken off has left opens too, and shows no cut line or half of the picture.
    if (pdf.wasRepaired() && !hasItsEnd(path, '.pdf', MOST_BEHIND_END)) throw fault('ERR_PDF_INCOMPLETE');
    if (!hasFirstPage(pdf)) throw fault(pdf.wasRepaired() ? 'ERR_PDF_DAMAGED' : 'ERR_PDF_NO_PAGE');
    return use(pdf);
  } catch (error) {
    throw faultBehind(error, path, file);
  } finally {
    opened?.close();
    if (++filesOpened % FILES_BETWEEN_CLEANING === 0) mupdf.emptyStore();
    closeSync(file);
  }
}

interface OpenDocument {
  document: mupdf.Document;
  /** The file itself stays open. */
  close(): void;
}

/** Whatever the library can make something of. It reads the file piece by piece as needed, never as a whole. */
export function openInPieces(file: number): OpenDocument {
  const { size } = fstatSync(file);
  const stream = new mupdf.Stream({
    fileSize: () => size,
    read: readAhead(file),
    close: () => undefined,
  });
  try {
    const document = mupdf.Document.openDocument(stream, 'application/pdf');
    const close = () => {
      document.destroy();
      stream.destroy();
    };
    return { document, close };
  } catch (error) {
    stream.destroy();
    throw error;
  }
}

const fault = (code: PdfFault, cause?: unknown) => new Error(code, { cause });

/** The number of pages that a document states may be wrong. Loading one would draw its annotations for nothing. */
function hasFirstPage(pdf: mupdf.PDFDocument): boolean {
  try {
    pdf.findPage(0);
    return true;
  } catch (error) {
    if (isCrash(error)) throw error;
    return false;
  }
}

/** The library tells what it can't read by plain errors; those of the disk and of this program are no fault of the file. */
function faultBehind(error: unknown, path: string, file: number): unknown {
  if (isCrash(error)) return fault('ERR_PDF_TOO_COMPLEX', error);
  if (!(error instanceof Error) || error.name !== 'Error' || 'syscall' in error || isPdfFault(error.message)) {
    return error;
  }
  if (/[mc]alloc|stack overflow/.test(error.message)) return fault('ERR_PDF_TOO_COMPLEX', error);
  if (/encryption/.test(error.message)) return fault('ERR_PDF_PASSWORD', error);
  if (!beginsAsPdf(file)) return fault('ERR_NO_PDF', error);
  return fault(hasItsEnd(path, '.pdf', MOST_BEHIND_END) ? 'ERR_PDF_DAMAGED' : 'ERR_PDF_INCOMPLETE', error);
}

/** The library's compiled code ran out of its stack or memory. */
function isCrash(error: unknown): boolean {
  return error instanceof RangeError || (error instanceof Error && error.name === 'RuntimeError');
}

function beginsAsPdf(file: number): boolean {
  const start = Buffer.alloc(1024); // Programs may write something before it.
  readSync(file, start, 0, start.length, 0);
  return start.includes('%PDF-');
}
