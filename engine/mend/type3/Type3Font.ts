import { addStream } from '../../pdf/changeStreams.ts';
import { applyEdits, type Edit, readOperations } from '../../pdf/contentStream.ts';
import type * as mupdf from '../../pdf/mupdf.ts';
import { entriesOf, rectangle } from '../../pdf/objects.ts';
import { readContent } from '../../pdf/pageContent.ts';
import { boundsOf } from './boundsOf.ts';
import { FontWidths } from './FontWidths.ts';
import { type GlyphInk, glyphMark } from './outlinedGlyph.ts';
import { unsupported } from './unsupported.ts';

export interface GlyphShape {
  form: mupdf.PDFObject;
  /** Lines take the colour of the text as well, and not that of other lines. */
  hasLines: boolean;
}

/** Operators that a letter in the colour of its text must not use; readers pass over them. */
const SETS_COLOR = /^(g|G|rg|RG|k|K|cs|CS|sc|SC|scn|SCN|ri|sh)$/;
const DRAWS_LINES = /^(S|s|B|B\*|b|b\*)$/;
/** Their first operand is a name of the resources. */
const NAMES_RESOURCE = /^(Do|gs|Tf|cs|CS|scn|SCN|sh)$/;

/** A font whose letters are drawings, each of which becomes a form. */
export class Type3Font {
  /** From the letters' own units to those of the text. */
  readonly matrix: mupdf.Matrix;
  readonly #pdf: mupdf.PDFDocument;
  readonly #font: mupdf.PDFObject;
  readonly #widths: FontWidths;
  readonly #names = new Map<number, string>();
  readonly #shapes = new Map<string, GlyphShape | undefined>();

  /** `hasRoundWidths`: its letters stand where the PDF library draws them, which rounds their widths down. */
  constructor(
    pdf: mupdf.PDFDocument,
    font: mupdf.PDFObject,
    readonly hasRoundWidths: boolean,
  ) {
    this.#pdf = pdf;
    this.#font = font;
    this.#widths = new FontWidths(font);
    const matrix = entriesOf(font.get('FontMatrix')).map((entry) => entry.asNumber());
    this.matrix = matrix.length === 6 ? (matrix as mupdf.Matrix) : [0.001, 0, 0, 0.001, 0, 0];
    let code = 0;
    for (const entry of entriesOf(font.get('Encoding', 'Differences'))) {
      if (entry.isNumber()) code = entry.asNumber();
      else this.#names.set(code++, entry.asName());
    }
  }

  get shapes(): number {
    return [...this.#shapes.values()].filter(Boolean).length;
  }

  /** The letters of a text with their widths in the text's units, before its size. */
  measure(text: Uint8Array): { code: number; width: number; isBlank: boolean }[] {
    const letters =
      this.#widths.measure(text) ?? Array.from(text, (code) => ({ code, width: 0, isBlank: code === 32 }));
    return letters.map((letter) => ({ ...letter, width: this.#widthInText(letter.width) }));
  }

  #widthInText(width: number): number {
    const [scale] = this.matrix;
    if (!this.hasRoundWidths) return width * scale;
    return Math.trunc(Math.fround(Math.fround(Math.fround(scale) * Math.fround(width)) * 1000)) / 1000;
  }

  /** Nothing for a blank. */
  shapeOf(code: number): GlyphShape | undefined {
    const name = this.#names.get(code);
    if (name === undefined) return undefined;
    if (!this.#shapes.has(name)) this.#shapes.set(name, this.#draw(name));
    return this.#shapes.get(name);
  }

  #draw(name: string): GlyphShape | undefined {
    const glyph = this.#font.get('CharProcs', name);
    if (!glyph.isStream()) return undefined;
    const content = readContent(glyph);
    const own = this.#font.get('Resources');
    const edits: Edit[] = [];
    let ink: GlyphInk = 'Own';
    let [hasLines, paints] = [false, false];
    for (const { operator, start, end } of readOperations(content)) {
      if (operator === 'd1') ink = 'Text';
      if (operator === 'd0' || operator === 'd1' || (ink === 'Text' && SETS_COLOR.test(operator))) {
        edits.push({ from: start, to: end, text: '' });
        continue;
      }
      if (NAMES_RESOURCE.test(operator) && !own.isDictionary()) throw unsupported('glyph_resources');
      hasLines ||= DRAWS_LINES.test(operator);
      paints = true;
    }
    if (!paints) return undefined;
    const form = addStream(this.#pdf, applyEdits(content, edits), {
      Type: 'XObject',
      Subtype: 'Form',
      BBox: this.#boxAround(content),
      Resources: own.isDictionary() ? own : {},
      PieceInfo: glyphMark(ink),
    });
    return { form, hasLines: hasLines && ink === 'Text' };
  }

  /** With some room: a form is cut off at its box, also where the edge of the letter is a soft one. */
  #boxAround(content: Uint8Array): mupdf.Rect {
    const em = 1 / (Math.abs(this.matrix[0]) || 0.001);
    const bounds = boundsOf(content, this.#font.get('Resources'));
    const [left, bottom, right, top] = bounds ?? rectangle(this.#font.get('FontBBox')) ?? [0, 0, em, em];
    const room = bounds ? em / 20 : em;
    return [left - room, bottom - room, right + room, top + room];
  }
}
