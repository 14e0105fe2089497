import { isUtf8 } from 'node:buffer';
import { endOfComment, endOfHexString, endOfString, endOfWord, isRegular, isWhite, latin1 } from './bytes.ts';
import { type PdfDictionary, type PdfValue, Reference, toStrayByte } from './values.ts';

const END = Symbol('end');
/** Makes a reference of the two numbers before it. */
const REFERENCE = Symbol('R');

/** Reads values written side by side, such as the operands of an operator. What makes no sense is left out. */
export function parseValues(bytes: Uint8Array, from = 0, to = bytes.length): PdfValue[] {
  return new Parser(bytes.subarray(0, to), from).list();
}

class Parser {
  readonly #bytes: Uint8Array;
  #at: number;

  constructor(bytes: Uint8Array, from: number) {
    this.#bytes = bytes;
    this.#at = from;
  }

  /** Everything up to the closing bracket or the end. */
  list(): PdfValue[] {
    const values: PdfValue[] = [];
    for (let value = this.#next(); value !== END; value = this.#next()) {
      if (value === REFERENCE) values.push(new Reference(Number(values.splice(-2)[0])));
      else if (value !== undefined) values.push(value);
    }
    return values;
  }

  #next(): PdfValue | undefined | typeof END | typeof REFERENCE {
    const bytes = this.#bytes;
    while (isWhite(bytes[this.#at])) this.#at++;
    const start = this.#at;
    switch (bytes[start]) {
      case undefined:
        return END;
      case 0x5d: // ]
        this.#at++;
        return END;
      case 0x3e: // >>
        this.#at += 2;
        return END;
      case 0x25: // %
        this.#at = endOfComment(bytes, start);
        return undefined;
      case 0x2f: // /
        this.#at = endOfWord(bytes, start + 1);
        return `/${readName(latin1(bytes, start + 1, this.#at))}`;
      case 0x28: // (
        this.#at = endOfString(bytes, start);
        return unescapeString(bytes.subarray(start + 1, this.#at - 1));
      case 0x5b: // [
        this.#at++;
        return this.list();
      case 0x3c: // <
        if (bytes[start + 1] === 0x3c) {
          this.#at += 2;
          return toDictionary(this.list());
        }
        this.#at = endOfHexString(bytes, start);
        return readHex(latin1(bytes, start + 1, this.#at - 1));
    }
    if (!isRegular(bytes[start])) {
      this.#at++;
      return undefined;
    }
    this.#at = endOfWord(bytes, start);
    return readWord(latin1(bytes, start, this.#at));
  }
}

function readWord(word: string): PdfValue | undefined | typeof REFERENCE {
  if (word === 'R') return REFERENCE;
  if (word === 'true' || word === 'false') return word === 'true';
  if (word === 'null') return null;
  const number = Number.parseFloat(word);
  return Number.isNaN(number) ? undefined : number;
}

const IS_PLAIN = /^[^#\x80-\xff]*$/;

function readName(name: string): string {
  if (IS_PLAIN.test(name)) return name;
  const plain = name.replace(/#([0-9a-f]{2})/gi, (_, hex) => String.fromCharCode(Number.parseInt(hex, 16)));
  const bytes = Buffer.from(plain, 'latin1');
  return isUtf8(bytes) ? bytes.toString('utf8') : plain.replace(/[^\0-\x7f]/g, (byte) => toStrayByte(byte));
}

function readHex(text: string): Uint8Array {
  const digits = text.replace(/[^0-9a-f]/gi, '');
  return Buffer.from(digits.length % 2 ? `${digits}0` : digits, 'hex');
}

/** From keys and values side by side. */
export function toDictionary(list: PdfValue[]): PdfDictionary {
  const dictionary: PdfDictionary = {};
  for (let i = 0; i + 1 < list.length; i += 2) {
    const key = list[i];
    if (typeof key === 'string') dictionary[key.slice(1)] = list[i + 1];
  }
  return dictionary;
}

const ESCAPES: Record<string, number> = { n: 10, r: 13, t: 9, b: 8, f: 12 };

function unescapeString(bytes: Uint8Array): Uint8Array {
  if (!bytes.includes(0x5c)) return bytes;
  const result: number[] = [];
  const text = latin1(bytes);
  for (const [found, octal, char] of text.matchAll(/\\([0-7]{1,3})|\\(\r\n|.)|./gs)) {
    if (octal) result.push(Number.parseInt(octal, 8) & 255);
    else if (!char) result.push(found.charCodeAt(0));
    else if (!/[\r\n]/.test(char)) result.push(ESCAPES[char] ?? char.charCodeAt(0)); // An escaped line end joins lines.
  }
  return Uint8Array.from(result);
}
