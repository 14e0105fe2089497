import { decodeJbig2 } from './decodeJbig2.ts';
import type * as mupdf from './mupdf.ts';
import { entriesOf, resourcesWithin } from './objects.ts';

/**
 * Unpacks the JBIG2 pictures of a page in memory: the library can't read those that are refined step by step, as some
 * scanners write them, and draws them black.
 */
export function unpackJbig2(page: mupdf.PDFObject): void {
  const seen = new Set<number>();
  for (const resources of resourcesWithin(page, { masks: true })) {
    for (const picture of entriesOf(resources.get('XObject'))) {
      if (!picture.isStream() || seen.has(picture.asIndirect())) continue;
      seen.add(picture.asIndirect());
      unpack(picture);
    }
  }
}

/** An A0 page at 600 dpi has fewer. */
const MOST_PIXELS = 600_000_000;

function unpack(picture: mupdf.PDFObject): void {
  if (only(picture.get('Filter')).toString() !== '/JBIG2Decode') return;
  const parameters = only(picture.get('DecodeParms'));
  const globals = parameters.isDictionary() ? parameters.get('JBIG2Globals') : parameters;
  const [width, height] = [picture.get('Width').asNumber(), picture.get('Height').asNumber()];
  if (!(width * height < MOST_PIXELS)) return;
  const data = picture.readRawStream().asUint8Array().slice(); // The library's memory moves when it grows.
  const shared = globals.isStream() ? globals.readStream().asUint8Array() : new Uint8Array();
  const pixels = decodeJbig2(data, shared, width, height);
  if (pixels?.length !== Math.ceil(width / 8) * height) return;
  picture.writeRawStream(pixels);
  picture.delete('Filter');
  picture.delete('DecodeParms');
}

/** Of a list, if it has but one entry. */
const only = (value: mupdf.PDFObject) => (value.isArray() && value.length === 1 ? value.get(0) : value);
