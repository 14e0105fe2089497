import type { Finding } from '../../app/shared/intake/inspectCommand.ts';
import { readOperations } from '../pdf/contentStream.ts';
import type { PdfValue } from '../pdf/values.ts';
import type { DocumentUse } from './DocumentUse.ts';
import type { PageFont } from './PageFont.ts';
import { readCharset } from './readCharset.ts';
import { unpack } from './unpack.ts';

const MOST_EXAMPLES = 10;

/**
 * Fonts that promise TrueType outlines and have others. Some readers then choose the glyph by its place, others by the
 * number that the outlines know it by: where the two differ, the press shows other letters than the screen.
 */
export function checkFontTypes(fonts: readonly PageFont[], use: DocumentUse): Finding[] {
  const found = fonts
    .filter((font) => font.hasOtherOutlines && use.fonts.has(font))
    .map((font) => ({ name: font.name, ...otherLetters(font), hidden_only: !use.fonts.get(font)!.isSeen }));
  if (!found.length) return [];
  const isHarmful = found.some(({ affected, hidden_only }) => affected > 0 && !hidden_only);
  return [{ code: 'font_type_mismatch', level: isHarmful ? 'caution' : 'info', fonts: found }];
}

/** How many characters of the document some readers show as others, and the first of them. */
export function otherLetters(font: PageFont): { affected: number; examples: string[] } {
  const affected = affectedCodes(font);
  const letters = affected.length ? lettersOf(font, affected) : [];
  return { affected: affected.length, examples: letters.slice(0, MOST_EXAMPLES) };
}

function affectedCodes(font: PageFont): number[] {
  const charset = font.isIdentity && font.program ? readCharset(unpack(font.program).bytes) : undefined;
  if (!charset || !font.codes) return [];
  const placeOf = placesIn(font);
  const codes = new Set([...font.codes.seen, ...font.codes.unseen]);
  return [...codes].filter((code) => charset[placeOf(code)] !== code).sort((a, b) => a - b);
}

/** Tells where a font's program has the glyph of a number: its dictionary may hold a list of places. */
export function placesIn(font: PageFont): (number: number) => number {
  const map = font.descendant('CIDToGIDMap');
  if (!map.isStream()) return (number) => number;
  const places = Buffer.from(unpack(map).bytes);
  return (number) => (2 * number + 1 < places.length ? places.readUInt16BE(2 * number) : 0);
}

/** What the codes stand for, as far as the font tells. */
function lettersOf(font: PageFont, codes: readonly number[]): string[] {
  if (!font.hasToUnicode) return [];
  const letters = new Map<number, string>();
  for (const { operator, operands } of readOperations(unpack(font.object.get('ToUnicode')).bytes)) {
    if (operator === 'endbfchar') {
      for (let at = 0; at + 1 < operands.length; at += 2) letters.set(numberIn(operands[at]), textIn(operands[at + 1]));
    } else if (operator === 'endbfrange') {
      for (let at = 0; at + 2 < operands.length; at += 3) addRange(letters, operands.slice(at, at + 3));
    }
  }
  return codes.flatMap((code) => letters.get(code) ?? []);
}

function addRange(letters: Map<number, string>, [from, to, target]: PdfValue[]): void {
  const [first, last] = [numberIn(from), Math.min(numberIn(to), 0xffff)];
  for (let code = first; code <= last; code++) {
    if (Array.isArray(target)) letters.set(code, textIn(target[code - first]));
    else letters.set(code, String.fromCodePoint(textIn(target).codePointAt(0)! + code - first));
  }
}

const numberIn = (value: PdfValue | undefined) =>
  value instanceof Uint8Array ? value.reduce((sum, byte) => sum * 256 + byte, 0) : Number.NaN;
const textIn = (value: PdfValue | undefined) =>
  value instanceof Uint8Array && value.length > 1 ? Buffer.from(value).swap16().toString('utf16le') : '?';
