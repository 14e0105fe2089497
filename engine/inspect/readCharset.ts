/**
 * Reads by which numbers the outlines of a font in the Compact Font Format know their glyphs, in the order of the
 * glyphs. Nothing when they have names instead, or when the font cannot be read.
 */
export function readCharset(program: Uint8Array): Uint16Array | undefined {
  try {
    return new Outlines(outlinesIn(Buffer.from(program))).charset();
  } catch {
    return undefined; // A read beyond its end: whoever prints with a broken font shows something else anyway.
  }
}

/** The program itself, or what an OpenType file holds of it. */
function outlinesIn(program: Buffer): Buffer {
  if (program.toString('latin1', 0, 4) !== 'OTTO') return program;
  const tables = program.readUInt16BE(4);
  for (let at = 12; at < 12 + 16 * tables; at += 16) {
    if (program.toString('latin1', at, at + 4) !== 'CFF ') continue;
    const start = program.readUInt32BE(at + 8);
    return program.subarray(start, start + program.readUInt32BE(at + 12));
  }
  return program;
}

const CHARSET = 15;
const CHAR_STRINGS = 17;
/** Two bytes: the operators of fonts whose glyphs have numbers begin with it. */
const ESCAPE = 12;
const HAS_NUMBERS = 1200 + 30;

class Outlines {
  readonly #data: Buffer;

  constructor(data: Buffer) {
    this.#data = data;
  }

  charset(): Uint16Array | undefined {
    const names = this.#index(this.#data[2]!);
    const [start, end] = this.#index(names.end).items[0]!;
    const entries = this.#dictionary(start, end);
    if (!entries.has(HAS_NUMBERS)) return undefined;
    const glyphs = this.#data.readUInt16BE(entries.get(CHAR_STRINGS)!);
    return this.#numbers(entries.get(CHARSET) ?? 0, glyphs);
  }

  #numbers(at: number, glyphs: number): Uint16Array {
    const numbers = new Uint16Array(glyphs);
    // Up to 2 it stands for a set that is known to all, in which the numbers follow each other.
    if (at <= 2) return numbers.map((_, glyph) => glyph);
    const format = this.#data[at++];
    for (let glyph = 1; glyph < glyphs; ) {
      let number = this.#data.readUInt16BE(at);
      at += 2;
      let more = 0;
      if (format) {
        more = format === 1 ? this.#data[at]! : this.#data.readUInt16BE(at);
        at += format;
      }
      for (; more >= 0 && glyph < glyphs; more--) numbers[glyph++] = number++;
    }
    return numbers;
  }

  /** Only the last operand of each operator is of interest. */
  #dictionary(start: number, end: number): Map<number, number> {
    const entries = new Map<number, number>();
    let operand = 0;
    for (let at = start; at < end; ) {
      const byte = this.#data[at++]!;
      if (byte === ESCAPE) {
        entries.set(1200 + this.#data[at++]!, operand);
      } else if (byte < 22) {
        entries.set(byte, operand);
      } else if (byte === 28) {
        operand = this.#data.readInt16BE(at);
        at += 2;
      } else if (byte === 29) {
        operand = this.#data.readInt32BE(at);
        at += 4;
      } else if (byte === 30) {
        while ((this.#data[at]! & 15) !== 15 && at < end) at++; // A fraction, half a byte for each digit.
        at++;
      } else if (byte < 247) {
        operand = byte - 139;
      } else if (byte < 251) {
        operand = (byte - 247) * 256 + this.#data[at++]! + 108;
      } else {
        operand = -(byte - 251) * 256 - this.#data[at++]! - 108;
      }
    }
    return entries;
  }

  #index(at: number): { items: [start: number, end: number][]; end: number } {
    const count = this.#data.readUInt16BE(at);
    if (!count) return { items: [], end: at + 2 };
    const size = this.#data[at + 2]!;
    const base = at + 2 + (count + 1) * size;
    const offset = (item: number) => base + this.#data.readUIntBE(at + 3 + item * size, size);
    const items = Array.from({ length: count }, (_, item): [number, number] => [offset(item), offset(item + 1)]);
    return { items, end: offset(count) };
  }
}
