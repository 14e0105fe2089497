import { type LayerSettings, layerSettingsOf } from './layers.ts';
import * as mupdf from './mupdf.ts';
import { ObjectCopier } from './ObjectCopier.ts';
import type { PdfWriter } from './PdfWriter.ts';
import { readContent } from './pageContent.ts';
import type { PdfDictionary, Reference } from './values.ts';

/** A page as a form that can be placed as often as needed; it fills the box from 0, 0 to its size, in points. */
export interface PageForm {
  form: Reference;
  width: number;
  height: number;
}

/** Copies pages of one PDF into another as forms. */
export class PageCopier {
  readonly #writer: PdfWriter;
  readonly #source: mupdf.PDFDocument;
  readonly #objects: ObjectCopier;
  readonly #forms = new Map<number, PageForm>();

  constructor(writer: PdfWriter, source: mupdf.PDFDocument) {
    this.#writer = writer;
    this.#source = source;
    this.#objects = new ObjectCopier(writer, source);
  }

  /** The visible part of a page, upright as readers show it. */
  copyPage(index: number): PageForm {
    let form = this.#forms.get(index);
    if (!form) {
      form = this.#copyPage(index);
      this.#forms.set(index, form);
    }
    return form;
  }

  /** The layers that the copied pages use, and which of them are shown. */
  layers(): LayerSettings {
    return layerSettingsOf(this.#source, this.#objects);
  }

  #copyPage(index: number): PageForm {
    const page = this.#source.loadPage(index) as mupdf.PDFPage;
    const bounds = page.getBounds();
    const [left, top, right, bottom] = bounds;
    const toView = page.getTransform(); // Its y axis points down.
    const object = page.getObject();
    const dictionary: PdfDictionary = {
      Type: '/XObject',
      Subtype: '/Form',
      BBox: mupdf.Rect.transform(bounds, mupdf.Matrix.invert(toView)),
      Matrix: mupdf.Matrix.concat(toView, [1, 0, 0, -1, -left, bottom]),
      Resources: this.#objects.copy(object.getInheritable('Resources')) ?? {},
      Group: this.#transparencyGroup(object),
    };
    const form = this.#copyContent(object.get('Contents'), dictionary);
    page.destroy();
    return { form, width: right - left, height: bottom - top };
  }

  #copyContent(contents: mupdf.PDFObject, dictionary: PdfDictionary): Reference {
    const stream = contents.isArray() && contents.length === 1 ? contents.get(0) : contents;
    if (!stream.isStream()) return this.#writer.addStream(dictionary, readContent(contents));
    const encoding = {
      Filter: this.#objects.copy(stream.get('Filter')) ?? undefined,
      DecodeParms: this.#objects.copy(stream.get('DecodeParms')) ?? undefined,
    };
    return this.#writer.addRawStream({ ...dictionary, ...encoding }, stream.readRawStream().asUint8Array());
  }

  /** A page is blended by itself, before it meets what lies below it on the sheet. */
  #transparencyGroup(page: mupdf.PDFObject): PdfDictionary | undefined {
    const group = page.get('Group');
    if (!group.isDictionary()) return undefined;
    return { ...(this.#objects.copy(group.resolve()) as PdfDictionary), I: true };
  }
}
