/*
 * Brings pages that are nearly of a standard size to exactly that size and reports what was done.
 * Every page is examined first, and fitPage decides from its boxes what happens to it. Changes are
 * then made in up to two revisions, page boxes before scaling, and each revision brings a check
 * that draws sampled pages and compares them. The report is put together from the examination
 * alone, so it covers unchanged pages too.
 */
import type { NormalizedCopy, PageSizeChange } from '../../app/shared/intake/copyCommands.ts';
import { perMM } from '../../app/shared/units.ts';
import { addStream } from '../pdf/changeStreams.ts';
import * as mupdf from '../pdf/mupdf.ts';
import { entriesOf, rectangle } from '../pdf/objects.ts';
import { readContent } from '../pdf/pageContent.ts';
import { writeNumbers } from '../pdf/values.ts';
import { comparePages, samplePages } from '../rewrite/comparePages.ts';
import { FixFailure } from '../rewrite/FixFailure.ts';
import type { LaterContents, Revisions } from '../rewrite/Revisions.ts';
import { fitPage, type PageFit } from './fitPage.ts';
import { counted, pageList } from './pageList.ts';

type Normalized = Omit<NormalizedCopy, 'status' | 'elapsed_ms'> & { status: 'created' | 'none' };

/** How far pictures of a scaled page may differ, on average, from 0 to 255. */
const LIMIT = 2;
/**
 * Changed pages are dropped from the sample afterwards, so often fewer are drawn.
 */
const UNCHANGED_PAGES_DRAWN = 8;

/**
 * First only what pages say of their size changes, so that a page that is cut down keeps its content as it is. Then the
 * pages that are too large or too small are scaled.
 */
export function normalizePages(revisions: Revisions): Normalized {
  revisions.progress('open');
  const pages = revisions.read((pdf) =>
    Array.from({ length: pdf.countPages() }, (_, index) => {
      revisions.progress('scan', index, pdf.countPages());
      return examine(pdf.findPage(index), index + 1);
    }),
  );
  const changed = pages.filter(({ fit }) => fit.change);
  if (changed.length) {
    revisions.revise(
      (pdf) => {
        // Fitted pages are cut down here as well, to the part that has the proportions of their
        // new size.
        for (const { page, fit } of changed) describe(pdf.findPage(page - 1), fit.area);
        return true;
      },
      (files) => {
        // Changed pages may show a smaller part than before and cannot be compared. The others
        // must not differ at all, hence the limit of 0.
        const others = samplePages(pages.length, UNCHANGED_PAGES_DRAWN).filter((page) => !pages[page - 1]!.fit.change);
        prove(revisions, files, others, 0);
      },
    );
  }
  // fitPage gives a scale other than 1 to fitted pages only.
  const scaled = changed.filter(({ fit }) => fit.scale !== 1);
  if (scaled.length) {
    revisions.revise(
      (pdf, later) => {
        // Scaling the same object again would add up: 1.02 twice makes 1.0404. Setting the boxes,
        // as in the first step, can be repeated without harm.
        const done = new Set<number>(); // A page may come more than once.
        for (const { page, fit } of scaled) {
          const object = pdf.findPage(page - 1);
          if (!done.has(object.asIndirect())) scale(pdf, object, fit, later);
          done.add(object.asIndirect());
        }
        return true;
      },
      (files) =>
        prove(
          revisions,
          files,
          samplePages(scaled.length).map((at) => scaled[at - 1]!.page),
          LIMIT,
        ),
    );
  }
  return { status: changed.length ? 'created' : 'none', ...report(pages) };
}

interface ExaminedPage {
  /** Counted from 1. */
  page: number;
  /**
   * Its area is in the page's own coordinates as they were before any change.
   */
  fit: PageFit;
  /** As it is shown, in whole millimetres. */
  shown: string;
  annotations: number;
}

function examine(object: mupdf.PDFObject, page: number): ExaminedPage {
  // A page without a usable MediaBox is taken as 612 × 792, which is US Letter.
  const media = rectangle(object.getInheritable('MediaBox')) ?? [0, 0, 612, 792];
  const crop = rectangle(object.getInheritable('CropBox'));
  const visible = crop ? within(crop, media) : media;
  const trim = rectangle(object.get('TrimBox'));
  // A missing entry reads as 0, which becomes the usual unit of one point.
  const unit = object.get('UserUnit').asNumber() || 1;
  const fit = fitPage({
    visible,
    trim: trim && within(trim, visible),
    unit,
    isInOrder: visible.every((side, at) => Math.abs(side - media[at]!) < 0.01),
  });
  return { page, fit, shown: shownSize(object, visible, unit), annotations: entriesOf(object.get('Annots')).length };
}

/**
 * A quarter turn swaps the sides: a page of 595 × 842 points gives 210x297, and 297x210 with
 * Rotate 90. A side that rounds to 0 or less gives 'unknown'.
 */
function shownSize(page: mupdf.PDFObject, [left, bottom, right, top]: mupdf.Rect, unit: number): string {
  const sides = [right - left, top - bottom].map((side) => Math.round((side * unit) / perMM));
  // Compared with 0, not with 1, since -90 leaves a remainder of -1.
  const isTurned = Math.round(page.getInheritable('Rotate').asNumber() / 90) % 2 !== 0;
  return Math.min(...sides) > 0 ? (isTurned ? sides.reverse() : sides).join('x') : 'unknown';
}

/**
 * Boxes that do not overlap give the outer one back. A TrimBox beside the page thus equals the
 * visible area, and fitPage treats the page as having no trim.
 */
function within(box: mupdf.Rect, outer: mupdf.Rect): mupdf.Rect {
  const [left, bottom] = [Math.max(box[0], outer[0]), Math.max(box[1], outer[1])];
  const [right, top] = [Math.min(box[2], outer[2]), Math.min(box[3], outer[3])];
  return right > left && top > bottom ? [left, bottom, right, top] : outer;
}

/**
 * Both boxes are put on the page itself, so values inherited from the page tree no longer count,
 * and the page then states its size in one way only.
 */
function describe(page: mupdf.PDFObject, area: mupdf.Rect): void {
  for (const box of ['MediaBox', 'CropBox']) page.put(box, area);
  for (const box of ['TrimBox', 'BleedBox', 'ArtBox']) page.delete(box); // They follow the others.
}

/**
 * The content becomes a form, since patterns would not follow a mere change of scale. Annotations fill their rectangles
 * by themselves.
 */
function scale(pdf: mupdf.PDFDocument, page: mupdf.PDFObject, { area, scale }: PageFit, later: LaterContents): void {
  const [left, bottom, right, top] = area;
  // Moves the lower left corner of the area to the origin. With the area [10, 20, 110, 220] and a
  // scale of 1.02 the shifts are -10.2 and -20.4, and the new page box is [0, 0, 102, 204].
  const matrix: mupdf.Matrix = [scale, 0, 0, scale, -left * scale, -bottom * scale];
  const contents = page.get('Contents');
  // The resources have to be fetched before the page gets its new ones below, or the form would
  // name itself instead of the fonts and pictures it needs.
  const form = addStream(pdf, '', {
    Type: 'XObject',
    Subtype: 'Form',
    BBox: area,
    Resources: page.getInheritable('Resources'),
  });
  // The form starts out empty and gets its content later. The old contents are held in a variable
  // because the page's own entry is replaced on the next line.
  later.set(form.asIndirect(), () => readContent(contents));
  page.put('Contents', addStream(pdf, `${writeNumbers(...matrix)} cm /Page Do`));
  page.put('Resources', { XObject: { Page: form } });
  describe(page, [0, 0, (right - left) * scale, (top - bottom) * scale]);
  for (const annotation of entriesOf(page.get('Annots'))) {
    const place = annotation.isDictionary() && rectangle(annotation.get('Rect'));
    if (place) annotation.put('Rect', mupdf.Rect.transform(place, matrix));
  }
}

/**
 * One page over the limit is enough to throw, which ends the check.
 */
function prove(revisions: Revisions, files: Parameters<typeof comparePages>[0], pages: number[], limit: number): void {
  let done = 0;
  comparePages(files, pages, ({ mean }) => {
    revisions.progress('check', ++done, pages.length);
    if (mean > limit) throw new FixFailure('render_mismatch', '맞춘 뒤 그림이 다름');
  });
}

function report(pages: readonly ExaminedPage[]): Omit<Normalized, 'status'> {
  const pagesWhere = (is: (page: ExaminedPage) => boolean) => pages.filter(is).map(({ page }) => page);
  const changes = (['trimmed', 'fitted', 'normalized'] satisfies PageSizeChange[]).map(
    (change) => [change, pagesWhere(({ fit }) => fit.change === change)] as const,
  );
  const keys = new Set(pages.flatMap(({ fit }) => fit.size ?? []));
  // Pages kept as books with bleed have no size either, so they are counted here and once more
  // under kept_reasons.
  const others = pages.filter(({ fit }) => !fit.size);
  const othersBySize: Record<string, number> = {};
  for (const { shown } of others) othersBySize[shown] = (othersBySize[shown] ?? 0) + 1;
  const books = pagesWhere(({ fit }) => fit.keptFor === 'book_with_bleed');
  const scales = pages.flatMap(({ fit }) => (fit.change === 'fitted' ? [fit.scale] : []));
  // Only annotations on changed pages are counted.
  const annotations = pages.reduce((sum, { fit, annotations }) => sum + (fit.change ? annotations : 0), 0);
  // The counts under changed name all three kinds, even those at 0, while changed_pages leaves out
  // kinds without pages. kept_reasons and fit_scale are absent when there is nothing to tell.
  return {
    pages: pages.length,
    sizes: Object.fromEntries([...keys].map((key) => [key, counted(pagesWhere(({ fit }) => fit.size === key))])),
    changed: Object.fromEntries(changes.map(([change, pages]) => [change, pages.length])) as Record<
      PageSizeChange,
      number
    >,
    changed_pages: Object.fromEntries(
      changes.flatMap(([change, pages]) => (pages.length ? [[change, pageList(pages)]] : [])),
    ),
    nonstandard: { ...counted(others.map(({ page }) => page)), sizes: othersBySize },
    ...(books.length && { kept_reasons: { book_with_bleed: counted(books) } }),
    ...(scales.length && { fit_scale: { min: rounded(Math.min(...scales)), max: rounded(Math.max(...scales)) } }),
    annots: { merged: 0, dropped: 0, kept: annotations },
  };
}

/**
 * Four decimals keep small changes visible: 297 / 294.5 becomes 1.0085.
 */
const rounded = (scale: number) => Number(scale.toFixed(4));
