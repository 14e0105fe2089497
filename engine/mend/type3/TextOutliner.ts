/*
 * Walks through one piece of content and collects edits that put forms in the place of text in
 * Type 3 fonts. The graphics state supplies font, size and spacing, while the cursor follows the
 * start of the line and the pen; operations must pass in their order, because each position rests
 * on the widths before it. Text in other fonts stays, with a new position in front where an edit
 * has moved it. Edits and counts pile up, so an outliner serves for a single run.
 */
import { applyEdits, type Edit, type Operation, readOperations } from '../../pdf/contentStream.ts';
import { GraphicsState, type Inks, START } from '../../pdf/GraphicsState.ts';
import * as mupdf from '../../pdf/mupdf.ts';
import { OwnNames } from '../../pdf/ownResources.ts';
import { INVISIBLE } from '../../pdf/textModes.ts';
import { type PdfValue, writeNumbers } from '../../pdf/values.ts';
import type { Piece } from '../../rewrite/editContents.ts';
import type { FontWidths } from './FontWidths.ts';
import { TextCursor } from './TextCursor.ts';
import { Type3Font } from './Type3Font.ts';
import { unsupported } from './unsupported.ts';

type Font = Type3Font | FontWidths;

/** What set the colour of areas. */
type Color = readonly Operation[];

/**
 * Keeps the operations themselves, so that they can be written again for lines. The list never
 * holds more than two: the one at the front and the latest that mixes a colour in it.
 */
const INKS: Inks<Color> = {
  of: (operation) => [operation],
  in: (_, operation) => [operation],
  mixed: (color, operation) => [...color.slice(0, 1), operation],
};

/** Draws the letters of one piece of content that come from Type 3 fonts, and leaves all other text as it is. */
export class TextOutliner {
  glyphs = 0;
  /** Letters that left no ink. */
  hidden = 0;
  readonly #piece: Piece;
  readonly #shapes: OwnNames;
  readonly #edits: Edit[] = [];
  readonly #cursor = new TextCursor();
  readonly #state: GraphicsState<Color, Font>;
  /** How the position that the new content leaves differs from the one that the next text expects. */
  #disorder: 'none' | 'pen' | 'line' = 'none';

  constructor(pdf: mupdf.PDFDocument, piece: Piece, fontOf: (font: mupdf.PDFObject) => Font) {
    this.#piece = piece;
    this.#state = new GraphicsState(piece.resources, { ...START, fill: [], stroke: [] }, { inks: INKS, fontOf });
    this.#shapes = new OwnNames(pdf, piece.object, 'XObject', 'Glyph', piece.resources);
  }

  /** The new content, or nothing where no such letters are. */
  run(): Uint8Array | undefined {
    const { content } = this.#piece;
    for (const operation of readOperations(content)) this.#apply(operation);
    // Hidden letters count too: their text has to go although nothing is drawn for them.
    return this.glyphs || this.hidden ? applyEdits(content, this.#edits) : undefined;
  }

  #apply(operation: Operation): void {
    const { operator } = operation;
    switch (operator) {
      case 'BT':
        this.#cursor.set(mupdf.Matrix.identity);
        this.#disorder = 'none';
        break;
      case 'Tf':
        this.#useFont(operation);
        break;
      case 'Tm':
        this.#cursor.set(operation.numbers.slice(0, 6) as mupdf.Matrix);
        this.#disorder = 'none';
        break;
      case 'Td':
      case 'TD': {
        const [x = 0, y = 0] = operation.numbers;
        // TD also sets the leading, which later line breaks use.
        this.#state.apply(operation);
        this.#startLine(operation, x, y);
        break;
      }
      case 'T*':
        this.#startLine(operation, 0, -this.#state.now.leading);
        break;
      case 'Tj':
      case 'TJ':
      case "'":
      case '"':
        this.#show(operation);
        break;
      default:
        this.#state.apply(operation);
    }
  }

  #useFont(operation: Operation): void {
    this.#state.apply(operation);
    const { start, end } = operation;
    // These fonts are dropped from the resources afterwards, so no selection of them may stay.
    if (this.#state.now.font instanceof Type3Font) this.#edits.push({ from: start, to: end, text: '' });
  }

  #startLine({ start }: Operation, x: number, y: number): void {
    // The Tm written for the pen has moved the start of the line as well. With the line at x = 0
    // and the pen at 30, the next Td would start from 30, so the line is put back first.
    if (this.#disorder === 'line') this.#move(start, this.#cursor.line);
    this.#disorder = 'none';
    this.#cursor.moveLine(x, y);
  }

  #move(at: number, matrix: mupdf.Matrix): void {
    this.#edits.push({ from: at, to: at, text: `${writeNumbers(...matrix)} Tm ` });
  }

  #show(operation: Operation): void {
    const { operator, operands, start, end } = operation;
    this.#state.apply(operation);
    const { font } = this.#state.now;
    // Such a form takes its font from whatever draws it, which its own content doesn't tell.
    if (font === undefined && this.#piece.kind !== 'page') throw unsupported('form_state');
    const isNewLine = operator === "'" || operator === '"';
    // The text comes last, as `"` has two numbers before it.
    const [text] = operands.slice(-1);
    if (isNewLine) this.#startLine(operation, 0, -this.#state.now.leading);
    const parts = (Array.isArray(text) ? text : [text]) as PdfValue[];
    if (font instanceof Type3Font) {
      const drawn = parts.map((part) => this.#drawPart(font, part)).join('');
      const line = `${writeNumbers(...this.#cursor.line)} Tm`;
      // `"` sets both spacings for later text too: `2 1 (ab) "` must leave `2 Tw 1 Tc` behind.
      const spaces =
        operator === '"' ? `${writeNumbers(Number(operands[0]))} Tw ${writeNumbers(Number(operands[1]))} Tc ` : '';
      // Forms can't be drawn inside a text object, so it is closed and opened again. BT forgets
      // the position; the Tm restores the line, but not the pen behind the letters.
      this.#edits.push({ from: start, to: end, text: `${spaces}ET\n${drawn}BT ${line}` });
      this.#disorder = 'pen';
      return;
    }
    if (this.#disorder === 'pen') {
      if (!this.#cursor.pen) throw unsupported('unknown_position');
      this.#move(start, this.#cursor.pen);
      this.#disorder = 'line';
    }
    for (const part of parts) this.#passPart(font, part);
  }

  /** Text in other fonts stays; only its width counts. */
  #passPart(font: FontWidths | null | undefined, part: PdfValue): void {
    if (typeof part === 'number') this.#kern(part);
    if (!(part instanceof Uint8Array)) return;
    const letters = font?.measure(part);
    // This is no failure yet: the pen may be set again before anything needs it.
    if (!letters) this.#cursor.advance(undefined);
    for (const { width, isBlank } of letters ?? []) this.#advance(width / 1000, isBlank);
  }

  /**
   * Positive amounts move back: 250 at size 12, unstretched, is −3.
   */
  #kern(amount: number): void {
    const { fontSize, stretch } = this.#state.now;
    this.#cursor.advance((-amount / 1000) * fontSize * stretch);
  }

  /**
   * Spacing doesn't grow with the size: a blank of width 0.5 at size 10, with spaces of 1 and 2,
   * moves 5 + 1 + 2 = 8.
   */
  #advance(width: number, isBlank: boolean): void {
    const { fontSize, letterSpace, wordSpace, stretch } = this.#state.now;
    this.#cursor.advance((width * fontSize + letterSpace + (isBlank ? wordSpace : 0)) * stretch);
  }

  #drawPart(font: Type3Font, part: PdfValue): string {
    if (typeof part === 'number') this.#kern(part);
    if (!(part instanceof Uint8Array)) return '';
    const { fontSize, stretch, rise, textMode } = this.#state.now;
    if (textMode > INVISIBLE) throw unsupported('clip_mode');
    let drawn = '';
    for (const { code, width, isBlank } of font.measure(part)) {
      const { pen } = this.#cursor;
      if (!pen) throw unsupported('unknown_position');
      const shape = font.shapeOf(code);
      if (shape && textMode === INVISIBLE) this.hidden++;
      else if (shape) {
        this.glyphs++;
        // Applied from the inside out: the letter's units, then size, stretch and rise, then the
        // pen.
        const place = mupdf.Matrix.concat(
          font.matrix,
          mupdf.Matrix.concat([fontSize * stretch, 0, 0, fontSize, 0, rise], pen),
        );
        // Type 3 letters take one colour for areas and lines, but a form would draw its lines in
        // the stroke colour.
        const color = shape.hasLines ? this.#lineColor() : '';
        drawn += `q ${color}${writeNumbers(...place)} cm /${this.#shapes.nameOf(shape.form)} Do Q\n`;
      }
      this.#advance(width, isBlank);
    }
    return drawn;
  }

  /** The colour of areas, for lines. */
  #lineColor(): string {
    const { fill } = this.#state.now;
    if (!fill.length) return this.#piece.kind === 'page' ? '0 G ' : '';
    return fill
      .map(({ start, end, operator }) => {
        // The operator in capitals is the one for lines: `1 0 0 rg` becomes `1 0 0 RG`. Latin-1
        // keeps every byte of the operands as one character.
        const operands = Buffer.from(this.#piece.content.subarray(start, end - operator.length)).toString('latin1');
        return `${operands} ${operator.toUpperCase()} `;
      })
      .join('');
  }
}
