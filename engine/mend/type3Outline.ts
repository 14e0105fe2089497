/*
 * Replaces Type 3 text throughout a document and accepts the result only if its pages still look
 * the same. The change is made with exact widths and compared; where pages differ, a draft with
 * rounded widths is compared as well, to see whether rounding explains it. All comparisons write
 * into one map by page, so the latest result for a page is the one that counts. `outline` does the
 * editing for both, and a mismatch travels as an exception to the end of `outlineType3Text`, which
 * turns it into a part of the report.
 */
import type { StructureAction } from '../../app/shared/intake/fixCommands.ts';
import { dropEntries } from '../pdf/dictionaries.ts';
import type * as mupdf from '../pdf/mupdf.ts';
import { entriesOf, identityOf } from '../pdf/objects.ts';
import { comparePages, type PageDifference } from '../rewrite/comparePages.ts';
import { editContents } from '../rewrite/editContents.ts';
import { FixFailure } from '../rewrite/FixFailure.ts';
import type { Revised, Revisions } from '../rewrite/Revisions.ts';
import { failureOf, type MendedPart } from './MendedPart.ts';
import { FontWidths } from './type3/FontWidths.ts';
import { TextOutliner } from './type3/TextOutliner.ts';
import { Type3Font } from './type3/Type3Font.ts';

/** Of the pixels that differ greatly, in per cent, and of the mean difference. */
const MOST_OVER = 0.1;
/**
 * One limit exceeded is enough to make a page bad; a value right at the limit still passes.
 */
const MOST_MEAN = 0.5;

/** How much finer than it is compared a page is drawn. */
const FINE = 3;
const STILL_FINER = [8, 6, 10];

/**
 * Turns letters that a font holds as drawings into plain drawings: such fonts slow down some presses, or stop them.
 * The text can't be searched any more.
 */
export function outlineType3Text(revisions: Revisions): MendedPart {
  const differences = new Map<number, PageDifference>();
  const compare = (files: Revised, pages: readonly number[], finer: number) => {
    let done = 0;
    const onPage = (difference: PageDifference) => {
      differences.set(difference.page, difference);
      revisions.progress('type3_check', ++done, pages.length);
    };
    comparePages(files, pages, onPage, { finer });
  };
  // Worked out anew at each call, from the latest result of every page.
  const badPages = () =>
    [...differences.values()].filter(({ over, mean }) => over > MOST_OVER || mean > MOST_MEAN).map(({ page }) => page);
  const outlineIn = (pdf: mupdf.PDFDocument, hasRoundWidths: boolean) =>
    outline(pdf, hasRoundWidths, (page) => revisions.progress('type3_outline', page, pdf.countPages()));
  try {
    const action = revisions.revise(
      (pdf) => outlineIn(pdf, false),
      (files, { pages = [] }) => {
        compare(files, pages, FINE);
        // The library rounds widths, and long lines of the former text end elsewhere than in print. It also moves letters
        // onto whole pixels, or parts of them, at each size in another way: one picture that agrees is proof enough.
        if (badPages().length) {
          revisions.tryOut(
            (pdf) => outlineIn(pdf, true),
            (draft) => {
              // Only pages that are still bad are drawn again: if 2 and 5 are bad and 5 agrees at
              // 8, only 2 is drawn at 6.
              for (const finer of STILL_FINER) compare(draft, badPages(), finer);
            },
          );
        }
        const bad = badPages();
        // Returning accepts the change; the exception below refuses it.
        if (!bad.length) return;
        const { over, mean } = greatest(bad.map((page) => differences.get(page)!));
        const details = { bad: bad.length, bad_pages: bad, max_over_pct: over, max_mean: mean };
        throw new FixFailure('render_mismatch', '보정 전후 그림이 다름', details);
      },
    );
    if (!action) return {};
    const { over, mean } = greatest([...differences.values()]);
    const verify = { type3_pages: differences.size, type3_max_over_pct: over, type3_max_mean: mean };
    return { actions: [action], verify };
  } catch (error) {
    return { type3_failed: failureOf(error, ['render_mismatch', 'unsupported', 'timeout']) };
  }
}

function greatest(differences: readonly PageDifference[]): { over: number; mean: number } {
  // The 0 gives an empty list a result. The two maxima may come from different pages.
  const greatestOf = (key: 'over' | 'mean') => Number(Math.max(0, ...differences.map((each) => each[key])).toFixed(3));
  return { over: greatestOf('over'), mean: greatestOf('mean') };
}

function outline(
  pdf: mupdf.PDFDocument,
  hasRoundWidths: boolean,
  onPage: (page: number) => void,
): StructureAction | undefined {
  // Shared by all pieces, so that a font used on many pages is converted once and its forms are
  // used again.
  const fonts = new Map<number, Type3Font | FontWidths>();
  const fontOf = (object: mupdf.PDFObject) => {
    const number = identityOf(object);
    let font = fonts.get(number);
    if (!font)
      fonts.set(number, (font = isType3(object) ? new Type3Font(pdf, object, hasRoundWidths) : new FontWidths(object)));
    return font;
  };
  const counts = { glyphs: 0, forms: 0, hidden: 0 };
  const holders: mupdf.PDFObject[] = [];
  // Kept outside the `try`, so that a failure can name the page that was reported last.
  let page = 0;
  let pages: number[];
  try {
    pages = editContents(
      pdf,
      (piece) => {
        const { kind, object, resources } = piece;
        // Pieces without such a font in their resources are left alone.
        if (!resources.isDictionary() || !entriesOf(resources.get('Font')).some(isType3)) return undefined;
        const outliner = new TextOutliner(pdf, piece, fontOf);
        const content = outliner.run();
        holders.push(object);
        counts.glyphs += outliner.glyphs;
        counts.hidden += outliner.hidden;
        if (content && kind !== 'page') counts.forms++;
        return content;
      },
      (index) => onPage((page = index + 1)),
    );
  } catch (error) {
    throw error instanceof FixFailure ? new FixFailure(error.code, error.reason, { ...error.details, page }) : error;
  }
  // Not before all pieces are edited: pieces may share resources, and with the fonts gone a later
  // one would look as if it had no such text.
  for (const holder of holders) {
    const resources = holder.getInheritable('Resources');
    if (resources.isDictionary()) dropEntries(resources.get('Font'), isType3);
  }
  // Fonts of other kinds were needed for their widths alone and don't count.
  const drawn = [...fonts.values()].filter((font) => font instanceof Type3Font);
  if (!pages.length) return undefined;
  const shapes = drawn.reduce((sum, font) => sum + font.shapes, 0);
  return { fix: 'type3_outline', kind: 'type3_outlined', count: drawn.length, pages, shapes, ...counts };
}

const isType3 = (font: mupdf.PDFObject) => font.isDictionary() && font.get('Subtype').toString() === '/Type3';
