import { CompactFont } from '../pdf/CompactFont.ts';

/**
 * Reads by which numbers the outlines of a font in the Compact Font Format know their glyphs, in the order of the
 * glyphs. Nothing when they have names instead, when the font cannot be read, or when it stands by itself and not in an
 * OpenType file: then all readers go by the numbers.
 */
export function readCharset(program: Uint8Array): Uint16Array | undefined {
  try {
    const font = new CompactFont(program);
    return font.isInFile && font.hasNumbers ? font.numbers() : undefined;
  } catch {
    return undefined; // A read beyond its end: whoever prints with a broken font shows something else anyway.
  }
}
