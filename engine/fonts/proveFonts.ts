import { readFileSync } from 'node:fs';
import { writeCode } from '../inspect/readCodes.ts';
import * as mupdf from '../pdf/mupdf.ts';
import type { Candidate } from './chooseFonts.ts';
import type { EmbeddedFont } from './embedFonts.ts';
import type { FontProgram } from './FontProgram.ts';
import { glyphFor } from './planFont.ts';
import type { Letter } from './readLetters.ts';
import { compareLetters, drawGlyphs, drawWithBothReaders } from './Specimen.ts';

/**
 * Of a letter's ink, how much may lie elsewhere: two letters that are alike, such as 를 and 룰, have 0.07. Curves that
 * were described anew are drawn a little rounder.
 */
export const MOST_DIFFERENCE = 0.04;
export const MOST_OF_CURVES = 0.1;

/**
 * Answers the fonts that show another letter than their file does, in one reader or the other. Fonts of one byte that
 * share a program are proven together.
 */
export function findWrongFonts(embedded: readonly EmbeddedFont[], onFont: () => void): EmbeddedFont[] {
  const groups = new Map<FontProgram | EmbeddedFont, EmbeddedFont[]>();
  for (const font of embedded) {
    const key = font.plan.missing.font.isComposite ? font : font.program;
    groups.set(key, [...(groups.get(key) ?? []), font]);
  }
  const sources = new Sources();
  try {
    return [...groups.values()]
      .filter((group) => {
        onFont();
        return !isRight(group, sources);
      })
      .flat();
  } finally {
    sources.destroy();
  }
}

function isRight(group: readonly EmbeddedFont[], sources: Sources): boolean {
  try {
    return showsItsLetters(group, sources);
  } catch (error) {
    console.error(error); // A reader stumbles over the font: others will as well.
    return false;
  }
}

function showsItsLetters(group: readonly EmbeddedFont[], sources: Sources): boolean {
  const { dictionary, plan } = group[0]!;
  const { file, missing } = plan;
  const { font } = missing;
  const source = sources.open(plan.candidate);
  const samples = new Map<number, { letter: Letter; character: number; scale: number }>();
  for (const { plan, program } of group) {
    for (const [letter, character] of plan.characters) {
      if (!character || samples.has(letter.code)) continue;
      const scale = program.pressureOf({ glyph: glyphFor(plan, letter), width: letter.width });
      samples.set(letter.code, { letter, character, scale });
    }
  }
  const letters = [...samples.values()];
  const glyphs = letters.map(({ character, scale }) => {
    // The library finds letters by itself, but no signs.
    const glyph = file.hasOnlySigns ? file.glyphOf(character) : source.encodeCharacter(character);
    return { glyph: font.isVertical ? file.verticalFormOf(glyph) : glyph, scale };
  });
  // Vertical text would leave the cells of the pictures, and the second reader knows no codes of four bytes: there the
  // letters are drawn by their numbers.
  const { first, second } =
    font.isVertical || letters.some(({ letter }) => letter.code > 0xffff)
      ? drawWithBothReaders(
          dictionary,
          letters.map(({ letter }) => letter.glyph.toString(16).padStart(4, '0')),
          'Identity-H',
        )
      : drawWithBothReaders(
          dictionary,
          letters.map(({ letter }) => writeCode(letter.code, font)),
        );
  const wanted = drawGlyphs(source, glyphs);
  const most = file.isCompact ? MOST_OF_CURVES : MOST_DIFFERENCE;
  return [first, second].every((drawn) =>
    compareLetters(wanted, drawn, letters.length).every((difference) => difference <= most),
  );
}

/** The font files as the PDF library reads them by itself. */
class Sources {
  readonly #fonts = new Map<string, mupdf.Font>();

  open({ path, face, name }: Candidate): mupdf.Font {
    const key = `${path} ${face}`;
    let font = this.#fonts.get(key);
    if (!font) {
      const content = new mupdf.Buffer(readFileSync(path));
      this.#fonts.set(key, (font = new mupdf.Font(name, content, face)));
      content.destroy();
    }
    return font;
  }

  destroy(): void {
    for (const font of this.#fonts.values()) font.destroy();
  }
}
