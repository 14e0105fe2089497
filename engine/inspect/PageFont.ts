import iconv from 'iconv-lite';
import { readOperations } from '../pdf/contentStream.ts';
import type * as mupdf from '../pdf/mupdf.ts';
import { entriesOf, identityOf } from '../pdf/objects.ts';
import { unpack } from './unpack.ts';

const FONT_FILES = ['FontFile', 'FontFile2', 'FontFile3'] as const;

/** A font as the pages of a document use it. */
export class PageFont {
  readonly object: mupdf.PDFObject;
  /** Tells it from the document's other fonts. */
  readonly number: number;
  /** Without what marks a font of which only some characters are there, and without the name of its encoding. */
  readonly name: string;
  /** "TrueType"; for a font of many characters "Type0", "CIDFontType2", "Identity-H". */
  readonly forms: string[];
  /** How text stands for characters; empty where the font has a table of its own for that. */
  readonly encoding: string;
  readonly isType3: boolean;
  readonly isComposite: boolean;
  readonly program: mupdf.PDFObject | undefined;
  readonly isEmbedded: boolean;
  /** Its text is nothing but numbers of its own characters: no other font can take its place without a table. */
  readonly isIdentity: boolean;
  readonly hasToUnicode: boolean;
  /** The codes of its text, noted only where a font wants mending. */
  readonly codes?: { seen: Set<number>; unseen: Set<number> };
  #isDrawnInTextColor: boolean | undefined;

  constructor(object: mupdf.PDFObject) {
    this.object = object;
    this.number = identityOf(object);
    const subtype = object.get('Subtype').asName();
    const encoding = object.get('Encoding').asName();
    this.encoding = encoding;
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
    if (this.hasOtherOutlines || !this.isEmbedded) this.codes = { seen: new Set(), unseen: new Set() };
  }

  /** Its text runs from top to bottom. */
  get isVertical(): boolean {
    return this.isComposite && /(^|-)V$/.test(this.encoding);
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
    const names = [this.object.get('BaseFont'), this.descendant('FontDescriptor', 'FontName'), this.object.get('Name')];
    const name = names.map(textOf).find((text) => text !== '') ?? '?';
    const own = name.replace(/^[A-Z]{6}\+/, '');
    return this.isComposite && this.encoding && own.endsWith(`-${this.encoding}`)
      ? own.slice(0, -this.encoding.length - 1)
      : own;
  }
}

/** Older programs write Korean names as Windows encodes them. */
function textOf(name: mupdf.PDFObject): string {
  const text = name.asName();
  if (!text.includes('\ufffd')) return text;
  const escaped = name.toString().slice(1);
  const bytes = escaped.replace(/#(..)/g, (_, code) => String.fromCharCode(Number.parseInt(code, 16)));
  return iconv.decode(Buffer.from(bytes, 'latin1'), 'cp949');
}

function firstOperator(drawing: mupdf.PDFObject): string | undefined {
  const [first] = readOperations(unpack(drawing).bytes);
  return first?.operator;
}
