import { FontWidths } from '../mend/type3/FontWidths.ts';
import { TextOutliner } from '../mend/type3/TextOutliner.ts';
import { Type3Font } from '../mend/type3/Type3Font.ts';
import type * as mupdf from '../pdf/mupdf.ts';
import { entriesOf } from '../pdf/objects.ts';
import type { PieceKind } from '../rewrite/editContents.ts';
import { FixFailure } from '../rewrite/FixFailure.ts';
import { KeptText } from './KeptText.ts';

export interface Content {
  content: Uint8Array;
  /** What it may name. */
  resources: mupdf.PDFObject;
  /** It is no longer what the file has. */
  isNew: boolean;
}

/** Text whose letters the file holds as drawings, not as outlines. */
export class Type3Text {
  readonly #pdf: mupdf.PDFDocument;
  readonly #fonts = new Map<number, Type3Font | FontWidths>();

  constructor(pdf: mupdf.PDFDocument) {
    this.#pdf = pdf;
  }

  /** The content with such letters drawn as forms; other text stays text. */
  draw(kind: PieceKind, content: Uint8Array, resources: mupdf.PDFObject): Content {
    const same = { content, resources, isNew: false };
    if (!resources.isDictionary() || !entriesOf(resources.get('Font')).some(isType3)) return same;
    const object = this.#pdf.newDictionary(); // The page itself stays as it is until all its text can go.
    object.put('Resources', resources);
    try {
      const drawn = new TextOutliner(this.#pdf, { kind, object, content, resources }, (font) =>
        this.#fontOf(font),
      ).run();
      return drawn ? { content: drawn, resources: object.get('Resources'), isNew: true } : same;
    } catch (error) {
      if (!(error instanceof FixFailure)) throw error;
      throw new KeptText(`font of drawings: ${(error.details as { why?: string }).why}`);
    }
  }

  #fontOf(object: mupdf.PDFObject): Type3Font | FontWidths {
    const number = object.asIndirect() || -Number(object.pointer); // One that stands inside another has no number.
    let font = this.#fonts.get(number);
    if (!font) {
      font = isType3(object) ? new Type3Font(this.#pdf, object, false) : new FontWidths(object);
      this.#fonts.set(number, font);
    }
    return font;
  }
}

const isType3 = (font: mupdf.PDFObject) => font.isDictionary() && font.get('Subtype').toString() === '/Type3';
