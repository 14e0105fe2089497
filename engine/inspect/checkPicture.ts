/*
 * Tells how much of a picture's data is there. The last filter decides the way: pixels that are
 * plain or only deflated are counted in bytes against the length that the picture's dictionary
 * promises, JPEG data goes to checkJpeg, and the other kinds have to be decoded. What cannot be
 * judged comes back as unsupported or with the grade unknown. An error thrown on the way becomes a
 * result too, so one unreadable picture does not end the inspection.
 */
import { constants, createInflate } from 'node:zlib';
import { decodeJbig2 } from '../pdf/decodeJbig2.ts';
import type * as mupdf from '../pdf/mupdf.ts';
import { entriesOf } from '../pdf/objects.ts';
import { readStream } from '../pdf/pageContent.ts';
import { checkJpeg, type ScanJpeg } from './checkJpeg.ts';
import { gradeOfLoss, type PictureState, WHOLE } from './pictureState.ts';
import { filtersOf, rawData } from './unpack.ts';

export async function checkPicture(picture: mupdf.PDFObject, scan: ScanJpeg): Promise<PictureState> {
  const filters = filtersOf(picture);
  // Filters are listed in the order in which they are undone, so the last one is what packed the
  // pixels themselves.
  const filter = filters.at(-1) ?? 'none';
  try {
    switch (filter) {
      case 'DCTDecode':
      case 'DCT':
        // The await matters: without it a rejected promise would pass by the catch below.
        return await checkJpeg(filters.length === 1 ? rawData(picture) : withoutLastFilter(picture, filters), scan);
      case 'FlateDecode':
      case 'Fl':
        // Data that is deflated inside another filter leaves the switch here and is unpacked by
        // the library.
        if (filters.length > 1) break;
        return checkPacked(rawData(picture), expectedLength(picture));
      case 'JBIG2Decode':
        return checkJbig2(picture);
      case 'JPXDecode':
        return checkJpeg2000(picture);
      case 'none':
        return gradeOf(rawData(picture).length, expectedLength(picture));
    }
    return checkByLibrary(picture, filter);
  } catch (error) {
    return { unsupported: 'unreadable', reason: (error as Error).name.toLowerCase() };
  }
}

/**
 * An expected length of 0 means that it could not be told, and counts as whole. Surplus bytes do
 * no harm. With 24,000 of 30,000 bytes there, 100 - 80 = 20 percent are missing.
 */
function gradeOf(length: number, expected: number): PictureState {
  if (!expected || length >= expected) return WHOLE;
  return gradeOfLoss(100 - (100 * length) / expected);
}

/** A JPEG that was packed once more. */
function withoutLastFilter(picture: mupdf.PDFObject, filters: readonly string[]): Uint8Array {
  const pdf = picture._doc;
  // The data goes back into the document for a moment, as a stream with all filters but the last.
  // Reading it undoes the outer ones and leaves the JPEG: for Flate and then DCT, only Flate is
  // undone.
  const outer = pdf.addRawStream(rawData(picture), { Filter: filters.slice(0, -1) });
  const data = readStream(outer);
  pdf.deleteObject(outer);
  return data;
}

// ---- Packed pixels ----------------------------------------------------------------------------

/** Unpacks pixels without keeping them, up to where the data ends or breaks. */
function checkPacked(data: Uint8Array, expected: number): Promise<PictureState> {
  // A hundredth of the expected length, within 1 KB and 256 KB: 3,000,000 bytes are counted in
  // steps of 30,000. Small steps keep the count close to the place where the data breaks.
  const chunkSize = Math.min(256 * 1024, Math.max(1024, Math.floor(expected / 100)));
  // With this flush, data that simply stops ends normally with what could be unpacked, instead of
  // raising an error. So an error below means broken data, not short data.
  const inflate = createInflate({ chunkSize, finishFlush: constants.Z_SYNC_FLUSH });
  return new Promise((resolve) => {
    let length = 0;
    const finish = (isChanged: boolean) => {
      inflate.destroy();
      const state = gradeOf(length, expected);
      // Data that breaks when nearly all pixels have come may have been altered before that place,
      // so it is not called whole or minor. A greater loss keeps its own grade.
      resolve(isChanged && (!state.grade || state.grade === 'minor') ? { grade: 'unknown' } : state);
    };
    inflate.on('data', (chunk: Uint8Array) => {
      length += chunk.length;
      if (length > 2 * expected) finish(false); // Whatever follows is not shown.
    });
    inflate.on('end', () => finish(false));
    inflate.on('error', () => finish(true));
    inflate.end(data);
  });
}

/** In bytes, as the pixels lie in the unpacked data. Nothing where that cannot be told. */
function expectedLength(picture: mupdf.PDFObject): number {
  // An RGB picture of 100 by 50 pixels with 8 bits takes 50 * 300 = 15,000 bytes, and 15,050 with
  // a predictor of 10 or more. Lines are rounded up to full bytes: a mask 10 pixels wide takes 2
  // bytes a line.
  const [width, height] = [picture.get('Width').asNumber(), picture.get('Height').asNumber()];
  const isMask = picture.get('ImageMask').asBoolean();
  const parts = isMask ? 1 : componentsOf(picture.get('ColorSpace'));
  const bits = isMask ? 1 : picture.get('BitsPerComponent').asNumber() || 8;
  const parameters = picture.get('DecodeParms');
  const last = parameters.isArray() ? parameters.get(parameters.length - 1) : parameters;
  // Each line begins with a byte that tells how it was packed.
  const more = last.isDictionary() && last.get('Predictor').asNumber() >= 10 ? 1 : 0;
  // For an unknown colour space, parts is 0. The extra byte is then left out as well, so that the
  // result is 0 and not a false small length.
  return height * (Math.ceil((width * parts * bits) / 8) + (parts ? more : 0));
}

/**
 * Numbers for each pixel as stored: an Indexed pixel is one number, whatever its palette holds. 0
 * stands for a space that is not known here.
 */
function componentsOf(space: mupdf.PDFObject): number {
  const name = space.isArray() ? space.get(0).asName() : space.asName();
  if (name === 'ICCBased') return space.get(1, 'N').asNumber();
  if (name === 'DeviceN') return space.get(1).length;
  if (/^(DeviceGray|CalGray|Indexed|Separation)$/.test(name)) return 1;
  if (/^(DeviceRGB|CalRGB|Lab)$/.test(name)) return 3;
  return name === 'DeviceCMYK' ? 4 : 0;
}

// ---- Other kinds ------------------------------------------------------------------------------

/** Unpacked they take four times as many bytes. */
const MOST_PIXELS = 40_000_000;

const pixelsOf = (picture: mupdf.PDFObject) => picture.get('Width').asNumber() * picture.get('Height').asNumber();

function checkJbig2(picture: mupdf.PDFObject): PictureState {
  const parameters = picture.get('DecodeParms');
  const own = parameters.isArray() ? entriesOf(parameters).at(-1) : parameters;
  const globals = own?.isDictionary() ? own.get('JBIG2Globals') : undefined;
  const shared = globals?.isStream() ? readStream(globals) : new Uint8Array();
  const [width, height] = [picture.get('Width').asNumber(), picture.get('Height').asNumber()];
  // These pixels have one bit each, so eight times as many are let through: 320 million.
  if (width * height > 8 * MOST_PIXELS) return { unsupported: 'JBIG2Decode', reason: 'too_large' };
  // A failure to decode does not tell how much is lost, hence unknown.
  return decodeJbig2(rawData(picture), shared, width, height) ? WHOLE : { grade: 'unknown' };
}

function checkJpeg2000(picture: mupdf.PDFObject): PictureState {
  if (pixelsOf(picture) > MOST_PIXELS) return { unsupported: 'JPXDecode_large', reason: 'too_large' };
  const start = Buffer.from(rawData(picture).subarray(0, 8)).toString('latin1');
  // The data is either a bare codestream, which begins with its marker, or a file whose first box
  // has jP in its type. Anything else is taken as no picture at all.
  if (!start.startsWith('\xff\x4f') && !start.includes('jP')) return { grade: 'missing', missing: 100 };
  try {
    const image = picture._doc.loadImage(picture);
    // Damage shows only when the pixels are decoded. They are released at once, as they can take
    // many megabytes.
    image.toPixmap().destroy();
    image.destroy();
    return WHOLE;
  } catch {
    return { grade: 'unknown' };
  }
}

function checkByLibrary(picture: mupdf.PDFObject, filter: string): PictureState {
  // When the length is 0, the picture passes as whole if the library can unpack it. If it throws,
  // checkPicture reports it as unreadable.
  const expected = expectedLength(picture);
  if (expected > 4 * MOST_PIXELS) return { unsupported: `${filter}_large`, reason: 'too_large' };
  return gradeOf(readStream(picture).length, expected);
}
