/*
 * Reads the widths that a PDF font states into one map by letter code, and measures texts with it.
 * Whether the font is composite is settled first, since that decides both how its widths are
 * listed and how many bytes make one code. Where nothing usable is found, map and default stay
 * empty, so that measuring gives no answer rather than a wrong one.
 */
import type * as mupdf from '../../pdf/mupdf.ts';
import { entriesOf } from '../../pdf/objects.ts';

/** How wide the letters of a font are, in thousandths of its size. */
export class FontWidths {
  readonly #isComposite: boolean;
  readonly #widths = new Map<number, number>();
  #default: number | undefined;

  constructor(font: mupdf.PDFObject) {
    this.#isComposite = font.get('Subtype').toString() === '/Type0';
    if (this.#isComposite) this.#readComposite(font);
    else this.#readSimple(font);
  }

  /** The codes of a text with their widths; nothing where one is not known. */
  measure(text: Uint8Array): { code: number; width: number; isBlank: boolean }[] | undefined {
    const step = this.#isComposite ? 2 : 1;
    const letters: { code: number; width: number; isBlank: boolean }[] = [];
    for (let at = 0; at < text.length; at += step) {
      // The high byte comes first: bytes 1 and 2 make 1 × 256 + 2 = 258. A lone last byte counts
      // as a high one.
      const code = this.#isComposite ? text[at]! * 256 + (text[at + 1] ?? 0) : text[at]!;
      const width = this.#widths.get(code) ?? this.#default;
      if (width === undefined) return undefined;
      letters.push({ code, width, isBlank: !this.#isComposite && code === 32 });
    }
    return letters;
  }

  #readSimple(font: mupdf.PDFObject): void {
    // The list starts at this code: with 65, its third width belongs to code 67.
    const first = font.get('FirstChar').asNumber();
    numbersIn(font.get('Widths')).forEach((width, at) => void this.#widths.set(first + at, width));
    if (this.#widths.size) this.#default = font.get('FontDescriptor', 'MissingWidth').asNumber();
  }

  /** Only where codes are the letters' own numbers, which is how nearly all programs write them. */
  #readComposite(font: mupdf.PDFObject): void {
    const letters = font.get('DescendantFonts', 0);
    if (font.get('Encoding').toString() !== '/Identity-H' || !letters.isDictionary()) return;
    const standard = letters.get('DW');
    this.#default = standard.isNumber() ? standard.asNumber() : 1000;
    const entries = entriesOf(letters.get('W'));
    // Two forms may alternate: `10 [500 600]` sets codes 10 and 11, and `20 30 400` gives 400 to
    // all from 20 to 30.
    for (let at = 0; at + 1 < entries.length; ) {
      const first = entries[at]!.asNumber();
      const next = entries[at + 1]!;
      if (next.isArray()) {
        numbersIn(next).forEach((width, index) => void this.#widths.set(first + index, width));
        at += 2;
      } else {
        // Two bytes hold no higher code, so a damaged range can't run on.
        const last = Math.min(next.asNumber(), MOST_CODES);
        const width = entries[at + 2]?.asNumber() ?? 0;
        for (let code = first; code <= last; code++) this.#widths.set(code, width);
        at += 3;
      }
    }
  }
}

const MOST_CODES = 0xffff;

const numbersIn = (list: mupdf.PDFObject) => entriesOf(list).map((entry) => entry.asNumber());
