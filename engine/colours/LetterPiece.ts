import { hasLetters } from '../inspect/ContentReader.ts';
import { readInk } from '../inspect/inks.ts';
import type { PageFont } from '../inspect/PageFont.ts';
import { outlinedGlyphInk } from '../mend/type3/outlinedGlyph.ts';
import { applyEdits, type Edit, type Operation, readOperations } from '../pdf/contentStream.ts';
import type * as mupdf from '../pdf/mupdf.ts';
import { isForm, resourceNamed } from '../pdf/objects.ts';
import { CLIPS_ONLY, INVISIBLE } from '../pdf/textModes.ts';
import { type PdfValue, writeNumbers } from '../pdf/values.ts';
import type { Piece } from '../rewrite/editContents.ts';
import type { LetterConversion } from './LetterConversion.ts';

/** A colour that the content sets, with all that it paints. */
export interface ColorSetting {
  readonly rgb?: readonly number[] | undefined;
  /** The name of its colour space, or the space itself. */
  readonly space?: mupdf.PDFObject | undefined;
  /** What selects its space and sets it. Nothing for one that is set outside the piece, */
  readonly operations: readonly Operation[];
  /** which can be set again inside when it is always the same. */
  readonly isKnown?: boolean;
  /** How deep within `q` it is set. */
  readonly depth: number;
  /** Letters that are drawings, each with the operation that shows it. */
  readonly letters: Operation[];
  isUsedElsewhere: boolean;
}

export interface LetterState {
  readonly fill: ColorSetting;
  readonly stroke: ColorSetting;
  readonly font?: PageFont | undefined;
  readonly textMode: number;
}

export const noColor = (): ColorSetting => ({ operations: [], depth: 0, letters: [], isUsedElsewhere: false });

/** Upper case sets the colour of lines. */
export const isForLines = ({ operations: [first] }: ColorSetting) => /^[A-Z]/.test(first?.operator ?? '');

/** Set without a colour space that only the piece itself can name. */
export const isPlain = ({ operations, isKnown }: ColorSetting) =>
  isKnown === true || operations.at(-1)?.operator === 'rg';

/** Finds the letters of one piece of content that are drawings in RGB, and gives them process colours. */
export class LetterPiece {
  /** Letters, or lines of them, in RGB, */
  found = 0;
  /** those whose colour is set outside the piece, where others may need it, */
  unfixed = 0;
  /** colours that were replaced, and those that were set for letters alone. */
  replaced = 0;
  inserted = 0;
  readonly #conversion: LetterConversion;
  readonly #piece: Piece;
  readonly #settings = new Set<ColorSetting>();
  readonly #saved: LetterState[] = [];
  #state: LetterState;

  constructor(conversion: LetterConversion, piece: Piece, start: LetterState) {
    this.#conversion = conversion;
    this.#piece = piece;
    this.#state = start;
    this.#settings.add(start.fill);
  }

  /** The new content, or nothing where all stays as it was. */
  run(): Uint8Array | undefined {
    const { content } = this.#piece;
    for (const operation of readOperations(content, OPERATORS)) this.#apply(operation);
    const edits = [...this.#settings].flatMap((setting) => this.#change(setting));
    return edits.length
      ? applyEdits(
          content,
          edits.sort((one, other) => one.from - other.from),
        )
      : undefined;
  }

  #apply(operation: Operation): void {
    const { operator, operands } = operation;
    switch (operator) {
      case 'q':
        this.#saved.push(this.#state);
        break;
      case 'Q':
        this.#state = this.#saved.pop() ?? this.#state;
        break;
      case 'g':
      case 'k':
      case 'rg':
      case 'cs':
        this.#setColor('fill', [operation]);
        break;
      case 'G':
      case 'K':
      case 'RG':
      case 'CS':
        this.#setColor('stroke', [operation]);
        break;
      case 'sc':
      case 'scn':
        this.#goOn('fill', operation);
        break;
      case 'SC':
      case 'SCN':
        this.#goOn('stroke', operation);
        break;
      case 'Tf':
        this.#useFont(this.#named('Font', operands[0]));
        break;
      case 'gs': {
        const settings = this.#named('ExtGState', operands[0]);
        const font = settings.isDictionary() ? settings.get('Font') : settings;
        if (font.isArray()) this.#useFont(font.get(0));
        break;
      }
      case 'Tr':
        this.#state = { ...this.#state, textMode: operation.numbers[0] ?? 0 };
        break;
      case 'Tj':
      case 'TJ':
      case "'":
      case '"':
        this.#show(operation);
        break;
      case 'Do':
        this.#draw(operation);
        break;
      default:
        this.#state.fill.isUsedElsewhere = true;
        this.#state.stroke.isUsedElsewhere = true;
    }
  }

  #named(kind: string, name: PdfValue | undefined): mupdf.PDFObject {
    return resourceNamed(this.#piece.resources, kind, name);
  }

  #useFont(font: mupdf.PDFObject): void {
    this.#state = { ...this.#state, font: font.isDictionary() ? this.#conversion.fontOf(font) : undefined };
  }

  #setColor(kind: 'fill' | 'stroke', operations: readonly Operation[]): void {
    const [first, last = first] = operations;
    const isDeviceRgb = /^rg$/i.test(first!.operator);
    const selects = /^cs$/i.test(first!.operator);
    const named = selects ? this.#named('ColorSpace', first!.operands[0]) : undefined;
    const space = isDeviceRgb
      ? this.#conversion.pdf.newName('DeviceRGB')
      : named?.isNull()
        ? this.#conversion.pdf.newName(String(first!.operands[0]).slice(1))
        : named;
    const numbers = last === first && selects ? [0, 0, 0] : last!.numbers;
    const isRgb = space && !isPatternOrTable(space) && readInk(space).isRgb && numbers.length === 3;
    const setting = { ...noColor(), operations, depth: this.#saved.length, ...(isRgb && { rgb: numbers, space }) };
    this.#settings.add(setting);
    this.#state = { ...this.#state, [kind]: setting };
  }

  /** A new colour in the same space, which therefore has to stay selected. */
  #goOn(kind: 'fill' | 'stroke', operation: Operation): void {
    const former = this.#state[kind];
    former.isUsedElsewhere = true;
    if (former.operations.length) this.#setColor(kind, [former.operations[0]!, operation]);
    else this.#state = { ...this.#state, [kind]: noColor() };
  }

  #show(operation: Operation): void {
    const { font, fill, stroke, textMode } = this.#state;
    if (font?.isType3 && font.isDrawnInTextColor) {
      const isSeen = textMode !== INVISIBLE && textMode !== CLIPS_ONLY && hasLetters(operation, font);
      if (isSeen) this.#noteLetter(fill, operation);
    } else {
      fill.isUsedElsewhere = true;
      stroke.isUsedElsewhere = true;
    }
  }

  #draw(operation: Operation): void {
    const object = this.#named('XObject', operation.operands[0]);
    const { fill, stroke } = this.#state;
    if (outlinedGlyphInk(object) === 'Text') {
      this.#noteLetter(fill, operation);
      // The lines of a letter were given its colour just before it.
      if (stroke.rgb && stroke.depth > 0 && stroke.depth === this.#saved.length) stroke.letters.push(operation);
      return;
    }
    fill.isUsedElsewhere = true;
    stroke.isUsedElsewhere = true;
    if (object.isStream() && isForm(object)) this.#conversion.passState(object, this.#state);
  }

  #noteLetter(fill: ColorSetting, operation: Operation): void {
    if (!fill.rgb) return;
    this.found++;
    if (fill.operations.length || fill.isKnown) fill.letters.push(operation);
    else this.unfixed++;
  }

  /** Where only letters have the colour, it is replaced; else they get their own, and the former one comes back. */
  #change(setting: ColorSetting): Edit[] {
    const { operations, letters, isUsedElsewhere } = setting;
    if (!setting.rgb || !letters.length) return [];
    const [first] = operations;
    const color = `${writeNumbers(...this.#conversion.convert(setting))} ${isForLines(setting) ? 'K' : 'k'}`;
    if (first && !isUsedElsewhere && operations.length === 1) {
      this.replaced++;
      return [{ from: first.start, to: first.end, text: color }];
    }
    this.inserted += letters.length;
    const former = operations.map(({ start, end }) => Buffer.from(this.#piece.content.subarray(start, end)));
    const back = first
      ? Buffer.concat(former.flatMap((text) => [text, Buffer.from(' ')])).toString('latin1')
      : `${writeNumbers(...setting.rgb)} rg `;
    return letters.flatMap(({ start, end }) => [
      { from: start, to: start, text: `${color} ` },
      { from: end, to: end, text: back },
    ]);
  }
}

const OPERATORS = new Set(
  'q Q g k rg cs G K RG CS sc scn SC SCN Tf gs Tr Tj TJ \' " Do f F f* S s B B* b b* BI sh'.split(' '),
);

const isPatternOrTable = (space: mupdf.PDFObject) =>
  space.isArray() && /^\/(Pattern|Indexed|I)$/.test(space.get(0).toString());
