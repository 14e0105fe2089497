import { copyOf } from './dictionaries.ts';
import type * as mupdf from './mupdf.ts';

/**
 * Names that a page or a form gets for objects of its own. What it named until now stays, and what it shares with
 * others is not touched.
 */
export class OwnNames {
  readonly #pdf: mupdf.PDFDocument;
  readonly #holder: mupdf.PDFObject;
  readonly #kind: string;
  readonly #prefix: string;
  readonly #outer: mupdf.PDFObject | undefined;
  readonly #names = new Map<mupdf.PDFObject, string>();
  #dictionary: mupdf.PDFObject | undefined;
  #next = 1;

  /**
   * `kind` is the part of the resources in which the names stand, such as `XObject`. `outer` are the resources that a
   * form without any draws with, until it has its own.
   */
  constructor(pdf: mupdf.PDFDocument, holder: mupdf.PDFObject, kind: string, prefix: string, outer?: mupdf.PDFObject) {
    this.#pdf = pdf;
    this.#holder = holder;
    this.#kind = kind;
    this.#prefix = prefix;
    this.#outer = outer;
  }

  nameOf(object: mupdf.PDFObject): string {
    const known = this.#names.get(object);
    if (known) return known;
    this.#dictionary ??= this.#own();
    while (!this.#dictionary.get(this.#prefix + this.#next).isNull()) this.#next++;
    const name = this.#prefix + this.#next++;
    this.#dictionary.put(name, object);
    this.#names.set(object, name);
    return name;
  }

  #own(): mupdf.PDFObject {
    const former = this.#holder.getInheritable('Resources');
    const resources = copyOf(this.#pdf, former.isDictionary() ? former : (this.#outer ?? former));
    this.#holder.put('Resources', resources);
    return resources.put(this.#kind, copyOf(this.#pdf, resources.get(this.#kind)));
  }
}
