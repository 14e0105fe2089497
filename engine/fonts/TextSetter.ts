import { existsSync, readFileSync } from 'node:fs';
import { basename } from 'node:path';
import { characterMap } from '../pdf/characterMap.ts';
import * as mupdf from '../pdf/mupdf.ts';
import { writeNumbers } from '../pdf/values.ts';

interface Glyph {
  character: string;
  font: number;
  id: number;
  /** In widths of the font's size. */
  advance: number;
}

export type Line = readonly Glyph[];

/** Sets text in a Korean font, and what that lacks in the Japanese one beside it. */
export class TextSetter {
  readonly #paths: string[];
  readonly #fonts: mupdf.Font[] = [];
  /** By font, the characters of the glyphs on the page. */
  readonly #drawn = new Map<number, Map<number, string>>();

  constructor(
    /** How its fonts' names begin on the page. */
    readonly name: string,
    fontPath: string,
  ) {
    const japanese = fontPath.replace(/KR(?=[^/\\]*$)/, 'JP');
    this.#paths = existsSync(japanese) ? [fontPath, japanese] : [fontPath];
  }

  /** Breaks between words; a word that is wider than a line, as Japanese text is, breaks anywhere. */
  lines(text: string, width: number): Line[] {
    const lines: Glyph[][] = [[]];
    let room = width;
    const breakLine = () => {
      lines.push([]);
      room = width;
    };
    for (const word of wordsOf(this.#glyphs(text))) {
      const length = widthOf(word);
      if (length > room && length <= width) breakLine();
      for (const glyph of word) {
        if (glyph.advance > room && !isSpace(glyph)) breakLine();
        lines.at(-1)!.push(glyph);
        room -= glyph.advance;
      }
    }
    return lines.map(withoutOuterSpaces).filter((line) => line.length > 0);
  }

  /** The page's content for a line that begins at a point. */
  draw(line: Line, size: number, x: number, y: number): string {
    const shown = line.map(({ character, font, id }) => {
      const drawn = this.#drawn.get(font) ?? new Map();
      this.#drawn.set(font, drawn.set(id, character));
      return `/${this.name}${font} ${writeNumbers(size)} Tf <${inHex(id)}> Tj\n`;
    });
    return `BT ${writeNumbers(x, y)} Td\n${shown.join('')}ET\n`;
  }

  /** The fonts of all that was drawn, for the page's resources. */
  embed(pdf: mupdf.PDFDocument): Record<string, mupdf.PDFObject> {
    const fonts = [...this.#drawn].map(([at, characters]) => {
      const font = pdf.addFont(this.#font(at));
      font.put('ToUnicode', pdf.addStream(characterMap(characters, 2), {}));
      return [this.name + at, font];
    });
    return Object.fromEntries(fonts);
  }

  destroy(): void {
    for (const font of this.#fonts) font.destroy();
  }

  #glyphs(text: string): Glyph[] {
    return Array.from(text.normalize('NFC').replace(/[\s\p{Cc}]+/gu, ' '), (character) => {
      const code = character.codePointAt(0)!;
      const font = this.#fontWith(code);
      const id = this.#font(font).encodeCharacter(code);
      return { character, font, id, advance: this.#font(font).advanceGlyph(id) };
    });
  }

  /** Where none has the character, the first one shows a box. */
  #fontWith(code: number): number {
    const found = this.#paths.findIndex((_, at) => this.#font(at).encodeCharacter(code) > 0);
    return Math.max(0, found);
  }

  #font(at: number): mupdf.Font {
    return (this.#fonts[at] ??= load(this.#paths[at]!));
  }
}

function load(path: string): mupdf.Font {
  const content = new mupdf.Buffer(readFileSync(path));
  try {
    return new mupdf.Font(basename(path, '.ttf'), content);
  } finally {
    content.destroy(); // The font keeps it for as long as it needs it.
  }
}

const inHex = (code: number) => code.toString(16).padStart(4, '0');

const isSpace = ({ character }: Glyph) => character === ' ';

export const widthOf = (line: Line) => line.reduce((sum, { advance }) => sum + advance, 0);

/** Each with the spaces before it. */
function wordsOf(glyphs: Line): Glyph[][] {
  const words: Glyph[][] = [];
  for (const glyph of glyphs) {
    if (isSpace(glyph) || !words.length) words.push([]);
    words.at(-1)!.push(glyph);
  }
  return words;
}

function withoutOuterSpaces(line: Glyph[]): Line {
  const isText = (glyph: Glyph) => !isSpace(glyph);
  return line.slice(Math.max(0, line.findIndex(isText)), line.findLastIndex(isText) + 1);
}
