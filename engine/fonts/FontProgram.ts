import { type FontFile, SIGNS } from './FontFile.ts';
import { padded } from './writeOutline.ts';
import { writeTables } from './writeTables.ts';

export interface WantedGlyph {
  /** The document's own for it. */
  number: number;
  /** Of the source; 0 leaves no ink. */
  glyph: number;
  /** In thousandths of the font's size. */
  width: number;
}

interface Glyph {
  outline: Buffer;
  /** In units of the font. */
  width: number;
  bearing: number;
}

const BLANK: Glyph = { outline: Buffer.alloc(0), width: 0, bearing: 0 };

/** The parts of a glyph that is made of others, as its flags tell them. */
const WIDE_OFFSETS = 0x01;
const ARE_OFFSETS = 0x02;
const HAS_SCALE = 0x08;
const MORE = 0x20;
const HAS_TWO_SCALES = 0x40;
const HAS_MATRIX = 0x80;
const HAS_HINTS = 0x100;
const MOVES_TO_DOTS = 0x04;
const ONE = 0x4000;

/** Documents state widths in whole thousandths, some of them cut. */
const ROUNDING = 2;

/** What a PDF holds of a font: the glyphs that its text needs, each as wide as the document says. */
export class FontProgram {
  readonly #source: FontFile;
  readonly #isTight: boolean;
  readonly #glyphs: Glyph[] = [BLANK];
  /** By glyph of the source and width. */
  readonly #places = new Map<string, number>();
  readonly #codes = new Map<number, number>();

  /** `isTight` presses letters together that are wider than the document has room for. */
  constructor(source: FontFile, isTight: boolean) {
    this.#source = source;
    this.#isTight = isTight;
  }

  /** Answers the new numbers of the glyphs, by the numbers that the document has for them. */
  add(wanted: readonly WantedGlyph[]): Map<number, number> {
    return new Map(wanted.map((each) => [each.number, this.#add(each)]));
  }

  /** The same for fonts whose text has codes of one byte; nothing where a code leads to another glyph already. */
  addCodes(wanted: readonly WantedGlyph[]): Map<number, number> | undefined {
    const isFree = ({ number, ...glyph }: WantedGlyph) =>
      !this.#codes.has(number) || this.#codes.get(number) === this.#places.get(this.#keyOf(glyph));
    if (!wanted.every(isFree)) return undefined;
    const places = this.add(wanted);
    for (const [code, place] of places) this.#codes.set(code, place);
    return places;
  }

  /** How far the letter is pressed together: 1 is not at all. */
  pressureOf({ glyph, width }: Omit<WantedGlyph, 'number'>): number {
    const [natural, wanted] = [this.#source.widthOf(glyph), this.#widthOf(glyph, width)];
    return this.#isTight && wanted > 0 && natural > wanted ? wanted / natural : 1;
  }

  bytes(): Buffer {
    const source = this.#source;
    const outlines = this.#glyphs.map(({ outline }) => padded(outline));
    const places = Buffer.alloc(4 * outlines.length + 4);
    let end = 0;
    outlines.forEach((outline, glyph) => void places.writeUInt32BE((end += outline.length), 4 * glyph + 4));
    const widths = Buffer.alloc(4 * outlines.length);
    this.#glyphs.forEach(({ width, bearing }, glyph) => {
      widths.writeUInt16BE(width, 4 * glyph);
      widths.writeInt16BE(bearing, 4 * glyph + 2);
    });
    const head = Buffer.from(source.table('head'));
    head.writeUInt32BE(0, 8);
    head.writeInt16BE(1, 50);
    const layout = Buffer.from(source.table('hhea'));
    layout.writeUInt16BE(Math.max(...this.#glyphs.map(({ width }) => width)), 10);
    layout.writeUInt16BE(outlines.length, 34);
    return writeTables({
      ...(this.#codes.size && { cmap: characterMap(this.#codes) }),
      glyf: Buffer.concat([...outlines, Buffer.alloc(4)]), // Some readers refuse an empty one.
      head,
      hhea: layout,
      hmtx: widths,
      loca: places,
      maxp: this.#limits(),
    });
  }

  #widthOf(glyph: number, width: number): number {
    const { unitsPerEm } = this.#source;
    const natural = this.#source.widthOf(glyph);
    const stated = Math.round((width * unitsPerEm) / 1000);
    return glyph && Math.abs(stated - natural) <= (unitsPerEm * ROUNDING) / 1000 ? natural : stated;
  }

  #keyOf({ glyph, width }: Omit<WantedGlyph, 'number'>): string {
    return `${glyph} ${this.#widthOf(glyph, width)}`;
  }

  #add(wanted: Omit<WantedGlyph, 'number'>): number {
    const { glyph } = wanted;
    const key = this.#keyOf(wanted);
    const width = this.#widthOf(glyph, wanted.width);
    const known = this.#places.get(key);
    if (known !== undefined) return known;
    let place: number;
    if (!glyph) {
      place = this.#push({ ...BLANK, width });
    } else {
      place = this.#copy(glyph);
      const { outline, bearing } = this.#glyphs[place]!;
      const scale = this.pressureOf(wanted);
      if (scale < 1 && outline.length) place = this.#push(pressed(place, outline, bearing, scale, width));
      else if (width !== this.#source.widthOf(glyph)) place = this.#push({ outline, bearing, width });
    }
    this.#places.set(key, place);
    return place;
  }

  #push(glyph: Glyph): number {
    return this.#glyphs.push(glyph) - 1;
  }

  /** The glyph as it is, with those that it is made of. */
  #copy(glyph: number): number {
    const source = this.#source;
    const width = source.widthOf(glyph);
    const key = `${glyph} ${width}`;
    const known = this.#places.get(key);
    if (known !== undefined) return known;
    const outline = withoutHints(source.outlineOf(glyph));
    const bearing = source.bearingOf(glyph) ?? (outline.length ? outline.readInt16BE(2) : 0);
    const place = this.#push({ outline, width, bearing });
    this.#places.set(key, place);
    for (const { at } of partsOf(outline)) {
      outline.writeUInt16BE(this.#copy(outline.readUInt16BE(at + 2)), at + 2);
    }
    return place;
  }

  /** What a reader has to be ready for. */
  #limits(): Buffer {
    const limits = Buffer.alloc(32);
    const [points, contours, pointsOfAllParts, contoursOfAllParts, parts, depth] = [6, 8, 10, 12, 28, 30];
    const raise = (at: number, value: number) => limits.writeUInt16BE(Math.max(limits.readUInt16BE(at), value), at);
    const original = this.#source.table('maxp');
    if (original.length >= limits.length) {
      for (const at of [pointsOfAllParts, contoursOfAllParts, parts, depth]) raise(at, original.readUInt16BE(at));
    }
    limits.writeUInt32BE(0x10000, 0);
    limits.writeUInt16BE(this.#glyphs.length, 4);
    limits.writeUInt16BE(1, 14); // Zones of the hints.
    for (const { outline } of this.#glyphs) {
      const count = outline.length ? outline.readInt16BE(0) : 0;
      if (count <= 0) continue;
      raise(contours, count);
      raise(points, outline.readUInt16BE(8 + 2 * count) + 1);
    }
    // A pressed letter is made of one other, whatever that is made of.
    raise(pointsOfAllParts, limits.readUInt16BE(points));
    raise(contoursOfAllParts, limits.readUInt16BE(contours));
    raise(parts, 1);
    limits.writeUInt16BE(limits.readUInt16BE(depth) + 1, depth);
    return limits;
  }
}

/** Hints move points onto the dots of a screen, each reader in its own way. A press has far more dots than they help. */
function withoutHints(original: Buffer): Buffer {
  const outline = Buffer.from(original);
  const contours = outline.length ? outline.readInt16BE(0) : 0;
  if (contours > 0) {
    const at = 10 + 2 * contours;
    const points = at + 2 + outline.readUInt16BE(at);
    outline.writeUInt16BE(0, at);
    return Buffer.concat([outline.subarray(0, at + 2), outline.subarray(points)]);
  }
  const end = partsOf(outline).at(-1)?.end;
  for (const { at } of partsOf(outline))
    outline.writeUInt16BE(outline.readUInt16BE(at) & ~(HAS_HINTS | MOVES_TO_DOTS), at);
  return outline.subarray(0, end);
}

/** The glyphs that an outline is made of: where each begins with its flags, followed by its number, and ends. */
function partsOf(outline: Buffer): { at: number; end: number }[] {
  const parts: { at: number; end: number }[] = [];
  if (!outline.length || outline.readInt16BE(0) >= 0) return parts;
  for (let at = 10, flags = MORE; flags & MORE; ) {
    flags = outline.readUInt16BE(at);
    let end = at + (flags & WIDE_OFFSETS ? 8 : 6);
    if (flags & HAS_SCALE) end += 2;
    else if (flags & HAS_TWO_SCALES) end += 4;
    else if (flags & HAS_MATRIX) end += 8;
    parts.push({ at, end });
    at = end;
  }
  return parts;
}

function pressed(glyph: number, original: Buffer, bearing: number, scale: number, width: number): Glyph {
  const outline = Buffer.alloc(20);
  original.copy(outline, 2, 2, 10);
  outline.writeInt16BE(-1, 0);
  const left = Math.round(original.readInt16BE(2) * scale);
  outline.writeInt16BE(left, 2);
  outline.writeInt16BE(Math.round(original.readInt16BE(6) * scale), 6);
  outline.writeUInt16BE(ARE_OFFSETS | HAS_TWO_SCALES, 10);
  outline.writeUInt16BE(glyph, 12);
  outline.writeInt16BE(Math.round(scale * ONE), 16);
  outline.writeInt16BE(ONE, 18);
  return { outline, width, bearing: left - Math.round((original.readInt16BE(2) - bearing) * scale) };
}

/** Leads from codes of one byte to glyphs, in the two ways that readers know. */
function characterMap(codes: ReadonlyMap<number, number>): Buffer {
  const list = Buffer.alloc(10 + 2 * 256);
  list.writeUInt16BE(6, 0);
  list.writeUInt16BE(list.length, 2);
  list.writeUInt16BE(256, 8);
  const sorted = [...codes].sort(([a], [b]) => a - b);
  const count = sorted.length + 1;
  const segments = Buffer.alloc(16 + 8 * count);
  segments.writeUInt16BE(4, 0);
  segments.writeUInt16BE(segments.length, 2);
  segments.writeUInt16BE(2 * count, 6);
  const power = 2 ** Math.floor(Math.log2(count));
  [2 * power, Math.log2(power), 2 * (count - power)].forEach(
    (value, at) => void segments.writeUInt16BE(value, 8 + 2 * at),
  );
  const addSegment = (at: number, code: number, shift: number) => {
    segments.writeUInt16BE(code, 14 + 2 * at);
    segments.writeUInt16BE(code, 16 + 2 * count + 2 * at);
    segments.writeUInt16BE(shift & 0xffff, 16 + 4 * count + 2 * at);
  };
  sorted.forEach(([code, glyph], at) => {
    list.writeUInt16BE(glyph, 10 + 2 * code);
    addSegment(at, SIGNS + code, glyph - SIGNS - code);
  });
  addSegment(count - 1, 0xffff, 1);
  const head = Buffer.alloc(20);
  head.writeUInt16BE(2, 2);
  head.writeUInt16BE(1, 4);
  head.writeUInt32BE(head.length, 8);
  head.writeUInt16BE(3, 12);
  head.writeUInt32BE(head.length + list.length, 16);
  return Buffer.concat([head, list, segments]);
}
