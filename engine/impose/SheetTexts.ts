import { TextSetter, widthOf } from '../fonts/TextSetter.ts';
import type { Drawing } from '../pdf/drawing.ts';
import * as mupdf from '../pdf/mupdf.ts';
import { ObjectCopier } from '../pdf/ObjectCopier.ts';
import type { PdfWriter } from '../pdf/PdfWriter.ts';
import { readStream } from '../pdf/pageContent.ts';
import { writeNumbers } from '../pdf/values.ts';
import type { PlacedText } from './sheetPlan.ts';

const SHARES = { left: 0, center: 0.5, right: 1 };

/** The texts of all sheets. Their font comes with the letters that they need and no others. */
export class SheetTexts {
  readonly #setter: TextSetter;
  #content = '';

  constructor(fontPath: string) {
    this.#setter = new TextSetter('Text', fontPath);
  }

  /** The content that draws a text; `position` is in points from the lower left corner. */
  draw({ text, align, rotate, size }: PlacedText, position: readonly [x: number, y: number]): string {
    const [line = []] = this.#setter.lines(text, Number.POSITIVE_INFINITY);
    const content = this.#setter.draw(line, size, -SHARES[align] * widthOf(line) * size, 0);
    this.#content += content;
    const [a, b, c, d] = mupdf.Matrix.rotate(-rotate);
    return `q ${writeNumbers(a, b, c, d, ...position)} cm\n${content}Q\n`;
  }

  /** The resources for everything drawn so far. */
  embed(writer: PdfWriter): Drawing['resources'] {
    if (!this.#content) return {};
    const pdf = new mupdf.PDFDocument();
    try {
      // The library keeps the letters that it finds on a page.
      const page = pdf.addPage([0, 0, 1, 1], 0, { Font: this.#setter.embed(pdf) }, this.#content);
      pdf.insertPage(-1, page);
      pdf.subsetFonts();
      // What comes out of memory is not packed yet.
      const contentOf = (stream: number) => readStream(pdf.newIndirect(stream));
      return new ObjectCopier(writer, pdf, { contentOf }).copyResources(page.get('Resources')) as Drawing['resources'];
    } finally {
      pdf.destroy();
      this.#setter.destroy();
    }
  }
}
