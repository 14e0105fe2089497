import type * as mupdf from './mupdf.ts';
import type { PdfWriter } from './PdfWriter.ts';
import { parseValues } from './parseValues.ts';
import { type PdfDictionary, type PdfValue, Reference } from './values.ts';
import { withoutJpegNotes } from './withoutJpegNotes.ts';

/** Content that is compressed already. */
export class Deflated {
  constructor(readonly bytes: Uint8Array) {}
}

/** What becomes other than it was. Objects are told by their number in the source. */
interface CopyRules {
  /** Takes an object's place, with all that only it refers to. */
  replacementOf?(object: number): PdfValue | undefined;
  /** The new content of a stream, made when its turn comes; its dictionary stays. */
  contentOf?(stream: number): Uint8Array | Deflated | undefined;
  /** Such inks leave nothing on the sheet any more. */
  isInkLeftOut?(name: string): boolean;
  /** The colour profile of RGB values where the source names none. */
  rgbProfile?: Reference | undefined;
}

/**
 * Copies objects of one PDF into another, each once, with everything they refer to. Streams stay compressed
 * as they are.
 */
export class ObjectCopier {
  readonly #writer: PdfWriter;
  readonly #source: mupdf.PDFDocument;
  readonly #rules: CopyRules;
  readonly #copies = new Map<number, PdfValue>();
  #copiesPages = false;

  constructor(writer: PdfWriter, source: mupdf.PDFDocument, rules: CopyRules = {}) {
    this.#writer = writer;
    this.#source = source;
    this.#rules = rules;
  }

  copy(object: mupdf.PDFObject): PdfValue {
    return this.#copyWhole((waiting) => this.#renumber(readObject(object), waiting));
  }

  /** What a page's content names: fonts, pictures, colours. */
  copyResources(object: mupdf.PDFObject): PdfDictionary {
    const resources = object.isDictionary() ? readObject(object.resolve()) : null;
    return this.#copyWhole((waiting) => this.#renumberResources(resources, waiting));
  }

  /** Everything that the document's readers can reach, pages included. Its writer finishes the copy with the answer. */
  copyDocument(): [catalog: Reference, information: PdfDictionary, origin: Uint8Array | undefined] {
    this.#copiesPages = true;
    const trailer = this.#source.getTrailer();
    const properties = trailer.get('Info');
    const information = properties.isDictionary() ? this.copy(properties.resolve()) : {};
    const origin = trailer.get('ID', 0);
    return [
      this.copy(trailer.get('Root')) as Reference,
      information as PdfDictionary,
      origin.isString() ? origin.asByteString() : undefined,
    ];
  }

  #copyWhole<Value>(copy: (waiting: Waiting[]) => Value): Value {
    const waiting: Waiting[] = [];
    const value = copy(waiting);
    for (let next = waiting.pop(); next; next = waiting.pop()) this.#copyObject(next, waiting);
    return value;
  }

  #copyObject({ number, copy, areResources }: Waiting, waiting: Waiting[]): void {
    const source = this.#source.newIndirect(number);
    const value = readObject(source.resolve());
    if (!this.#copiesPages && isLeftBehind(value)) {
      this.#writer.add(null, copy);
    } else if (source.isStream()) {
      const dictionary = this.#copiesPages ? value : withoutNotes(value as PdfDictionary);
      this.#copyStream(source, this.#renumber(dictionary, waiting) as PdfDictionary, copy);
    } else {
      this.#writer.add(areResources ? this.#renumberResources(value, waiting) : this.#renumber(value, waiting), copy);
    }
    source.destroy();
  }

  #copyStream(source: mupdf.PDFObject, dictionary: PdfDictionary, copy: Reference): void {
    const content = this.#rules.contentOf?.(source.asIndirect());
    if (content instanceof Deflated) {
      this.#writer.addRawStream({ ...dictionary, DecodeParms: undefined, Filter: '/FlateDecode' }, content.bytes, copy);
      return;
    }
    if (content) {
      this.#writer.addStream({ ...dictionary, DecodeParms: undefined }, content, copy);
      return;
    }
    const data = source.readRawStream();
    const bytes = data.asUint8Array();
    const isPhoto = !this.#copiesPages && [dictionary['Filter']].flat().join() === '/DCTDecode';
    this.#writer.addRawStream(dictionary, isPhoto ? withoutJpegNotes(bytes) : bytes, copy);
    data.destroy();
  }

  #renumber(value: PdfValue, waiting: Waiting[]): PdfValue {
    if (value instanceof Reference) return this.#copyOf(value.number, waiting);
    if (Array.isArray(value)) return this.#withoutInks(value).map((entry) => this.#renumber(entry, waiting));
    if (!isDictionary(value)) return value;
    const copy: PdfDictionary = {};
    for (const [key, entry = null] of Object.entries(value)) {
      if (key !== 'Resources') copy[key] = this.#renumber(entry, waiting);
      else if (entry instanceof Reference) copy[key] = this.#copyOf(entry.number, waiting, true);
      else copy[key] = this.#renumberResources(entry, waiting);
    }
    return copy;
  }

  #copyOf(number: number, waiting: Waiting[], areResources = false): PdfValue {
    const known = this.#copies.get(number);
    if (known !== undefined) return known;
    const replacement = this.#rules.replacementOf?.(number);
    if (replacement === undefined) {
      const copy = this.#writer.reserve();
      this.#copies.set(number, copy);
      waiting.push({ number, copy, areResources });
      return copy;
    }
    this.#copies.set(number, replacement);
    return replacement;
  }

  #renumberResources(value: PdfValue, waiting: Waiting[]): PdfDictionary {
    const resources = isDictionary(value) ? value : {};
    const { rgbProfile } = this.#rules;
    if (!rgbProfile) return this.#renumber(resources, waiting) as PdfDictionary;
    const { ColorSpace = null, ...others } = resources;
    const spaces = ColorSpace instanceof Reference ? this.#read(ColorSpace.number) : ColorSpace;
    return {
      ...(this.#renumber(others, waiting) as PdfDictionary),
      ColorSpace: {
        DefaultRGB: ['/ICCBased', rgbProfile],
        ...(this.#renumber(spaces, waiting) as PdfDictionary | null),
      },
    };
  }

  /** `/None` is the ink that never shows; the colours of the others keep their places. */
  #withoutInks(value: PdfValue[]): PdfValue[] {
    const [kind, inks, ...more] = value;
    const { isInkLeftOut } = this.#rules;
    if (!isInkLeftOut || (kind !== '/Separation' && kind !== '/DeviceN')) return value;
    const without = (ink: PdfValue) => (typeof ink === 'string' && isInkLeftOut(ink.slice(1)) ? '/None' : ink);
    return [kind, Array.isArray(inks) ? inks.map(without) : without(inks ?? null), ...more];
  }

  #read(number: number): PdfValue {
    return readObject(this.#source.newIndirect(number).resolve());
  }
}

/** An object that something copied refers to. */
interface Waiting {
  number: number;
  copy: Reference;
  areResources: boolean;
}

/** A reference stays one; any other object comes whole, with references inside. One that the file lacks is null. */
function readObject(object: mupdf.PDFObject): PdfValue {
  // With blanks: `/` alone is a name as well, and would run into what follows.
  return parseValues(Buffer.from(object.toString(false, true), 'latin1'))[0] ?? null;
}

function isDictionary(value: PdfValue): value is PdfDictionary {
  return (
    value !== null &&
    typeof value === 'object' &&
    !Array.isArray(value) &&
    !(value instanceof Uint8Array) &&
    !(value instanceof Reference)
  );
}

/**
 * An annotation or a bookmark leads back to its page, and from there to the whole document. Metadata tell where and by
 * whom a picture was made, which is nobody's business on a sheet.
 */
function isLeftBehind(value: PdfValue): boolean {
  const type = isDictionary(value) && value['Type'];
  return type === '/Page' || type === '/Pages' || type === '/Catalog' || type === '/Metadata';
}

/**
 * What programs note in pictures and drawings for themselves never prints: paths with people's names, former versions,
 * whole documents.
 */
const NOTES = new Set(['Metadata', 'PieceInfo', 'OPI', 'Ref']);

const withoutNotes = (dictionary: PdfDictionary): PdfDictionary =>
  Object.fromEntries(Object.entries(dictionary).filter(([key]) => !NOTES.has(key)));
