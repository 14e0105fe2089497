/*
 * Draws the annotations that print into the content of their pages and checks the result by
 * picture. `flattenAnnotations` gives `revisions.revise` two steps: `flatten` edits the PDF and
 * answers its action with the areas it touched, then the check compares those pages and throws a
 * `FixFailure` when one differs too much. The areas tie both steps together: their keys are the
 * pages to compare, their rectangles the places to look at closely. An error ends here as
 * `annots_failed`, so the caller can go on with other fixes.
 */
import type { StructureAction } from '../../app/shared/intake/fixCommands.ts';
import { Layers } from '../inspect/Layers.ts';
import type * as mupdf from '../pdf/mupdf.ts';
import { entriesOf, pagesOf, rectangle } from '../pdf/objects.ts';
import { appearanceOf } from '../pdf/printedPage.ts';
import { comparePages, type PageDifference } from '../rewrite/comparePages.ts';
import { FixFailure } from '../rewrite/FixFailure.ts';
import type { Revisions } from '../rewrite/Revisions.ts';
import { failureOf, type MendedPart } from './MendedPart.ts';
import { drawAnnotations, drawOnto, isField } from './printedAnnotations.ts';

/** Of the mean difference, on a page and where its annotations are. */
const LIMIT = 2;

/** Draws what is printed of comments, stamps and forms into the pages: some presses leave annotations out. */
export function flattenAnnotations(revisions: Revisions): MendedPart {
  // Filled by the check and read again after it, for the figures in `verify`.
  const differences: PageDifference[] = [];
  try {
    const flat = revisions.revise(
      (pdf) => flatten(pdf, (page) => revisions.progress('annots', page, pdf.countPages())),
      (files, { areas }) => {
        const onPage = (difference: PageDifference) => {
          differences.push(difference);
          revisions.progress('annots_check', differences.length, areas.size);
        };
        comparePages(files, areas.keys(), onPage, { areasOf: (page) => areas.get(page) ?? [] });
        // The larger of both figures counts: a page with a mean of 0.1 still fails when its areas
        // differ by 2.5, since a small stamp hardly moves the mean of a whole page. Exactly 2
        // passes.
        const different = differences.filter(({ mean, areaMean }) => Math.max(mean, areaMean) > LIMIT);
        if (!different.length) return;
        const gate = { pages: different.map(({ page }) => page), ...greatest(different) };
        throw new FixFailure('annots_mismatch', '합친 뒤 그림이 다름', { gate });
      },
    );
    if (!flat) return {};
    const { mean, area_mean } = greatest(differences);
    const verify = { annots_pages: differences.length, annots_mean: mean, annots_area_mean: area_mean };
    return { actions: [flat.action], verify };
  } catch (error) {
    return { annots_failed: failureOf(error, ['annots_mismatch', 'not_merged']) };
  }
}

/**
 * Needs at least one difference, as the maximum of none is -Infinity. Rounding comes after the
 * limit was applied: a page with a mean of 2.004 fails and is told as 2.
 */
function greatest(differences: readonly PageDifference[]): { mean: number; area_mean: number } {
  const greatestOf = (key: 'mean' | 'areaMean') => Number(Math.max(...differences.map((each) => each[key])).toFixed(2));
  return { mean: greatestOf('mean'), area_mean: greatestOf('areaMean') };
}

interface Flattened {
  action: StructureAction;
  /** Where annotations were, by the number of the page: those that are drawn now, and each field that is only gone. */
  areas: Map<number, mupdf.Rect[][]>;
}

function flatten(pdf: mupdf.PDFDocument, onPage: (page: number) => void): Flattened | undefined {
  const layers = new Layers(pdf);
  const areas = new Map<number, mupdf.Rect[][]>();
  // Printed fields that are not drawn. They matter only if the form goes, which is not known
  // before the last page.
  const otherFields = new Map<number, mupdf.Rect[]>();
  const counts = { count: 0, widgets: 0, dropped: 0, left: 0, popups: 0, white_boxes: 0 };
  for (let index = 0; index < pdf.countPages(); index++) {
    onPage(index + 1);
    const page = pdf.findPage(index);
    const { annotations, printed, drawings } = drawAnnotations(pdf, index, layers);
    if (!printed.length) continue;
    // Without an appearance there is nothing to draw, so these stay annotations.
    counts.left += printed.filter((each) => !isField(each) && !appearanceOf(each)).length;
    const drawn = drawings.filter(({ paints }) => paints);
    const merged = drawn.map(({ annotation }) => annotation);
    const others = printed.filter((each) => isField(each) && !merged.includes(each));
    // Noted even for a page where nothing is drawn, because `dropForm` takes fields off all pages.
    otherFields.set(
      index + 1,
      others.map((field) => rectangle(field.get('Rect'))).filter((area) => area !== undefined),
    );
    if (!drawn.length) continue;

    drawOnto(pdf, page, drawn);
    const numbers = merged.map((annotation) => annotation.asIndirect());
    const popups = annotations.filter((each) => isPopup(each) && numbers.includes(each.get('Parent').asIndirect()));
    const kept = annotations.filter((each) => !merged.includes(each) && !popups.includes(each));
    keepAnnotations(pdf, page, kept);
    // What was drawn makes one group; fields that vanish undrawn join below as groups of their
    // own. Two stamps and one such field give [[a, b], [c]].
    areas.set(index + 1, [drawn.map(({ area }) => area)]);
    counts.widgets += merged.filter(isField).length;
    counts.count += merged.length - merged.filter(isField).length;
    counts.popups += popups.length;
    counts.white_boxes += drawn.filter(({ isWhite }) => isWhite).length;
  }
  // Something should have been merged and nothing could be: that is a failure, not an answer
  // without actions. Where at least one page was drawn, `left` alone tells of the rest.
  if (!areas.size && counts.left) throw new FixFailure('not_merged', '합쳐진 주석 없음');
  if (!areas.size) return undefined;
  // Taken before pages that only lose fields join `areas`: the action names the pages with
  // something drawn, while the check covers both kinds.
  const pages = [...areas.keys()];
  if (counts.widgets) {
    counts.dropped = dropForm(pdf);
    for (const [page, fields] of otherFields) {
      if (fields.length) areas.set(page, [...(areas.get(page) ?? []), ...fields.map((field) => [field])]);
    }
  }
  return { action: { fix: 'annots_flatten', kind: 'annots_flattened', ...counts, pages }, areas };
}

const isPopup = (annotation: mupdf.PDFObject) => annotation.get('Subtype').toString() === '/Popup';

function keepAnnotations(pdf: mupdf.PDFDocument, page: mupdf.PDFObject, kept: readonly mupdf.PDFObject[]): void {
  const list = pdf.newArray();
  for (const annotation of kept) list.push(annotation);
  if (kept.length) page.put('Annots', list);
  else page.delete('Annots');
}

/** With its filled fields in the pages, a form is over. Answers how many of its fields nobody saw in print. */
function dropForm(pdf: mupdf.PDFDocument): number {
  pdf.getTrailer().get('Root').delete('AcroForm');
  let dropped = 0;
  for (const page of pagesOf(pdf)) {
    const annotations = entriesOf(page.get('Annots'));
    const others = annotations.filter((annotation) => !annotation.isDictionary() || !isField(annotation));
    // Merged fields have left these lists already, so this counts only those that were not drawn.
    dropped += annotations.length - others.length;
    if (others.length < annotations.length) keepAnnotations(pdf, page, others);
  }
  return dropped;
}
