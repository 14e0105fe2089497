import { constants, inflateRawSync, inflateSync } from 'node:zlib';
import type { ContentDamage } from '../../app/shared/intake/inspectCommand.ts';
import type * as mupdf from '../pdf/mupdf.ts';
import { entriesOf } from '../pdf/objects.ts';
import { readStream } from '../pdf/pageContent.ts';

export interface Unpacked {
  bytes: Uint8Array;
  damage?: ContentDamage;
  /** All is there but the checksum at the very end. */
  isTailCut?: boolean;
}

/** Of what one page or form holds when unpacked, in bytes. The largest maps have a fifth of it. */
export const MOST_CONTENT = 128 * 1024 * 1024;

/** Unpacks content and tells what is wrong with its data; the PDF library passes over that without a word. */
export function unpack(stream: mupdf.PDFObject): Unpacked {
  const filters = filtersOf(stream);
  if (!filters.length) return { bytes: rawData(stream) };
  const isPlain = filters.every((filter) => filter === 'FlateDecode') && !hasPredictor(stream);
  if (!isPlain) return { bytes: readStream(stream) };
  let unpacked: Unpacked = { bytes: rawData(stream) };
  for (const _ of filters) {
    if (!unpacked.bytes.length) break;
    const next = inflate(unpacked.bytes);
    unpacked = { ...unpacked, ...next };
  }
  // What came out before the break is drawn, and has to be looked at as well.
  return unpacked.damage && !unpacked.bytes.length ? { ...unpacked, bytes: readStream(stream) } : unpacked;
}

/** A copy, since the library's memory moves when it grows. */
export function rawData(stream: mupdf.PDFObject): Uint8Array {
  const buffer = stream.readRawStream();
  const bytes = buffer.asUint8Array().slice();
  buffer.destroy();
  return bytes;
}

export function filtersOf(stream: mupdf.PDFObject): string[] {
  const filter = stream.get('Filter');
  return (filter.isName() ? [filter] : entriesOf(filter)).map((name) => name.asName());
}

function hasPredictor(stream: mupdf.PDFObject): boolean {
  const parameters = stream.get('DecodeParms');
  const all = parameters.isArray() ? entriesOf(parameters) : [parameters];
  return all.some((each) => each.isDictionary() && each.get('Predictor').asNumber() > 1);
}

/** In one piece where that is possible: putting many together takes longer than unpacking them. */
const optionsFor = ({ length }: Uint8Array) => ({
  maxOutputLength: MOST_CONTENT,
  chunkSize: Math.min(16 * 1024 * 1024, Math.max(1024, 10 * length)),
});
const HEADER_LENGTH = 2;

function inflate(data: Uint8Array): Unpacked {
  try {
    return { bytes: inflateSync(data, optionsFor(data)) };
  } catch (error) {
    if (!isCutOff(error) && !isDamage(error)) throw error;
    const whole = inflateWithoutChecksum(data);
    if (isCutOff(error)) {
      if (whole) return { bytes: whole, isTailCut: true };
      const bytes = inflateSync(data, { ...optionsFor(data), finishFlush: constants.Z_SYNC_FLUSH });
      return isLeftOpen(data) ? { bytes } : { bytes, damage: 'truncated' };
    }
    if (whole) return { bytes: whole, damage: 'checksum' };
    return {
      bytes: new Uint8Array(),
      damage: /header|compression method/.test((error as Error).message) ? 'undecodable' : 'corrupt',
    };
  }
}

/**
 * Some programs that draw comments and fields write all of the data and never close it. It ends with the empty block
 * that brings the last bytes out, perhaps with a line end behind it.
 */
function isLeftOpen(data: Uint8Array): boolean {
  return /\0\0\xff\xff[\r\n]*$/.test(Buffer.from(data.subarray(-6)).toString('latin1'));
}

function inflateWithoutChecksum(data: Uint8Array): Uint8Array | undefined {
  try {
    return inflateRawSync(data.subarray(HEADER_LENGTH), optionsFor(data));
  } catch (error) {
    if (isCutOff(error) || isDamage(error)) return undefined;
    throw error;
  }
}

const codeOf = (error: unknown) => (error as NodeJS.ErrnoException).code;
const isCutOff = (error: unknown) => codeOf(error) === 'Z_BUF_ERROR';
const isDamage = (error: unknown) => codeOf(error) === 'Z_DATA_ERROR';
