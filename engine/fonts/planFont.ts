import type { FontFix } from '../../app/shared/intake/fontfixCommand.ts';
import type { PageFont } from '../inspect/PageFont.ts';
import { type Candidate, extensionOf, type FontChoice, isForSigns } from './chooseFonts.ts';
import { type FontFile, SIGNS } from './FontFile.ts';
import { FontProgram, type WantedGlyph } from './FontProgram.ts';
import type { Letter } from './readLetters.ts';

/** A font that the document names and does not hold. */
export interface MissingFont {
  font: PageFont;
  letters: Letter[];
  /** Letters that nobody has written yet, in a font that a form is filled in with. */
  spare: Letter[];
  /** Some of its text is printed. */
  isSeen: boolean;
  /** What did not come out right. */
  refused: Candidate[];
}

/** Which font takes its place, and which of its characters stand for the document's letters. */
export interface FontPlan {
  missing: MissingFont;
  candidate: Candidate;
  file: FontFile;
  /** In the order of the letters. What nobody has written is left out where the font doesn't have it. */
  characters: Map<Letter, number>;
  facts: Partial<FontFix>;
}

/** The glyph of the new font that is drawn for a letter; 0 leaves no ink. */
export function glyphFor({ file, characters, missing }: FontPlan, letter: Letter): number {
  const glyph = file.glyphOf(characters.get(letter) ?? 0);
  return missing.font.isVertical ? file.verticalFormOf(glyph) : glyph;
}

/** The document's letters as a program takes them. */
export function wantedGlyphs(plan: FontPlan): WantedGlyph[] {
  return Array.from(plan.characters.keys(), (letter) => ({
    number: letter.glyph,
    glyph: glyphFor(plan, letter),
    width: letter.width,
  }));
}

type Refusal = Pick<FontFix, 'reason'> & Partial<FontFix>;

const MOST_EXAMPLES = 10;
const NO_SIGNS = '기호 폰트 — 이 PC에 같은 폰트가 없음';

export function planFont(missing: MissingFont, choice: FontChoice): FontPlan | Refusal {
  const { font, letters, spare, isSeen, refused } = missing;
  if (font.isComposite && !font.encoding) return { reason: '자체 문자 코드표를 쓰는 폰트' };
  const forbidden = choice.isForbidden(font) ? 'PC 폰트는 임베드가 금지됨' : undefined;
  const facts: Partial<FontFix> = forbidden ? { pc_note: forbidden } : {};
  const noteFailure = (candidate: Candidate, code: string, note: string) => {
    if (candidate.rule !== 'pc') return;
    Object.assign(facts, { pc_failed: true, pc_fail: code, pc_note: note, pc_ext: extensionOf(candidate) });
  };
  let best: { plan: FontPlan; lacking: Letter[] } | undefined;
  for (const candidate of choice.candidates(font)) {
    if (refused.some(({ path, face }) => path === candidate.path && face === candidate.face)) {
      noteFailure(candidate, 'verify_failed', 'PC 폰트로는 글자 모양이 다르게 나옴');
      continue;
    }
    try {
      const file = choice.open(candidate);
      const characters = new Map(letters.map((letter) => [letter, characterIn(file, font, letter)]));
      for (const letter of spare) {
        const character = characterIn(file, font, letter);
        if (character) characters.set(letter, character);
      }
      const lacking = letters.filter((letter) => !characters.get(letter) && !isBlank(letter, font));
      if (lacking.length && isSeen)
        noteFailure(candidate, 'pc_font_unusable', `PC 폰트에 없는 글자 ${lacking.length}개`);
      const plan = { missing, candidate, file, characters, facts };
      // Only whoever reads the outlines of a damaged file learns of it.
      if (candidate.rule === 'pc') new FontProgram(file, false).add(wantedGlyphs(plan));
      if (!best || lacking.length < best.lacking.length) best = { plan, lacking };
      if (!lacking.length) break;
    } catch (error) {
      if (candidate.rule !== 'pc') throw error;
      noteFailure(candidate, 'pc_font_damaged', 'PC 폰트 파일을 읽을 수 없음');
    }
  }
  if (!best) {
    const isSymbol = isForSigns(font);
    return {
      ...facts,
      ...(isSymbol && { symbol: true }),
      reason: forbidden ?? (isSymbol && !refused.length ? NO_SIGNS : '임베드하면 글자 모양이 다르게 나옴'),
    };
  }
  const { plan, lacking } = best;
  const examples = lacking.slice(0, MOST_EXAMPLES).map(({ text, code }) => text || `#${code.toString(16)}`);
  if (!lacking.length) return plan;
  if (!isSeen) return { ...plan, facts: { ...facts, notdef: lacking.length, notdef_examples: examples } };
  const isKnown = lacking.some(({ text }) => text);
  return {
    ...facts,
    reason: isKnown ? '대체할 폰트에 없는 글자' : '어떤 글자인지 알 수 없는 코드',
    missing: lacking.length,
    examples,
  };
}

/** Nobody sees whether it is there. */
function isBlank({ text, code }: Letter, font: PageFont): boolean {
  return text ? /^[\s\p{Cc}\p{Cf}]+$/u.test(text) : !font.isComposite && code < 0x20;
}

/** Their letters look different at each place in a word, and the document names only the letter. */
const IS_JOINED = /[\u0600-\u08ff\u0900-\u0dff\u0f00-\u109f\u1780-\u17ff]/;

const LIGATURES = new Map(
  ['ff', 'fi', 'fl', 'ffi', 'ffl', 'st'].map((text, at) => [text, 0xfb00 + at + (at > 4 ? 1 : 0)]),
);

/** Characters that look the same. */
const TWINS = new Map([
  [0xa0, 0x20],
  [0xad, 0x2d],
  [0xb5, 0x3bc],
  [0x3bc, 0xb5],
  [0x394, 0x2206],
  [0x2206, 0x394],
  [0x3a9, 0x2126],
  [0x2126, 0x3a9],
  [0x2010, 0x2d],
  [0x2011, 0x2d],
  [0x2215, 0x2f],
  [0x2219, 0xb7],
]);

/** 0 where the font has no such letter. */
function characterIn(file: FontFile, font: PageFont, { code, text }: Letter): number {
  if (file.hasOnlySigns) {
    const sign = font.isComposite ? (text.codePointAt(0) ?? 0) : SIGNS + code;
    return file.glyphOf(sign) ? sign : 0;
  }
  if (font.isIdentity && IS_JOINED.test(text)) return 0;
  const character = [...text].length === 1 ? text.codePointAt(0)! : (LIGATURES.get(text) ?? 0);
  return [character, TWINS.get(character) ?? 0].find((each) => each && file.glyphOf(each)) ?? 0;
}
