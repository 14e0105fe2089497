import type { Type3RgbFix, Type3RgbOptions } from '../../app/shared/intake/spot2cmykCommand.ts';
import { PageFont } from '../inspect/PageFont.ts';
import type * as mupdf from '../pdf/mupdf.ts';
import { comparePages } from '../rewrite/comparePages.ts';
import { editContents, type Piece } from '../rewrite/editContents.ts';
import { FixFailure } from '../rewrite/FixFailure.ts';
import type { Revisions } from '../rewrite/Revisions.ts';
import { LetterColors } from './LetterColors.ts';
import { type ColorSetting, LetterPiece, type LetterState, noColor } from './LetterPiece.ts';

/** Of the pixels that differ greatly, in per cent. Different presses show the same colour a little differently. */
const MOST_OVER = 0.1;
/** The report lists them. */
const MOST_COLORS = 20;

/** Gives letters that are drawings process colours, where they are painted in RGB; all else keeps its colour. */
export function convertLetters(revisions: Revisions, options: Type3RgbOptions): Type3RgbFix {
  const colors = new LetterColors(options);
  const letters = new Letters(colors);
  const answer = () => ({
    ...letters.counts,
    ...colors.method,
    pages: letters.pages,
    colors: letters.mostUsed,
  });
  try {
    const isChanged = revisions.revise(
      (pdf) => letters.convertIn(pdf, (done, total) => revisions.progress('type3_rgb', done, total)),
      (files) => {
        let done = 0;
        const onPage = ({ over }: { over: number }) => {
          revisions.progress('type3_gate', ++done, letters.pages.length);
          if (over > MOST_OVER) throw new FixFailure('render_mismatch', '보정 전후 그림이 다름');
        };
        comparePages(files, letters.pages, onPage, { asProof: true });
      },
    );
    if (isChanged) return { status: 'applied', ...answer(), gate: { ok: true } };
    return letters.counts.unfixed
      ? { status: 'none', code: 'unfixable', ...answer() }
      : { status: 'none', ...answer() };
  } catch (error) {
    const { code, reason } = error instanceof FixFailure ? error : { code: undefined, reason: '변환 오류' };
    if (!(error instanceof FixFailure)) console.error(error);
    const known = code === 'render_mismatch' || code === 'timeout' ? ({ code } as const) : {};
    const { found } = letters.counts;
    const gate = code === 'render_mismatch' && { gate: { ok: false, reason: code } };
    return { status: 'failed', ...known, reason, ...answer(), fixed: 0, unfixed: found, ...gate };
  }
}

class Letters {
  readonly counts = { found: 0, fixed: 0, unfixed: 0, replaced: 0, inserted: 0 };
  pages: number[] = [];
  readonly #colors: LetterColors;
  readonly #fonts = new Map<number, PageFont>();
  readonly #passed = new Map<number, LetterState>();
  readonly #used = new Map<string, Type3RgbFix['colors'][number]>();

  constructor(colors: LetterColors) {
    this.#colors = colors;
  }

  get mostUsed(): Type3RgbFix['colors'] {
    return [...this.#used.values()].sort((a, b) => b.uses - a.uses).slice(0, MOST_COLORS);
  }

  convertIn(pdf: mupdf.PDFDocument, onPage: (done: number, total: number) => void): true | undefined {
    const context = {
      pdf,
      fontOf: (font: mupdf.PDFObject) => this.#fontOf(font),
      convert: (setting: ColorSetting) => this.#convert(pdf, setting),
      passState: (form: mupdf.PDFObject, state: LetterState) => {
        const outer = { ...state, fill: fromOutside(state.fill), stroke: fromOutside(state.stroke) };
        if (!this.#passed.has(form.asIndirect())) this.#passed.set(form.asIndirect(), outer);
      },
    };
    const edit = (piece: Piece) => {
      const passed = piece.kind === 'form' ? this.#passed.get(piece.object.asIndirect()) : undefined;
      const start = passed ?? { fill: noColor(), stroke: noColor(), textMode: 0 };
      const letters = new LetterPiece(context, piece, start);
      const content = letters.run();
      this.counts.found += letters.found;
      this.counts.fixed += letters.found - letters.unfixed;
      this.counts.unfixed += letters.unfixed;
      this.counts.replaced += letters.replaced;
      this.counts.inserted += letters.inserted;
      return content;
    };
    this.pages = editContents(pdf, edit, onPage);
    return this.pages.length ? true : undefined;
  }

  #fontOf(font: mupdf.PDFObject): PageFont {
    const number = font.asIndirect() || -Number(font.pointer);
    let known = this.#fonts.get(number);
    if (!known) this.#fonts.set(number, (known = new PageFont(font, number)));
    return known;
  }

  #convert(pdf: mupdf.PDFDocument, { rgb = [], space, letters, operations }: ColorSetting): readonly number[] {
    const key = `${space} ${rgb}`;
    let color = this.#used.get(key);
    if (!color) {
      color = { rgb: [...rgb], cmyk: this.#colors.convert(pdf, space!, rgb), uses: 0 };
      this.#used.set(key, color);
    }
    const isForAreas = operations[0]!.operator !== operations[0]!.operator.toUpperCase();
    if (isForAreas) color.uses += letters.length;
    return color.cmyk;
  }
}

/** A form can't change what is set outside it. */
const fromOutside = (setting: ColorSetting): ColorSetting => ({ ...noColor(), rgb: setting.rgb });
