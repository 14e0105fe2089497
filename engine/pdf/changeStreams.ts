import { deflateSync } from 'node:zlib';
import type * as mupdf from './mupdf.ts';

/** Adds a stream to a document that is changed in memory. */
export function addStream(pdf: mupdf.PDFDocument, content: Uint8Array | string, dictionary = {}): mupdf.PDFObject {
  return pdf.addRawStream(deflateSync(content), { ...dictionary, Filter: 'FlateDecode' });
}

/** For a stream that is the same wherever it is used, such as a form. */
export function replaceStream(stream: mupdf.PDFObject, content: Uint8Array | string): void {
  stream.writeRawStream(deflateSync(content));
  stream.put('Filter', 'FlateDecode');
  stream.delete('DecodeParms');
}

/** Other pages may draw with the same streams: they keep theirs. */
export function replaceContent(pdf: mupdf.PDFDocument, page: mupdf.PDFObject, content: Uint8Array | string): void {
  page.put('Contents', addStream(pdf, content));
}
