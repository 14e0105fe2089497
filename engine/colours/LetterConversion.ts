import type { Type3RgbFix } from '../../app/shared/intake/spot2cmykCommand.ts';
import { PageFont } from '../inspect/PageFont.ts';
import { START } from '../pdf/GraphicsState.ts';
import type * as mupdf from '../pdf/mupdf.ts';
import { identityOf } from '../pdf/objects.ts';
import { writeNumbers } from '../pdf/values.ts';
import { editContents, type Piece } from '../rewrite/editContents.ts';
import type { LetterColors } from './LetterColors.ts';
import { type ColorSetting, isForLines, isPlain, LetterPiece, type LetterState, noColor } from './LetterPiece.ts';

/** The colours in which each form is drawn, by its number; empty for those that can't be set again inside it. */
export type FormColors = Map<number, Set<string>>;

/** The report lists them. */
const MOST_COLORS = 20;

/** Gives the letters of one document that are drawings in RGB process colours. */
export class LetterConversion {
  readonly pdf: mupdf.PDFDocument;
  readonly counts = { found: 0, fixed: 0, unfixed: 0, replaced: 0, inserted: 0 };
  /** What is known when all is done. */
  readonly formColors: FormColors = new Map();
  readonly #colors: LetterColors;
  readonly #knownColors: FormColors;
  readonly #passed = new Map<number, LetterState>();
  readonly #fonts = new Map<number, PageFont>();
  readonly #used = new Map<string, Type3RgbFix['colors'][number]>();

  /** `knownColors`: those of an earlier try, without which text in forms keeps the colour of its page. */
  constructor(pdf: mupdf.PDFDocument, colors: LetterColors, knownColors: FormColors) {
    this.pdf = pdf;
    this.#colors = colors;
    this.#knownColors = knownColors;
  }

  /** Answers the pages, counted from 1, that show something converted. */
  run(onPage: (done: number, total: number) => void): number[] {
    return editContents(this.pdf, (piece) => this.#edit(piece), onPage);
  }

  get mostUsed(): Type3RgbFix['colors'] {
    return [...this.#used.values()].sort((a, b) => b.uses - a.uses).slice(0, MOST_COLORS);
  }

  fontOf(font: mupdf.PDFObject): PageFont {
    const number = identityOf(font);
    let known = this.#fonts.get(number);
    if (!known) this.#fonts.set(number, (known = new PageFont(font)));
    return known;
  }

  /** The four process colours for an RGB colour. */
  convert(setting: ColorSetting): readonly number[] {
    const { rgb = [], space = this.pdf.newName('DeviceRGB'), letters } = setting;
    const key = `${space} ${rgb}`;
    let color = this.#used.get(key);
    if (!color) {
      color = { rgb: [...rgb], cmyk: this.#colors.convert(this.pdf, space, rgb), uses: 0 };
      this.#used.set(key, color);
    }
    if (!isForLines(setting)) color.uses += letters.length;
    return color.cmyk;
  }

  passState(form: mupdf.PDFObject, state: LetterState): void {
    const number = form.asIndirect();
    const { fill } = state;
    const colors = this.formColors.get(number) ?? new Set();
    this.formColors.set(number, colors.add(fill.rgb && isPlain(fill) ? writeNumbers(...fill.rgb) : ''));
    if (!this.#passed.has(number)) this.#passed.set(number, { ...state });
  }

  #edit(piece: Piece): Uint8Array | undefined {
    const letters = new LetterPiece(this, piece, this.#startOf(piece));
    const content = letters.run();
    this.counts.found += letters.found;
    this.counts.fixed += letters.found - letters.unfixed;
    this.counts.unfixed += letters.unfixed;
    this.counts.replaced += letters.replaced;
    this.counts.inserted += letters.inserted;
    return content;
  }

  #startOf({ kind, object }: Piece): LetterState {
    const number = object.asIndirect();
    const passed = kind === 'form' ? this.#passed.get(number) : undefined;
    if (!passed) return { ...START, fill: noColor(), stroke: noColor() };
    const [color, ...others] = this.#knownColors.get(number) ?? [];
    const isKnown = Boolean(color) && !others.length;
    return { ...passed, fill: { ...noColor(), rgb: passed.fill.rgb, isKnown }, stroke: noColor() };
  }
}
