import { fstatSync, readSync } from 'node:fs';
import type * as mupdf from '../pdf/mupdf.ts';
import { parseValues } from '../pdf/parseValues.ts';
import { Reference } from '../pdf/values.ts';

const WINDOW = 16 * 1024;
const MOST_MENDED = 128 * 1024 * 1024;

interface WrongLength {
  dataStart: number;
  length: number;
}

/**
 * Finds streams whose stated length is wrong and gives them the right one, in memory: readers that trust the length
 * would miss the end of a drawing, or take it for damaged. Answers the numbers of these objects.
 */
export function mendStreamLengths(pdf: mupdf.PDFDocument, file: number): number[] {
  if (pdf.wasRepaired() || pdf.getTrailer().get('Encrypt').isDictionary()) return []; // The library did so itself.
  let mended = 0;
  const numbers: number[] = [];
  for (const [number, { dataStart, length }] of new ObjectScanner(pdf, file).wrongLengths()) {
    const stream = pdf.newIndirect(number);
    if (!stream.isStream() || (mended += length) > MOST_MENDED) continue;
    const data = Buffer.allocUnsafe(length);
    readSync(file, data, 0, length, dataStart);
    const filters = ['Filter', 'DecodeParms'].map((key) => [key, stream.get(key)] as const);
    stream.writeRawStream(data);
    for (const [key, value] of filters) if (!value.isNull()) stream.put(key, value);
    numbers.push(number);
  }
  return numbers;
}

/** Goes from object to object as they lie in the file, over the data of streams as far as their length is right. */
class ObjectScanner {
  readonly #pdf: mupdf.PDFDocument;
  readonly #file: number;
  readonly #size: number;
  #piece = Buffer.allocUnsafe(4 * WINDOW);
  #pieceStart = Number.POSITIVE_INFINITY;

  constructor(pdf: mupdf.PDFDocument, file: number) {
    this.#pdf = pdf;
    this.#file = file;
    this.#size = fstatSync(file).size;
  }

  wrongLengths(): Map<number, WrongLength> {
    const found = new Map<number, WrongLength>();
    for (let at = 0; at < this.#size; ) {
      const window = this.#read(at, WINDOW);
      const start = /(\d+)[ \r\n]+\d+[ \r\n]+obj\b/.exec(window.toString('latin1', 0, 1024)) ?? beginIn(window);
      if (!start) {
        at += Math.max(1, window.length - 32); // One may begin at the very end.
        continue;
      }
      const number = Number(start[1]);
      found.delete(number); // A later version of an object replaces the earlier one.
      at = this.#passObject(at + start.index + start[0].length, number, found);
    }
    return found;
  }

  /** Answers where the object ends that has begun. */
  #passObject(from: number, number: number, found: Map<number, WrongLength>): number {
    for (let length = WINDOW; ; length *= 4) {
      const window = this.#read(from, length);
      const end = window.indexOf('endobj');
      const header = end < 0 ? window : window.subarray(0, end);
      const keyword = />>\s*stream(\r\n|\n|\r)/.exec(header.toString('latin1'));
      if (keyword) {
        const dataStart = from + keyword.index + keyword[0].length;
        return this.#passData(dataStart, window.subarray(0, keyword.index + 2), number, found);
      }
      if (end >= 0) return from + end;
      if (window.length < length) return from + window.length;
    }
  }

  #passData(dataStart: number, dictionary: Buffer, number: number, found: Map<number, WrongLength>): number {
    const stated = this.#lengthIn(dictionary);
    const behind = this.#read(dataStart + stated, 32).toString('latin1');
    if (/^\s*end(stream|obj)/.test(behind)) return dataStart + stated;
    const end = this.#find('endstream', dataStart);
    if (end < 0) return dataStart;
    const last = this.#read(end - 2, 2).toString('latin1');
    const lineEnd = last === '\r\n' ? 2 : /[\r\n]$/.test(last) ? 1 : 0;
    found.set(number, { dataStart, length: Math.max(0, end - lineEnd - dataStart) });
    return end;
  }

  #lengthIn(dictionary: Buffer): number {
    const [values] = parseValues(dictionary);
    const length = (values as { Length?: unknown } | undefined)?.Length;
    if (length instanceof Reference) return this.#pdf.newIndirect(length.number).asNumber();
    return typeof length === 'number' && length >= 0 ? length : 0;
  }

  #find(text: string, from: number): number {
    const length = 1024 * 1024;
    for (let at = from; at < this.#size; at += length - text.length) {
      const found = this.#read(at, length).indexOf(text);
      if (found >= 0) return at + found;
    }
    return -1;
  }

  /** Out of a larger piece of the file, since the next object lies close by. */
  #read(at: number, length: number): Buffer {
    const end = Math.min(at + length, this.#size);
    if (at < this.#pieceStart || end > this.#pieceStart + this.#piece.length) {
      if (length > this.#piece.length) this.#piece = Buffer.allocUnsafe(length);
      this.#pieceStart = at;
      readSync(this.#file, this.#piece, 0, this.#piece.length, at);
    }
    return this.#piece.subarray(at - this.#pieceStart, Math.max(at, end) - this.#pieceStart);
  }
}

const beginIn = (window: Buffer) => /(\d+)[ \r\n]+\d+[ \r\n]+obj\b/.exec(window.toString('latin1'));
