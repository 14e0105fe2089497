import { readFileSync } from 'node:fs';
import { extname, join } from 'node:path';
import type { FontRule } from '../../app/shared/intake/fontfixCommand.ts';
import type { PageFont } from '../inspect/PageFont.ts';
import { type ComputerFont, plainName } from './computerFonts.ts';
import { FontFile } from './FontFile.ts';

/** A font that can take the place of a missing one. */
export interface Candidate {
  rule: Exclude<FontRule, 'type_fix'>;
  /** As it is called in the document from now on. */
  name: string;
  path: string;
  face: number;
}

/** Finds the fonts that can take the place of one that a document does not hold, the best first. */
export class FontChoice {
  readonly #folder: string;
  readonly #installed: readonly ComputerFont[];
  readonly #files = new Map<string, FontFile>();

  constructor(folder: string, installed: readonly ComputerFont[]) {
    this.#folder = folder;
    this.#installed = installed;
  }

  candidates(font: PageFont): Candidate[] {
    const installed = this.#named(font).filter(({ mayBeEmbedded }) => mayBeEmbedded);
    const own = installed.map(({ path, face }): Candidate => ({ rule: 'pc', name: font.name, path, face }));
    if (isForSigns(font)) return own;
    return [...own, this.#shipped('liberation', liberationFace(font)), ...this.#noto(font)];
  }

  /** It is installed, but its maker wants it to stay on this computer. */
  isForbidden(font: PageFont): boolean {
    const named = this.#named(font);
    return named.length > 0 && named.every(({ mayBeEmbedded }) => !mayBeEmbedded);
  }

  open({ path, face }: Candidate): FontFile {
    const key = `${path} ${face}`;
    let file = this.#files.get(key);
    if (!file) this.#files.set(key, (file = new FontFile(readFileSync(path), face)));
    return file;
  }

  #named(font: PageFont): ComputerFont[] {
    const name = plainName(font.name);
    return this.#installed.filter(({ names }) => names.includes(name));
  }

  #noto(font: PageFont): Candidate[] {
    const weight = isBold(font) ? 'Bold' : 'Regular';
    const isJapanese = font.descendant('CIDSystemInfo', 'Ordering').asString() === 'Japan1';
    return (isJapanese ? ['JP', 'KR'] : ['KR', 'JP']).map((face) => this.#shipped('noto', `NotoSans${face}-${weight}`));
  }

  #shipped(rule: 'liberation' | 'noto', name: string): Candidate {
    return { rule, name, path: join(this.#folder, `${name}.ttf`), face: 0 };
  }
}

export const extensionOf = ({ path }: Candidate) => extname(path).slice(1).toLowerCase();

const FIXED_WIDTH = 1;
const SERIF = 2;
const SYMBOLIC = 4;
const ITALIC = 64;
const BOLD = 2 ** 18;
/** As fonts state their weight: 400 is regular, 700 bold. */
const SEMIBOLD = 600;

const flagsOf = (font: PageFont) => font.descendant('FontDescriptor', 'Flags').asNumber();

const SIGN_FONTS = /symbol|dingbat|wingding|webding|marlett|barcode|code ?39|code ?128|3 ?of ?9|ean-?(8|13)/i;

/** No other font has its characters: it draws signs where others have letters. */
export function isForSigns(font: PageFont): boolean {
  if (SIGN_FONTS.test(font.name)) return true;
  const hasTable = !font.object.get('Encoding').isNull() || font.hasToUnicode;
  return (
    !font.isComposite &&
    !hasTable &&
    (flagsOf(font) & SYMBOLIC) !== 0 &&
    !FAMILIES.some(([, name]) => name.test(font.name))
  );
}

/** Those whose letters are as wide as theirs, and others that look alike. */
const FAMILIES: [family: string, name: RegExp][] = [
  ['Mono', /courier|consol|mono|typewriter/i],
  ['Sans', /arial|helvetica|sans|verdana|tahoma|calibri|gothic|univers|futura|frutiger/i],
  ['Serif', /times|serif|roman|georgia|garamond|palatino|bookman|century|cambria|minion|myungjo|mincho/i],
];

function liberationFace(font: PageFont): string {
  const flags = flagsOf(font);
  const byFlags = flags & FIXED_WIDTH ? 'Mono' : flags & SERIF ? 'Serif' : 'Sans';
  const family = FAMILIES.find(([, name]) => name.test(font.name))?.[0] ?? byFlags;
  const isItalic = /italic|oblique/i.test(font.name) || (flags & ITALIC) !== 0;
  const style = `${isBold(font) ? 'Bold' : ''}${isItalic ? 'Italic' : ''}`;
  return `Liberation${family}-${style || 'Regular'}`;
}

const isBold = (font: PageFont) =>
  /bold|black|heavy|demi/i.test(font.name) ||
  (flagsOf(font) & BOLD) !== 0 ||
  font.descendant('FontDescriptor', 'FontWeight').asNumber() >= SEMIBOLD;
