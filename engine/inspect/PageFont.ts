import { readOperations } from '../pdf/contentStream.ts';
import type * as mupdf from '../pdf/mupdf.ts';
import { entriesOf } from '../pdf/objects.ts';
import { unpack } from './unpack.ts';

const FONT_FILES = ['FontFile', 'FontFile2', 'FontFile3'] as const;

/** A font as the pages of a document use it. */
export class PageFont {
  readonly object: mupdf.PDFObject;
  /** Tells it from the document's other fonts. */
  readonly number: number;
  /** Without the letters that mark a font of which only some characters are there. */
  readonly name: string;
  /** "TrueType"; for a font of many characters "Type0", "CIDFontType2", "Identity-H". */
  readonly forms: string[];
  readonly isType3: boolean;
  readonly isComposite: boolean;
  readonly program: mupdf.PDFObject | undefined;
  readonly isEmbedded: boolean;
  /** Its text is nothing but numbers of its own characters: no other font can take its place without a table. */
  readonly isIdentity: boolean;
  readonly hasToUnicode: boolean;
  /** The codes of its text, noted only where they are asked for. */
  readonly codes?: { seen: Set<number>; unseen: Set<number> };
  #isDrawnInTextColor: boolean | undefined;

  constructor(object: mupdf.PDFObject, number: number) {
    this.object = object;
    this.number = number;
    const subtype = object.get('Subtype').asName();
    const encoding = object.get('Encoding').asName();
    this.isType3 = subtype === 'Type3';
    this.isComposite = subtype === 'Type0';
    this.isIdentity = this.isComposite && encoding.startsWith('Identity');
    this.hasToUnicode = object.get('ToUnicode').isStream();
    this.forms = (this.isComposite ? [subtype, this.descendant('Subtype').asName(), encoding] : [subtype]).filter(
      Boolean,
    );
    this.program = FONT_FILES.map((file) => this.descendant('FontDescriptor', file)).find((file) => file.isStream());
    this.isEmbedded = this.isType3 || this.program !== undefined;
    this.name = this.#readName();
    if (this.hasOtherOutlines) this.codes = { seen: new Set(), unseen: new Set() };
  }

  /** Of the font that a composite one is made of; of itself where it is none. */
  descendant(...path: (string | number)[]): mupdf.PDFObject {
    return this.isComposite ? this.object.get('DescendantFonts', 0, ...path) : this.object.get(...path);
  }

  /** The dictionary promises TrueType outlines, and the program has others. */
  get hasOtherOutlines(): boolean {
    return (
      this.descendant('Subtype').asName() === 'CIDFontType2' &&
      this.descendant('FontDescriptor', 'FontFile3').isStream()
    );
  }

  /** The letters of a Type 3 font are drawings, which may have colours of their own. */
  get isDrawnInTextColor(): boolean {
    this.#isDrawnInTextColor ??= entriesOf(this.object.get('CharProcs'))
      .slice(0, 3)
      .some((drawing) => drawing.isStream() && firstOperator(drawing) === 'd1');
    return this.#isDrawnInTextColor;
  }

  #readName(): string {
    const name = this.object.get('BaseFont').asName() || this.descendant('FontDescriptor', 'FontName').asName();
    return (name || this.object.get('Name').asName() || '?').replace(/^[A-Z]{6}\+/, '');
  }
}

function firstOperator(drawing: mupdf.PDFObject): string | undefined {
  const [first] = readOperations(unpack(drawing).bytes);
  return first?.operator;
}
