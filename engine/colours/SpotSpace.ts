import { readInk } from '../inspect/inks.ts';
import type * as mupdf from '../pdf/mupdf.ts';
import { writeNumbers } from '../pdf/values.ts';
import { fromByte, toProcess } from './processColors.ts';

/** How finely a tint is divided. */
const TINTS = Array.from({ length: 256 }, (_, tint) => tint);

/** A colour space of inks that become process colours, by the file's own rule for presses that lack them. */
export class SpotSpace {
  /** Process inks among them are left empty. */
  readonly inks: readonly string[];
  readonly #pdf: mupdf.PDFDocument;
  readonly #space: mupdf.PDFObject;
  readonly #isIndexed: boolean;
  readonly #known = new Map<string, string>();
  #tints: Uint8Array | undefined;

  constructor(pdf: mupdf.PDFDocument, space: mupdf.PDFObject) {
    this.#pdf = pdf;
    this.#space = space;
    this.#isIndexed = isIndexed(space);
    this.inks = readInk(space).spots;
  }

  /** How many amounts a colour has. */
  get amounts(): number {
    return this.#isIndexed ? 1 : this.inks.length;
  }

  /** The operands for a colour; without amounts, for that which the space begins with. */
  colorOf(amounts: readonly number[]): string {
    const first = this.#isIndexed ? 0 : 1;
    const bytes = Array.from({ length: this.amounts }, (_, at) => this.#byteOf(amounts[at] ?? first));
    const [tint = 0, ...others] = bytes;
    const key = bytes.join();
    let color = this.#known.get(key);
    if (!color) {
      const converted = others.length ? this.convert([bytes]) : this.tints.subarray(tint * 4, tint * 4 + 4);
      color = writeNumbers(...Array.from(converted, fromByte));
      this.#known.set(key, color);
    }
    return color;
  }

  /** Of several colours, whose amounts are bytes. */
  convert(colors: readonly (readonly number[])[]): Uint8Array {
    return toProcess(this.#pdf, this.#space, colors);
  }

  /** The process colours of all tints of a single ink, from none to full, or of all colours of a table. */
  get tints(): Uint8Array {
    this.#tints ??= this.convert(TINTS.map((tint) => [tint]));
    return this.#tints;
  }

  /** In per cent, when one ink is printed in full and the others are not. */
  solidOf(ink: string): number[] {
    const base = this.#isIndexed ? this.#space.get(1) : this.#space;
    const solid = this.inks.map((name) => (name === ink ? 255 : 0));
    return Array.from(toProcess(this.#pdf, base, [solid]), (byte) => Math.round(byte / 2.55));
  }

  #byteOf(amount: number): number {
    const byte = this.#isIndexed ? amount : amount * 255;
    return Math.round(Math.min(255, Math.max(0, byte)));
  }
}

export const isIndexed = (space: mupdf.PDFObject) => space.isArray() && /^\/(Indexed|I)$/.test(space.get(0).toString());
