import { addStream, replaceStream } from '../pdf/changeStreams.ts';
import type { Operation } from '../pdf/contentStream.ts';
import * as mupdf from '../pdf/mupdf.ts';
import { SHOWS_TEXT } from '../pdf/textModes.ts';

/** One letter where it stands. */
export interface PlacedGlyph {
  font: mupdf.Font;
  glyph: number;
  /** From the letter's own square to the coordinates of the content. */
  matrix: mupdf.Matrix;
}

/** What decides where text goes and which letters it has. */
const PLACES_TEXT = /^(q|Q|gs|BT|ET|Tf|Tm|Td|TD|T\*|Tc|Tw|Tz|TL|Ts)$/;

/**
 * Asks the PDF library for the letters that a content stream writes. It draws a page that has nothing but the text, each
 * piece in a colour of its own, by which its letters are told.
 */
export class TextLocator {
  readonly #pdf: mupdf.PDFDocument;
  readonly #page: mupdf.PDFObject;
  readonly #content: mupdf.PDFObject;
  readonly #index: number;

  /** The document has a page more until all is found. */
  constructor(pdf: mupdf.PDFDocument) {
    this.#pdf = pdf;
    this.#index = pdf.countPages();
    pdf.insertPage(-1, pdf.addPage([0, 0, 100, 100], 0, {}, ''));
    this.#page = pdf.findPage(this.#index);
    this.#content = addStream(pdf, '');
    this.#page.put('Contents', this.#content);
  }

  finish(): void {
    this.#pdf.deletePage(this.#index);
  }

  /** The letters of each operation that shows text, in order. `state` holds operators to begin with. */
  locate(
    content: Uint8Array,
    operations: readonly Operation[],
    resources: mupdf.PDFObject,
    state: string,
  ): PlacedGlyph[][] {
    const found: PlacedGlyph[][] = [];
    const parts: Uint8Array[] = [Buffer.from(state)];
    for (const { operator, start, end } of operations) {
      const isText = SHOWS_TEXT.has(operator);
      if (isText) parts.push(Buffer.from(`\n${writeColor(found.push([]) - 1)} rg `));
      if (isText || PLACES_TEXT.test(operator)) parts.push(content.subarray(start, end), SPACE);
    }
    this.#page.put('Resources', { Font: resources.get('Font'), ExtGState: this.#fontsInSettings(resources) });
    replaceStream(this.#content, Buffer.concat(parts));
    const device = new mupdf.Device({
      fillText(text, _, __, color) {
        const letters = found[readColor(color)]!;
        text.walk({
          showGlyph: (font, matrix, glyph) => void (glyph >= 0 && letters.push({ font, glyph, matrix })),
        });
        text.destroy();
      },
    });
    const page = this.#pdf.loadPage(this.#index);
    page.run(device, mupdf.Matrix.identity);
    device.close();
    device.destroy();
    page.destroy();
    return found;
  }

  /** Settings can name a font, too; what else they say may hide the text. */
  #fontsInSettings(resources: mupdf.PDFObject): mupdf.PDFObject {
    const fonts = this.#pdf.newDictionary();
    const settings = resources.get('ExtGState');
    if (settings.isDictionary()) {
      settings.forEach((each, name) => {
        const font = each.isDictionary() ? each.get('Font') : each;
        fonts.put(name, font.isArray() ? { Font: font } : {});
      });
    }
    return fonts;
  }
}

const SPACE = Buffer.from(' ');

const writeColor = (index: number) => `${(index & 255) / 256} ${((index >> 8) & 255) / 256} ${(index >> 16) / 256}`;
const readColor = (color: number[]) =>
  color.reduce((index, value, at) => index + Math.round(value * 256) * 256 ** at, 0);
