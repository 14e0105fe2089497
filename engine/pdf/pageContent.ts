import type * as mupdf from './mupdf.ts';
import { entriesOf } from './objects.ts';

/** Those that a page's content is divided into. */
export function contentStreams(contents: mupdf.PDFObject): mupdf.PDFObject[] {
  return contents.isStream() ? [contents] : entriesOf(contents).filter((entry) => entry.isStream());
}

/** A page's content, which may be divided: an operator can begin in one stream and end in the next, but no word is cut. */
export function readContent(contents: mupdf.PDFObject): Uint8Array {
  if (contents.isStream()) return readStream(contents);
  const lineEnd = Buffer.from('\n');
  return Buffer.concat(contentStreams(contents).flatMap((stream) => [readStream(stream), lineEnd]));
}

/** A copy, since the library's memory moves when it grows. */
function readStream(stream: mupdf.PDFObject): Uint8Array {
  const buffer = stream.readStream();
  const bytes = buffer.asUint8Array().slice();
  buffer.destroy();
  return bytes;
}
