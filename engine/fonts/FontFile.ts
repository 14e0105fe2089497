import { CompactOutlines } from './CompactOutlines.ts';
import { type Characters, readCharacters } from './readCharacters.ts';
import { readVerticalForms } from './readVerticalForms.ts';

/** Where the signs of a font without letters begin. */
export const SIGNS = 0xf000;

/** One face of a TrueType or OpenType file. */
export class FontFile {
  readonly unitsPerEm: number;
  readonly #data: Buffer;
  readonly #tables: Map<string, [start: number, length: number]>;
  readonly #widthCount: number;
  readonly #compact: CompactOutlines | undefined;
  #characters: Characters | undefined;
  #verticalForms: Map<number, number> | undefined;

  constructor(data: Buffer, face = 0) {
    this.#data = data;
    this.#tables = tablesOf(data, face);
    this.#widthCount = this.table('hhea').readUInt16BE(34);
    this.unitsPerEm = this.table('head').readUInt16BE(18);
    if (!this.#tables.has('glyf')) this.#compact = new CompactOutlines(this.table('CFF '), this.unitsPerEm);
  }

  /** Left, bottom, right and top of all its letters together, in its units. */
  get box(): number[] {
    const head = this.table('head');
    return [36, 38, 40, 42].map((at) => head.readInt16BE(at));
  }

  get ascent(): number {
    return this.table('hhea').readInt16BE(4);
  }

  get descent(): number {
    return this.table('hhea').readInt16BE(6);
  }

  /** Empty where the font has none. */
  table(name: string): Buffer {
    const [start, length] = this.#tables.get(name) ?? [0, 0];
    return this.#data.subarray(start, start + length);
  }

  /** Its characters are signs that mean nothing outside it; readers know them by their codes from `SIGNS` on. */
  get hasOnlySigns(): boolean {
    return !this.#map.letters.size && this.#map.signs.size > 0;
  }

  /** 0 where the font has none. */
  glyphOf(character: number): number {
    const { letters, signs } = this.#map;
    return (this.hasOnlySigns ? signs.get(character - SIGNS) : letters.get(character)) ?? 0;
  }

  /** The form of a glyph in vertical text; most have no other. */
  verticalFormOf(glyph: number): number {
    this.#verticalForms ??= readVerticalForms(this.table('GSUB'));
    return this.#verticalForms.get(glyph) ?? glyph;
  }

  /** In units of the font. */
  widthOf(glyph: number): number {
    return this.table('hmtx').readUInt16BE(4 * Math.min(glyph, this.#widthCount - 1));
  }

  /** Its curves are of another kind than those of TrueType and are described anew. */
  get isCompact(): boolean {
    return this.#compact !== undefined;
  }

  /** Where a glyph begins, as seen from its origin; nothing where only its outline tells. */
  bearingOf(glyph: number): number | undefined {
    if (this.#compact) return undefined;
    const widths = this.#widthCount;
    return this.table('hmtx').readInt16BE(glyph < widths ? 4 * glyph + 2 : 4 * widths + 2 * (glyph - widths));
  }

  /** As TrueType describes it; nothing for a blank. */
  outlineOf(glyph: number): Buffer {
    if (this.#compact) return this.#compact.outlineOf(glyph);
    const places = this.table('loca');
    const isLong = this.table('head').readInt16BE(50) === 1;
    const place = (at: number) => (isLong ? places.readUInt32BE(4 * at) : 2 * places.readUInt16BE(2 * at));
    return this.table('glyf').subarray(place(glyph), place(glyph + 1));
  }

  get #map(): Characters {
    this.#characters ??= readCharacters(this.table('cmap'));
    return this.#characters;
  }
}

/** The tables of one face; a collection holds several. */
export function tablesOf(data: Buffer, face: number): Map<string, [start: number, length: number]> {
  const start = data.toString('latin1', 0, 4) === 'ttcf' ? data.readUInt32BE(12 + 4 * face) : 0;
  const tables = new Map<string, [number, number]>();
  for (let entry = 0; entry < data.readUInt16BE(start + 4); entry++) {
    const at = start + 12 + 16 * entry;
    tables.set(data.toString('latin1', at, at + 4), [data.readUInt32BE(at + 8), data.readUInt32BE(at + 12)]);
  }
  return tables;
}

const RESTRICTED = 0x0002;
const ONLY_WHOLE = 0x0100;
const ONLY_PICTURES = 0x0200;

/** From the table `OS/2`. A font that may only be embedded whole would make each file grow by all its letters. */
export function mayBeEmbedded(properties: Buffer): boolean {
  const rights = properties.length >= 10 ? properties.readUInt16BE(8) : 0;
  return (rights & (RESTRICTED | ONLY_WHOLE | ONLY_PICTURES)) === 0;
}
