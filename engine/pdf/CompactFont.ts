const CHARSET = 15;
const CHAR_STRINGS = 17;
/** Two bytes: the operators of fonts whose glyphs have numbers begin with it. */
const ESCAPE = 12;
const HAS_NUMBERS = 1200 + 30;

export type Range = [start: number, end: number];

/** The outlines of a font in the Compact Font Format. Whatever is read beyond its end throws. */
export class CompactFont {
  readonly data: Buffer;
  /** It is part of an OpenType file. */
  readonly isInFile: boolean;
  readonly entries: Map<number, number[]>;
  readonly #afterFonts: number;

  /** The program itself, or an OpenType file that holds one. */
  constructor(program: Uint8Array) {
    const file = Buffer.from(program.buffer, program.byteOffset, program.length);
    this.data = outlinesIn(file);
    this.isInFile = this.data !== file;
    const names = this.index(this.data[2]!);
    const fonts = this.index(names.end);
    this.entries = this.dictionary(fonts.items[0]!);
    this.#afterFonts = fonts.end;
  }

  get globalSubroutines(): Range[] {
    const texts = this.index(this.#afterFonts);
    return this.index(texts.end).items;
  }

  /** Its glyphs have numbers in place of names. */
  get hasNumbers(): boolean {
    return this.entries.has(HAS_NUMBERS);
  }

  get glyphCount(): number {
    return this.data.readUInt16BE(this.valueOf(CHAR_STRINGS));
  }

  get glyphs(): Range[] {
    return this.index(this.valueOf(CHAR_STRINGS)).items;
  }

  /** By which numbers the glyphs are known, in their order. */
  numbers(): Uint16Array {
    const numbers = new Uint16Array(this.glyphCount);
    let at = this.valueOf(CHARSET);
    // Up to 2 it stands for a set that is known to all, in which the numbers follow each other.
    if (at <= 2) return numbers.map((_, glyph) => glyph);
    const format = this.data[at++];
    for (let glyph = 1; glyph < numbers.length; ) {
      let number = this.data.readUInt16BE(at);
      at += 2;
      let more = 0;
      if (format) {
        more = format === 1 ? this.data[at]! : this.data.readUInt16BE(at);
        at += format;
      }
      for (; more >= 0 && glyph < numbers.length; more--) numbers[glyph++] = number++;
    }
    return numbers;
  }

  /** The program in which each glyph has its place as its number. It keeps its length. */
  withPlacesAsNumbers(program: Uint8Array): Uint8Array {
    const start = this.valueOf(CHARSET);
    if (start <= 2) return program;
    const changed = Buffer.from(program);
    const at = start + this.data.byteOffset - program.byteOffset;
    const last = this.glyphCount - 1;
    const [format, size] = [this.data[start]!, this.#charsetSize(start)];
    changed.writeUInt16BE(1, at + 1);
    if (size >= 5) {
      changed[at] = 2; // One range that holds all.
      changed.writeUInt16BE(last - 1, at + 3);
    } else if (format === 1) {
      changed[at + 3] = last - 1;
    }
    return changed;
  }

  #charsetSize(start: number): number {
    const [format, glyphs] = [this.data[start]!, this.glyphCount - 1];
    if (!format) return 1 + 2 * glyphs;
    let at = start + 1;
    for (let left = glyphs; left > 0; at += 2 + format) {
      left -= 1 + (format === 1 ? this.data[at + 2]! : this.data.readUInt16BE(at + 2));
    }
    return at - start;
  }

  valueOf(operator: number): number {
    return this.entries.get(operator)?.at(-1) ?? 0;
  }

  /** The operands by operator; those of two bytes count from 1200. */
  dictionary([start, end]: Range): Map<number, number[]> {
    const { data } = this;
    const entries = new Map<number, number[]>();
    let operands: number[] = [];
    const close = (operator: number) => {
      entries.set(operator, operands);
      operands = [];
    };
    for (let at = start; at < end; ) {
      const byte = data[at++]!;
      if (byte === ESCAPE) {
        close(1200 + data[at++]!);
      } else if (byte < 22) {
        close(byte);
      } else if (byte === 28) {
        operands.push(data.readInt16BE(at));
        at += 2;
      } else if (byte === 29) {
        operands.push(data.readInt32BE(at));
        at += 4;
      } else if (byte === 30) {
        let digits = '';
        while (!digits.includes('f') && at < end) digits += data.toString('hex', at, ++at);
        operands.push(Number(digits.replace(/f.*/, '').replace(/[a-e]/g, (sign) => SIGNS[sign]!)));
      } else if (byte < 247) {
        operands.push(byte - 139);
      } else if (byte < 251) {
        operands.push((byte - 247) * 256 + data[at++]! + 108);
      } else {
        operands.push(-(byte - 251) * 256 - data[at++]! - 108);
      }
    }
    return entries;
  }

  index(at: number): { items: Range[]; end: number } {
    const count = this.data.readUInt16BE(at);
    if (!count) return { items: [], end: at + 2 };
    const size = this.data[at + 2]!;
    const base = at + 2 + (count + 1) * size;
    const offset = (item: number) => base + this.data.readUIntBE(at + 3 + item * size, size);
    const items = Array.from({ length: count }, (_, item): Range => [offset(item), offset(item + 1)]);
    return { items, end: offset(count) };
  }
}

/** A fraction has half a byte for each digit. */
const SIGNS: Record<string, string> = { a: '.', b: 'e', c: 'e-', d: '', e: '-' };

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
