/**
 * Sorts the character map of a font into two maps from code to glyph, one for Unicode and one for
 * signs. `readCharacters` chooses the map by the platform and encoding of each subtable, and
 * `readMap` calls back for each pair it finds in the formats 4, 6 and 12; other formats add
 * nothing. Glyph 0 means a missing letter and is not entered. Where subtables disagree about a
 * code, the later one wins.
 */
export interface Characters {
  /** Glyphs by Unicode, */
  letters: Map<number, number>;
  /** or by the codes of a font of signs, which mean nothing outside it. */
  signs: Map<number, number>;
}

const MOST_CODES = 0x110000;

/** Reads the character map of a TrueType or OpenType font. */
export function readCharacters(table: Buffer): Characters {
  const characters: Characters = { letters: new Map(), signs: new Map() };
  for (let entry = 0; entry < table.readUInt16BE(2); entry++) {
    const at = 4 + 8 * entry;
    const [platform, encoding] = [table.readUInt16BE(at), table.readUInt16BE(at + 2)];
    const isUnicode = platform === 0 || (platform === 3 && (encoding === 1 || encoding === 10));
    const isForSigns = platform === 3 && encoding === 0;
    if (!isUnicode && !isForSigns) continue;
    const map = isUnicode ? characters.letters : characters.signs;
    readMap(table.subarray(table.readUInt32BE(at + 4)), (code, glyph) => {
      // Fonts of signs often place their codes from 0xf000 on; the low byte is kept, so 0xf041 is
      // found as 0x41.
      if (glyph) map.set(isForSigns ? code & 0xff : code, glyph);
    });
  }
  return characters;
}

function readMap(map: Buffer, add: (code: number, glyph: number) => void): void {
  const format = map.readUInt16BE(0);
  if (format === 4) readSegments(map, add);
  else if (format === 6) {
    const first = map.readUInt16BE(6);
    for (let at = 0; at < map.readUInt16BE(8); at++) add(first + at, map.readUInt16BE(10 + 2 * at));
  } else if (format === 12) {
    for (let group = 0, at = 16; group < map.readUInt32BE(12); group++, at += 12) {
      const [first, last, glyph] = [0, 4, 8].map((offset) => map.readUInt32BE(at + offset)) as [number, number, number];
      // The limit keeps a damaged group that ends at 0xffffffff from running through billions of
      // codes.
      for (let code = first; code <= Math.min(last, MOST_CODES); code++) add(code, glyph + code - first);
    }
  }
}

function readSegments(map: Buffer, add: (code: number, glyph: number) => void): void {
  // In bytes, thus twice the number of segments. Two unused bytes follow the first list, hence 14
  // for it and 16 for the others.
  const size = map.readUInt16BE(6); // Of each of four lists.
  for (let at = 0; at < size; at += 2) {
    const last = map.readUInt16BE(14 + at);
    const first = map.readUInt16BE(16 + size + at);
    const shift = map.readUInt16BE(16 + 2 * size + at);
    const offsetAt = 16 + 3 * size + at;
    const offset = map.readUInt16BE(offsetAt);
    for (let code = first; code <= last && code < 0xffff; code++) {
      // An offset counts from its own place in the list. Without one the code itself is shifted,
      // modulo 65536: 0x41 with the shift 0xffe3 gives glyph 36.
      const glyph = offset ? map.readUInt16BE(offsetAt + offset + 2 * (code - first)) : code;
      if (glyph) add(code, (glyph + shift) & 0xffff);
    }
  }
}
