import { applyEdits, type Edit, type Operation, readOperations } from '../../pdf/contentStream.ts';
import * as mupdf from '../../pdf/mupdf.ts';
import { resourceNamed } from '../../pdf/objects.ts';
import { OwnNames } from '../../pdf/ownResources.ts';
import { INVISIBLE } from '../../pdf/textModes.ts';
import { type PdfValue, writeNumbers } from '../../pdf/values.ts';
import type { Piece } from '../../rewrite/editContents.ts';
import type { FontWidths } from './FontWidths.ts';
import { TextCursor } from './TextCursor.ts';
import { Type3Font } from './Type3Font.ts';
import { unsupported } from './unsupported.ts';

type Font = Type3Font | FontWidths;

interface TextState {
  /** A form may go on with the font of the page that draws it. */
  readonly hasFont: boolean;
  readonly font?: Font | undefined;
  readonly size: number;
  readonly letterSpace: number;
  readonly wordSpace: number;
  /** The width of letters against their height. */
  readonly stretch: number;
  readonly leading: number;
  readonly rise: number;
  readonly mode: number;
  /** What set the colour of areas. */
  readonly color: readonly Operation[];
}

const START: TextState = {
  hasFont: false,
  size: 0,
  letterSpace: 0,
  wordSpace: 0,
  stretch: 1,
  leading: 0,
  rise: 0,
  mode: 0,
  color: [],
};

/** Draws the letters of one piece of content that come from Type 3 fonts, and leaves all other text as it is. */
export class TextOutliner {
  glyphs = 0;
  /** Letters that left no ink. */
  hidden = 0;
  readonly #piece: Piece;
  readonly #fontOf: (font: mupdf.PDFObject) => Font;
  readonly #shapes: OwnNames;
  readonly #edits: Edit[] = [];
  readonly #cursor = new TextCursor();
  readonly #saved: TextState[] = [];
  #state = START;
  /** How the position that the new content leaves differs from the one that the next text expects. */
  #disorder: 'none' | 'pen' | 'line' = 'none';

  constructor(pdf: mupdf.PDFDocument, piece: Piece, fontOf: (font: mupdf.PDFObject) => Font) {
    this.#piece = piece;
    this.#fontOf = fontOf;
    this.#shapes = new OwnNames(pdf, piece.object, 'XObject', 'Glyph');
  }

  /** The new content, or nothing where no such letters are. */
  run(): Uint8Array | undefined {
    const { content } = this.#piece;
    for (const operation of readOperations(content)) this.#apply(operation);
    return this.glyphs || this.hidden ? applyEdits(content, this.#edits) : undefined;
  }

  #apply(operation: Operation): void {
    const { operator } = operation;
    switch (operator) {
      case 'q':
        this.#saved.push(this.#state);
        break;
      case 'Q':
        this.#state = this.#saved.pop() ?? this.#state;
        break;
      case 'g':
      case 'rg':
      case 'k':
      case 'cs':
        this.#set({ color: [operation] });
        break;
      case 'sc':
      case 'scn':
        this.#set({ color: [...this.#state.color.slice(0, 1), operation] });
        break;
      case 'BT':
        this.#cursor.set(mupdf.Matrix.identity);
        this.#disorder = 'none';
        break;
      case 'Tf':
        this.#useFont(operation);
        break;
      case 'gs':
        this.#useState(operation);
        break;
      case 'Tc':
        this.#set({ letterSpace: operation.numbers[0] ?? 0 });
        break;
      case 'Tw':
        this.#set({ wordSpace: operation.numbers[0] ?? 0 });
        break;
      case 'Tz':
        this.#set({ stretch: (operation.numbers[0] ?? 100) / 100 });
        break;
      case 'TL':
        this.#set({ leading: operation.numbers[0] ?? 0 });
        break;
      case 'Ts':
        this.#set({ rise: operation.numbers[0] ?? 0 });
        break;
      case 'Tr':
        this.#set({ mode: operation.numbers[0] ?? 0 });
        break;
      case 'Tm':
        this.#cursor.set(operation.numbers.slice(0, 6) as mupdf.Matrix);
        this.#disorder = 'none';
        break;
      case 'Td':
      case 'TD': {
        const [x = 0, y = 0] = operation.numbers;
        if (operator === 'TD') this.#set({ leading: -y });
        this.#startLine(operation, x, y);
        break;
      }
      case 'T*':
        this.#startLine(operation, 0, -this.#state.leading);
        break;
      case 'Tj':
      case 'TJ':
      case "'":
      case '"':
        this.#show(operation);
        break;
    }
  }

  #set(change: Partial<TextState>): void {
    this.#state = { ...this.#state, ...change };
  }

  #useFont({ operands, start, end }: Operation): void {
    const [name, size] = operands;
    const object = resourceNamed(this.#piece.resources, 'Font', name);
    const font = object.isDictionary() ? this.#fontOf(object) : undefined;
    this.#set({ hasFont: true, font, size: Number(size) });
    if (font instanceof Type3Font) this.#edits.push({ from: start, to: end, text: '' });
  }

  #useState({ operands }: Operation): void {
    const state = resourceNamed(this.#piece.resources, 'ExtGState', operands[0]);
    const font = state.isDictionary() ? state.get('Font') : state;
    if (font.isArray()) this.#set({ hasFont: true, font: this.#fontOf(font.get(0)), size: font.get(1).asNumber() });
  }

  #startLine({ start }: Operation, x: number, y: number): void {
    if (this.#disorder === 'line') this.#move(start, this.#cursor.line);
    this.#disorder = 'none';
    this.#cursor.moveLine(x, y);
  }

  #move(at: number, matrix: mupdf.Matrix): void {
    this.#edits.push({ from: at, to: at, text: `${writeNumbers(...matrix)} Tm ` });
  }

  #show(operation: Operation): void {
    const { operator, operands, start, end } = operation;
    const { font, hasFont } = this.#state;
    if (!hasFont && this.#piece.kind !== 'page') throw unsupported('form_state');
    const isNewLine = operator === "'" || operator === '"';
    const [text] = operands.slice(-1);
    if (operator === '"') this.#set({ wordSpace: Number(operands[0]), letterSpace: Number(operands[1]) });
    if (isNewLine) this.#startLine(operation, 0, -this.#state.leading);
    const parts = (Array.isArray(text) ? text : [text]) as PdfValue[];
    if (font instanceof Type3Font) {
      const drawn = parts.map((part) => this.#drawPart(font, part)).join('');
      const line = `${writeNumbers(...this.#cursor.line)} Tm`;
      const spaces =
        operator === '"' ? `${writeNumbers(Number(operands[0]))} Tw ${writeNumbers(Number(operands[1]))} Tc ` : '';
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
  #passPart(font: FontWidths | undefined, part: PdfValue): void {
    if (typeof part === 'number') this.#kern(part);
    if (!(part instanceof Uint8Array)) return;
    const letters = font?.measure(part);
    if (!letters) this.#cursor.advance(undefined);
    for (const { width, isBlank } of letters ?? []) this.#advance(width / 1000, isBlank);
  }

  #kern(amount: number): void {
    const { size, stretch } = this.#state;
    this.#cursor.advance((-amount / 1000) * size * stretch);
  }

  #advance(width: number, isBlank: boolean): void {
    const { size, letterSpace, wordSpace, stretch } = this.#state;
    this.#cursor.advance((width * size + letterSpace + (isBlank ? wordSpace : 0)) * stretch);
  }

  #drawPart(font: Type3Font, part: PdfValue): string {
    if (typeof part === 'number') this.#kern(part);
    if (!(part instanceof Uint8Array)) return '';
    const { size, stretch, rise, mode } = this.#state;
    if (mode > INVISIBLE) throw unsupported('clip_mode');
    let drawn = '';
    for (const { code, width, isBlank } of font.measure(part)) {
      const { pen } = this.#cursor;
      if (!pen) throw unsupported('unknown_position');
      const shape = font.shapeOf(code);
      if (shape && mode === INVISIBLE) this.hidden++;
      else if (shape) {
        this.glyphs++;
        const place = mupdf.Matrix.concat(font.matrix, mupdf.Matrix.concat([size * stretch, 0, 0, size, 0, rise], pen));
        const color = shape.hasLines ? this.#lineColor() : '';
        drawn += `q ${color}${writeNumbers(...place)} cm /${this.#shapes.nameOf(shape.form)} Do Q\n`;
      }
      this.#advance(width, isBlank);
    }
    return drawn;
  }

  /** The colour of areas, for lines. */
  #lineColor(): string {
    if (!this.#state.color.length) return this.#piece.kind === 'page' ? '0 G ' : '';
    return this.#state.color
      .map(({ start, end, operator }) => {
        const operands = Buffer.from(this.#piece.content.subarray(start, end - operator.length)).toString('latin1');
        return `${operands} ${operator.toUpperCase()} `;
      })
      .join('');
  }
}
