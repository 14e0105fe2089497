import { latin1 } from './bytes.ts';
import { type CutContent, CutLineFinder } from './CutLineFinder.ts';
import type { CutLine } from './cutLines.ts';
import { type Drawing, inMatrix } from './drawing.ts';
import { missingFonts } from './missingFonts.ts';
import * as mupdf from './mupdf.ts';
import { ObjectCopier } from './ObjectCopier.ts';
import { PageBlending } from './PageBlending.ts';
import type { PdfWriter } from './PdfWriter.ts';
import { readContent } from './pageContent.ts';
import { loadPrintedPage } from './printedPage.ts';
import type { SheetLayers } from './SheetLayers.ts';
import type { PdfDictionary, Reference } from './values.ts';

/** A page as a form that can be placed as often as needed; what is visible fills the box from 0, 0 to its size, in points. */
export interface PageForm {
  form: Reference;
  width: number;
  height: number;
  /** What was left out, measured from the page's upper left corner. */
  cutLines: CutLine[];
  missingFonts: string[];
}

/** Lengths are in points. */
export interface ReadSheet {
  width: number;
  height: number;
  image: Drawing;
  /** What was left out, measured from the upper left corner. */
  cutLines: CutLine[];
  missingFonts: string[];
}

export interface CopyingPages {
  layers: SheetLayers;
  /** Cut lines with these names are left out. */
  cutLineNames?: readonly string[] | undefined;
  /** The colour profile of RGB values where a page names none. */
  rgbProfile?: Reference | undefined;
  /** Keeps what lies outside the visible part of a page, too: it may be bleed. */
  isWhole?: boolean;
}

/** Copies pages of one PDF into another. */
export class PageCopier {
  readonly #writer: PdfWriter;
  readonly #source: mupdf.PDFDocument;
  readonly #cutLines: CutLineFinder | undefined;
  readonly #objects: ObjectCopier;
  readonly #isWhole: boolean;
  readonly #blending = new PageBlending();

  constructor(writer: PdfWriter, source: mupdf.PDFDocument, rules: CopyingPages) {
    const { layers, cutLineNames, rgbProfile, isWhole = false } = rules;
    const cutLines = cutLineNames && new CutLineFinder(cutLineNames);
    const isCutName = (name: string) => cutLines?.isCutName(name) ?? false;
    this.#writer = writer;
    this.#source = source;
    this.#cutLines = cutLines;
    this.#isWhole = isWhole;
    this.#objects = new ObjectCopier(writer, source, {
      replacementOf: layers.of(source, isCutName),
      contentOf: (form) => cutLines?.restOfForm(form),
      isInkLeftOut: isCutName,
      rgbProfile,
    });
  }

  /** The visible part of each page, upright as readers show it. Answers them by their numbers. */
  copyPages(indices: Iterable<number>): Map<number, PageForm> {
    // All are read before the first is copied: a form that pages share is copied once, without what any of them cuts.
    const found = Array.from(new Set(indices), (index) => {
      const page = loadPrintedPage(this.#source, index);
      return { index, page, cut: this.#cutLines?.readPage(page) };
    });
    return new Map(found.map(({ index, page, cut }) => [index, this.#copyPage(page, cut)]));
  }

  /** The only page of a sheet, to be drawn on a page of the same size. */
  readSheet(): ReadSheet {
    const page = this.#source.loadPage(0) as mupdf.PDFPage;
    const [left, top, right, bottom] = page.getBounds();
    const object = page.getObject();
    const { lines = [], rest } = this.#cutLines?.readPage(page) ?? {};
    const unit = object.get('UserUnit').asNumber() || 1;
    const image = inMatrix([unit, 0, 0, unit, 0, 0], {
      content: `${latin1(rest ?? readContent(object.get('Contents')))}\n`,
      resources: this.#objects.copyResources(object.getInheritable('Resources')) as Drawing['resources'],
    });
    const fonts = missingFonts(page);
    page.destroy();
    return { width: right - left, height: bottom - top, image, cutLines: lines, missingFonts: fonts };
  }

  #copyPage(page: mupdf.PDFPage, { lines = [], rest }: Partial<CutContent> = {}): PageForm {
    const [left, top, right, bottom] = page.getBounds();
    const shown = page.getBounds(this.#isWhole ? 'MediaBox' : 'CropBox');
    const toView = page.getTransform(); // Its y axis points down.
    const object = page.getObject();
    const dictionary: PdfDictionary = {
      Type: '/XObject',
      Subtype: '/Form',
      BBox: mupdf.Rect.transform(shown, mupdf.Matrix.invert(toView)),
      Matrix: mupdf.Matrix.concat(toView, [1, 0, 0, -1, -left, bottom]),
      Resources: this.#objects.copyResources(object.getInheritable('Resources')),
      Group: this.#transparencyGroup(object),
    };
    const form = rest
      ? this.#writer.addStream(dictionary, rest)
      : this.#copyContent(object.get('Contents'), dictionary);
    const fonts = missingFonts(page);
    page.destroy();
    return { form, width: right - left, height: bottom - top, cutLines: lines, missingFonts: fonts };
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
    const blending = this.#blending.of(page);
    if (!blending) return undefined;
    const { space, isKnockout } = blending;
    return {
      S: '/Transparency',
      I: true,
      K: isKnockout || undefined,
      CS: space && this.#objects.copy(space),
    };
  }
}
