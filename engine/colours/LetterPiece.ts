import { hasLetters } from '../inspect/ContentReader.ts';
import { readInk } from '../inspect/inks.ts';
import type { PageFont } from '../inspect/PageFont.ts';
import { outlinedGlyphInk } from '../mend/type3/outlinedGlyph.ts';
import { applyEdits, type Edit, type Operation, readOperations } from '../pdf/contentStream.ts';
import { GraphicsState, type Inks, operatorsFor, type State } from '../pdf/GraphicsState.ts';
import type * as mupdf from '../pdf/mupdf.ts';
import { isForm, resourceNamed } from '../pdf/objects.ts';
import { CLIPS_ONLY, INVISIBLE, SHOWS_TEXT } from '../pdf/textModes.ts';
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

export type LetterState = State<ColorSetting, PageFont>;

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
  readonly #state: GraphicsState<ColorSetting, PageFont>;

  constructor(conversion: LetterConversion, piece: Piece, start: LetterState) {
    this.#conversion = conversion;
    this.#piece = piece;
    const inks: Inks<ColorSetting> = {
      of: (operation) => this.#setColor([operation]),
      in: (_, operation) => this.#setColor([operation]),
      mixed: (former, operation) => this.#goOn(former, operation),
    };
    this.#state = new GraphicsState(piece.resources, start, { inks, fontOf: (font) => conversion.fontOf(font) });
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
    const { operator } = operation;
    if (SHOWS_TEXT.has(operator)) this.#show(operation);
    else if (operator === 'Do') this.#draw(operation);
    else if (PAINTS.has(operator)) {
      this.#state.now.fill.isUsedElsewhere = true;
      this.#state.now.stroke.isUsedElsewhere = true;
    } else this.#state.apply(operation);
  }

  #named(kind: string, name: PdfValue | undefined): mupdf.PDFObject {
    return resourceNamed(this.#piece.resources, kind, name);
  }

  #setColor(operations: readonly Operation[]): ColorSetting {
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
    const setting = { ...noColor(), operations, depth: this.#state.depth, ...(isRgb && { rgb: numbers, space }) };
    this.#settings.add(setting);
    return setting;
  }

  /** A new colour in the same space, which therefore has to stay selected. */
  #goOn(former: ColorSetting, operation: Operation): ColorSetting {
    former.isUsedElsewhere = true;
    const [first] = former.operations;
    return first ? this.#setColor([first, operation]) : noColor();
  }

  #show(operation: Operation): void {
    const { font, fill, stroke, textMode } = this.#state.now;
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
    const { fill, stroke } = this.#state.now;
    if (outlinedGlyphInk(object) === 'Text') {
      this.#noteLetter(fill, operation);
      // The lines of a letter were given its colour just before it.
      if (stroke.rgb && stroke.depth > 0 && stroke.depth === this.#state.depth) stroke.letters.push(operation);
      return;
    }
    fill.isUsedElsewhere = true;
    stroke.isUsedElsewhere = true;
    if (object.isStream() && isForm(object)) this.#conversion.passState(object, this.#state.now);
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

const PAINTS = new Set(['f', 'F', 'f*', 'S', 's', 'B', 'B*', 'b', 'b*', 'BI', 'sh']);
const OPERATORS = operatorsFor(['fill', 'stroke', 'font', 'textMode'], ['Do', ...PAINTS, ...SHOWS_TEXT]);

const isPatternOrTable = (space: mupdf.PDFObject) =>
  space.isArray() && /^\/(Pattern|Indexed|I)$/.test(space.get(0).toString());
