import { ByteWriter } from './ByteWriter.ts';
import {
  endOfComment,
  endOfHexString,
  endOfNumber,
  endOfString,
  endOfWord,
  isNumeric,
  isRegular,
  isWhite,
  latin1,
} from './bytes.ts';
import { parseValues, toDictionary } from './parseValues.ts';
import type { PdfDictionary, PdfValue } from './values.ts';

/** One operator of a content stream with its operands. An inline image, `BI` to `EI`, is one operation `BI`. */
export class Operation {
  readonly #content: Uint8Array;
  readonly #operandsEnd: number;

  constructor(
    content: Uint8Array,
    readonly operator: string,
    /** Where its first operand begins. */
    readonly start: number,
    operandsEnd: number,
    readonly end: number,
  ) {
    this.#content = content;
    this.#operandsEnd = operandsEnd;
  }

  /** Read when asked for: most operations of a page are only copied. `BI` has the image's keys and values. */
  get operands(): PdfValue[] {
    return parseValues(this.#content, this.start, this.#operandsEnd);
  }

  /** Those of its operands that are numbers. */
  get numbers(): number[] {
    return this.operands.filter((value) => typeof value === 'number');
  }
}

/**
 * Goes through the operations in order. Broken syntax is passed over, never an error. Whoever wants only certain
 * operators names them: most operations of a page draw its paths.
 */
export function* readOperations(content: Uint8Array, only?: ReadonlySet<string>): Generator<Operation, void> {
  let start = -1;
  let at = 0;
  while (at < content.length) {
    const byte = content[at]!;
    if (isWhite(byte)) {
      at++;
    } else if (byte === 0x25) {
      at = endOfComment(content, at);
    } else {
      if (start < 0) start = at;
      if (!isRegular(byte)) {
        at = endOfDelimited(content, at);
        continue;
      }
      if (isNumeric(byte)) {
        at = endOfNumber(content, at);
        continue;
      }
      const wordStart = at;
      at = endOfWord(content, at);
      if (isKeyword(content, wordStart, at)) continue;
      const operator = readOperator(content, wordStart, at);
      if (operator === 'BI') {
        const image = readInlineImage(content, wordStart, at);
        if (!only || only.has(operator)) yield image;
        at = image.end;
      } else if (!only || only.has(operator)) {
        yield new Operation(content, operator, start, wordStart, at);
      }
      start = -1;
    }
  }
}

/** By their bytes as one number: making the text anew each time takes longer than all else. */
const operators = new Map<number, string>();

function readOperator(content: Uint8Array, from: number, to: number): string {
  if (to - from > 3) return latin1(content, from, to);
  let bytes = 0;
  for (let at = from; at < to; at++) bytes = bytes * 256 + content[at]!;
  let operator = operators.get(bytes);
  if (operator === undefined) {
    // The name of a property is a text that compares with those of the program at a glance.
    operator = Object.keys({ [latin1(content, from, to)]: 0 })[0]!;
    operators.set(bytes, operator);
  }
  return operator;
}

/** Bytes of a content stream that give way to other text. */
export interface Edit {
  from: number;
  to: number;
  text: string;
}

/**
 * Rewrites a content stream: `edit` answers the text that takes an operation's place, or nothing to keep it.
 * All other bytes stay as they are; without a change the content itself comes back.
 */
export function editContent(content: Uint8Array, edit: (operation: Operation) => string | undefined): Uint8Array {
  const edits: Edit[] = [];
  for (const operation of readOperations(content)) {
    const text = edit(operation);
    if (text !== undefined) edits.push({ from: operation.start, to: operation.end, text });
  }
  return applyEdits(content, edits);
}

/** `edits` are in the content's order. */
export function applyEdits(content: Uint8Array, edits: readonly Edit[]): Uint8Array {
  if (!edits.length) return content;
  const edited = new ByteWriter(content.length);
  let copied = 0;
  for (const { from, to, text } of edits) {
    edited.copy(content, copied, from);
    // The blank keeps the text apart from an operator that had needed none before a bracket or a name.
    if (text) edited.text(` ${text}`);
    copied = to;
  }
  edited.copy(content, copied, content.length);
  return edited.finish();
}

function endOfDelimited(content: Uint8Array, at: number): number {
  const byte = content[at];
  if (byte === 0x28) return endOfString(content, at);
  if (byte === 0x2f) return endOfWord(content, at + 1);
  if (byte === 0x3c && content[at + 1] !== 0x3c) return endOfHexString(content, at);
  return byte === 0x3c ? at + 2 : at + 1;
}

/** `true`, `false` and `null` are operands; no operator is longer than three letters. */
function isKeyword(content: Uint8Array, from: number, to: number): boolean {
  return to - from > 3 && /^(true|false|null)$/.test(latin1(content, from, to));
}

// ---- Inline images ----------------------------------------------------------------------------

function readInlineImage(content: Uint8Array, start: number, dictionaryStart: number): Operation {
  let at = dictionaryStart;
  let dictionaryEnd = content.length;
  while (at < content.length) {
    if (isWhite(content[at])) {
      at++;
    } else if (isRegular(content[at])) {
      const word = at;
      at = endOfWord(content, at);
      if (latin1(content, word, at) === 'ID') {
        dictionaryEnd = word;
        break;
      }
    } else {
      at = endOfDelimited(content, at);
    }
  }
  const dictionary = toDictionary(parseValues(content, dictionaryStart, dictionaryEnd));
  const dataStart = Math.min(at + 1, content.length);
  return new Operation(content, 'BI', start, dictionaryEnd, endOfImage(content, dataStart, dictionary));
}

/** The data may hold the letters `EI` anywhere: its length is worked out where that can be done. */
function endOfImage(content: Uint8Array, dataStart: number, dictionary: PdfDictionary): number {
  const length = dataLength(dictionary);
  if (length !== null) {
    let at = dataStart + length;
    while (isWhite(content[at])) at++;
    if (isEndMark(content, at)) return at + 2;
  }
  for (let at = content.indexOf(0x45, dataStart); at >= 0; at = content.indexOf(0x45, at + 1)) {
    if (isWhite(content[at - 1]) && isEndMark(content, at) && looksLikeText(content, at + 2)) return at + 2;
  }
  return content.length;
}

const COMPONENTS: Record<string, number> = { G: 1, DeviceGray: 1, RGB: 3, DeviceRGB: 3, CMYK: 4, DeviceCMYK: 4, I: 1 };

function dataLength(image: PdfDictionary): number | null {
  const given = image['L'] ?? image['Length'];
  if (typeof given === 'number') return given;
  if (image['F'] ?? image['Filter']) return null;
  const width = Number(image['W'] ?? image['Width']);
  const height = Number(image['H'] ?? image['Height']);
  const isMask = (image['IM'] ?? image['ImageMask']) === true;
  const space = image['CS'] ?? image['ColorSpace'];
  const name = String(Array.isArray(space) ? space[0] : space).slice(1);
  const components = isMask ? 1 : name === 'Indexed' ? 1 : COMPONENTS[name];
  const bits = isMask ? 1 : Number(image['BPC'] ?? image['BitsPerComponent'] ?? 8);
  return components ? Math.ceil((width * components * bits) / 8) * height : null;
}

function isEndMark(content: Uint8Array, at: number): boolean {
  return content[at] === 0x45 && content[at + 1] === 0x49 && !isRegular(content[at + 2]);
}

function looksLikeText(content: Uint8Array, from: number): boolean {
  for (let at = from; at < Math.min(from + 16, content.length); at++) {
    const byte = content[at]!;
    if (byte > 0x7e || (byte < 0x20 && !isWhite(byte)) || byte === 0) return false;
  }
  return true;
}
