import type * as mupdf from './mupdf.ts';
import { entriesOf } from './objects.ts';

/** Those that a page's content is divided into. */
export function contentStreams(contents: mupdf.PDFObject): mupdf.PDFObject[] {
  return contents.isStream() ? [contents] : entriesOf(contents).filter((entry) => entry.isStream());
}

/** The content of a page, which may be divided, or of a form. */
export function readContent(contents: mupdf.PDFObject): Uint8Array {
  return joinContents(contentStreams(contents).map(readStream));
}

/** An operator can begin in one stream of a page and end in the next, but no word is cut. */
export function joinContents(streams: readonly Uint8Array[]): Uint8Array {
  if (streams.length === 1) return streams[0]!;
  const lineEnd = Buffer.from('\n');
  return Buffer.concat(streams.flatMap((stream) => [stream, lineEnd]));
}

/** Unpacked by the library. A copy, since its memory moves when it grows. */
export function readStream(stream: mupdf.PDFObject): Uint8Array {
  const buffer = stream.readStream();
  const bytes = buffer.asUint8Array().slice();
  buffer.destroy();
  return bytes;
}
