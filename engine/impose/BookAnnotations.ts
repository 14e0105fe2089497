/*
 * Decides what becomes of the annotations on chosen pages of a PDF before the pages are imposed.
 * The constructor reads every given page once per mention, keeps the drawings that leave ink and
 * tallies what cannot be drawn or shows only on screen. `warnings` reports from these tallies and
 * changes nothing, while `settle` alters the document in memory. Page numbers are counted from 1
 * outside and in warnings, but from 0 in `index`.
 */
import type { AnnotsChoice, ImposeWarning } from '../../app/shared/impose/imposeCommand.ts';
import { Layers } from '../inspect/Layers.ts';
import { type AnnotationDrawing, drawAnnotations, drawingOf, drawOnto, isField } from '../mend/printedAnnotations.ts';
import type * as mupdf from '../pdf/mupdf.ts';
import { appearanceOf, isOnlyOnScreen } from '../pdf/printedPage.ts';

interface AnnotatedPage {
  index: number;
  /** What leaves ink when it is printed. */
  drawings: AnnotationDrawing[];
}

/** The comments, stamps and filled fields on some pages of a book. */
export class BookAnnotations {
  readonly #pdf: mupdf.PDFDocument;
  readonly #pages: AnnotatedPage[] = [];
  readonly #lost = { no_appearance: 0, failed: 0, pages: new Set<number>() };
  readonly #onScreen = { count: 0, pages: new Set<number>() };

  constructor(pdf: mupdf.PDFDocument, pages: readonly number[]) {
    this.#pdf = pdf;
    const layers = new Layers(pdf);
    for (const page of pages) this.#read(page - 1, layers);
  }

  warnings(choice: AnnotsChoice): ImposeWarning[] {
    const { no_appearance, failed, pages } = this.#lost;
    const merged = this.#pages.flatMap(({ drawings }) => drawings);
    const warnings: ImposeWarning[] = [];
    // When everything is dropped anyway, a missing look is no loss worth telling.
    if (choice === 'merge' && pages.size) {
      const values = { no_appearance, failed };
      warnings.push({ code: 'annotations_dropped', level: 'review', pages: [...pages], values });
    }
    if (merged.length) {
      // Two stamps and a note give `{ Stamp: 2, Text: 1 }`.
      const kinds: Record<string, number> = {};
      for (const { annotation } of merged) {
        const kind = annotation.get('Subtype').asName();
        kinds[kind] = (kinds[kind] ?? 0) + 1;
      }
      warnings.push({
        code: 'annots_merged',
        level: 'choice',
        pages: this.#pages.flatMap(({ index, drawings }) => (drawings.length ? index + 1 : [])),
        values: { count: merged.length, kinds, white: merged.filter(({ isWhite }) => isWhite).length, choice },
        options: ['merge', 'drop'],
      });
    }
    if (this.#onScreen.count) {
      const { count, pages } = this.#onScreen;
      warnings.push({ code: 'annotations_noprint', level: 'info', pages: [...pages], values: { count } });
    }
    return warnings;
  }

  /** Makes them part of the pages, in memory, or takes them away. */
  settle(choice: AnnotsChoice): void {
    for (const { index, drawings } of this.#pages) {
      const page = this.#pdf.findPage(index);
      if (page.get('Annots').isNull()) continue; // A page may come more than once.
      if (choice === 'merge' && drawings.length) drawOnto(this.#pdf, page, drawings);
      // Goes for both choices: annotations left in place after merging could be printed a second
      // time over their own drawings.
      page.delete('Annots');
    }
  }

  #read(index: number, layers: Layers): void {
    const page = this.#pdf.findPage(index);
    const { annotations, printed, drawings } = drawAnnotations(this.#pdf, index, layers);
    const visible = drawings.filter(({ paints }) => paints);
    // A page whose annotations paint nothing is kept too, since `settle` must still clear it.
    if (annotations.length) this.#pages.push({ index, drawings: visible });

    const withoutLook = printed.filter((annotation) => !isField(annotation) && !appearanceOf(annotation)).length;
    // Compared with all drawings, not just the visible ones: one that paints nothing has not
    // failed. With 5 printed, 4 of them with an appearance, and 3 drawings, 1 has failed.
    const failed = printed.filter(appearanceOf).length - drawings.length;
    this.#lost.no_appearance += withoutLook;
    this.#lost.failed += failed;
    if (withoutLook + failed > 0) this.#lost.pages.add(index + 1);

    // Those that would show nothing even on screen are not worth a warning.
    const onScreen = annotations.filter((each) => isOnlyOnScreen(each) && drawingOf(each, page)?.paints).length;
    this.#onScreen.count += onScreen;
    if (onScreen) this.#onScreen.pages.add(index + 1);
  }
}
