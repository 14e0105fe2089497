import type * as mupdf from './mupdf.ts';
import type { PdfWriter } from './PdfWriter.ts';
import { parseValues } from './parseValues.ts';
import { type PdfDictionary, type PdfValue, Reference } from './values.ts';

/**
 * Copies objects of one PDF into another, each once, with everything they refer to. Streams stay compressed
 * as they are.
 */
export class ObjectCopier {
  readonly #writer: PdfWriter;
  readonly #source: mupdf.PDFDocument;
  readonly #copies = new Map<number, Reference>();

  constructor(writer: PdfWriter, source: mupdf.PDFDocument) {
    this.#writer = writer;
    this.#source = source;
  }

  copy(object: mupdf.PDFObject): PdfValue {
    const waiting: number[] = [];
    const value = this.#renumber(readObject(object), waiting);
    for (let number = waiting.pop(); number !== undefined; number = waiting.pop()) {
      this.#copyObject(number, waiting);
    }
    return value;
  }

  /** The copy of an object that something copied refers to. */
  copyOf(object: mupdf.PDFObject): Reference | undefined {
    return object.isIndirect() ? this.#copies.get(object.asIndirect()) : undefined;
  }

  #copyObject(number: number, waiting: number[]): void {
    const source = this.#source.newIndirect(number);
    const copy = this.#copies.get(number);
    const value = readObject(source.resolve());
    if (isOfPageTree(value)) {
      // An annotation or a bookmark leads back to its page, and from there to the whole document.
      this.#writer.add(null, copy);
    } else if (source.isStream()) {
      const data = source.readRawStream();
      this.#writer.addRawStream(this.#renumber(value, waiting) as PdfDictionary, data.asUint8Array(), copy);
      data.destroy();
    } else {
      this.#writer.add(this.#renumber(value, waiting), copy);
    }
    source.destroy();
  }

  #renumber(value: PdfValue, waiting: number[]): PdfValue {
    if (value instanceof Reference) {
      let copy = this.#copies.get(value.number);
      if (!copy) {
        copy = this.#writer.reserve();
        this.#copies.set(value.number, copy);
        waiting.push(value.number);
      }
      return copy;
    }
    if (Array.isArray(value)) return value.map((entry) => this.#renumber(entry, waiting));
    if (value === null || typeof value !== 'object' || value instanceof Uint8Array) return value;
    return Object.fromEntries(
      Object.entries(value).map(([key, entry]) => [key, entry === undefined ? entry : this.#renumber(entry, waiting)]),
    );
  }
}

/** A reference stays one; any other object comes whole, with references inside. */
export function readObject(object: mupdf.PDFObject): PdfValue {
  return parseValues(Buffer.from(object.toString(true, true), 'latin1'))[0] ?? null;
}

function isOfPageTree(value: PdfValue): boolean {
  const type = value && typeof value === 'object' && 'Type' in value && value['Type'];
  return type === '/Page' || type === '/Pages' || type === '/Catalog';
}
