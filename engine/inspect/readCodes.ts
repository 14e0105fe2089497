import type { PageFont } from './PageFont.ts';

/** Where letters have one byte and all others two, the first byte tells which it is. */
const FIRST_OF_TWO: [encoding: RegExp, isFirst: (byte: number) => boolean][] = [
  [/RKSJ/, (byte) => (byte > 0x80 && byte < 0xa0) || (byte >= 0xe0 && byte < 0xfd)],
  [/EUC|UHC|GBK|B5|HKscs/, (byte) => byte > 0x80],
];

/** Reads a text as the codes of its letters; in fonts of many characters most have two bytes, rare ones four. */
export function* readCodes(text: Uint8Array, { isComposite, encoding }: PageFont): Generator<number, void> {
  if (!isComposite) {
    yield* text;
    return;
  }
  const isFirstOfTwo = FIRST_OF_TWO.find(([name]) => name.test(encoding))?.[1] ?? (() => true);
  const hasPairs = encoding.includes('UTF16');
  for (let at = 0; at < text.length; ) {
    const first = text[at]!;
    const size = hasPairs && first >= 0xd8 && first < 0xdc ? 4 : isFirstOfTwo(first) ? 2 : 1;
    if (at + size <= text.length) yield text.subarray(at, at + size).reduce((code, byte) => code * 256 + byte, 0);
    at += size;
  }
}

/** The code as it stands in a text, in hexadecimal digits. */
export function writeCode(code: number, { isComposite, encoding }: PageFont): string {
  const isMixed = FIRST_OF_TWO.some(([name]) => name.test(encoding));
  const digits = isComposite && !(isMixed && code < 256) ? 4 : 2;
  return code.toString(16).padStart(digits, '0');
}
