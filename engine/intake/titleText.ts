import { existsSync, readFileSync } from 'node:fs';
import { basename } from 'node:path';
import * as mupdf from '../pdf/mupdf.ts';
import { writeNumbers } from '../pdf/values.ts';

interface Glyph {
  font: number;
  id: number;
  /** In widths of the font's size. */
  advance: number;
  isSpace: boolean;
}

export type Line = readonly Glyph[];

/** Sets text in a Korean font, and what that lacks in the Japanese one beside it. */
export class TitleText {
  readonly #paths: string[];
  readonly #fonts: mupdf.Font[] = [];
  readonly #drawn = new Set<number>();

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
        if (glyph.advance > room && !glyph.isSpace) breakLine();
        lines.at(-1)!.push(glyph);
        room -= glyph.advance;
      }
    }
    return lines.map(withoutOuterSpaces).filter((line) => line.length > 0);
  }

  /** The page's content for a line that begins at a point. */
  draw(line: Line, size: number, x: number, y: number): string {
    const shown = line.map(({ font, id }) => {
      this.#drawn.add(font);
      return `/${this.name}${font} ${writeNumbers(size)} Tf <${id.toString(16).padStart(4, '0')}> Tj\n`;
    });
    return `BT ${writeNumbers(x, y)} Td\n${shown.join('')}ET\n`;
  }

  /** The fonts of all that was drawn, for the page's resources. */
  embed(pdf: mupdf.PDFDocument): Record<string, mupdf.PDFObject> {
    return Object.fromEntries([...this.#drawn].map((at) => [this.name + at, pdf.addFont(this.#font(at))]));
  }

  destroy(): void {
    for (const font of this.#fonts) font.destroy();
  }

  #glyphs(text: string): Glyph[] {
    return Array.from(text.normalize('NFC').replace(/[\s\p{Cc}]+/gu, ' '), (character) => {
      const font = this.#fontWith(character);
      const id = this.#font(font).encodeCharacter(character);
      return { font, id, advance: this.#font(font).advanceGlyph(id), isSpace: character === ' ' };
    });
  }

  /** Where none has the character, the first one shows a box. */
  #fontWith(character: string): number {
    const found = this.#paths.findIndex((_, at) => this.#font(at).encodeCharacter(character) > 0);
    return Math.max(0, found);
  }

  #font(at: number): mupdf.Font {
    const path = this.#paths[at]!;
    return (this.#fonts[at] ??= new mupdf.Font(basename(path, '.ttf'), readFileSync(path)));
  }
}

export const widthOf = (line: Line) => line.reduce((sum, { advance }) => sum + advance, 0);

/** Each with the spaces before it. */
function wordsOf(glyphs: Line): Glyph[][] {
  const words: Glyph[][] = [];
  for (const glyph of glyphs) {
    if (glyph.isSpace || !words.length) words.push([]);
    words.at(-1)!.push(glyph);
  }
  return words;
}

function withoutOuterSpaces(line: Glyph[]): Line {
  const isText = ({ isSpace }: Glyph) => !isSpace;
  return line.slice(Math.max(0, line.findIndex(isText)), line.findLastIndex(isText) + 1);
}
