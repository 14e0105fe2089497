import type { StructureAction } from '../../app/shared/intake/fixCommands.ts';
import { paintsOnlyWhite } from '../inspect/annotations.ts';
import { Layers } from '../inspect/Layers.ts';
import { addStream } from '../pdf/changeStreams.ts';
import { readOperations } from '../pdf/contentStream.ts';
import type * as mupdf from '../pdf/mupdf.ts';
import { entriesOf, pagesOf, rectangle } from '../pdf/objects.ts';
import { contentStreams, readContent } from '../pdf/pageContent.ts';
import {
  appearanceOf,
  contentOfAnnotations,
  type DrawnAnnotation,
  giveAppearances,
  isPrinted,
  placeOf,
} from '../pdf/printedPage.ts';
import { comparePages, type PageDifference } from '../rewrite/comparePages.ts';
import { FixFailure } from '../rewrite/FixFailure.ts';
import type { Revisions } from '../rewrite/Revisions.ts';
import { failureOf, type MendedPart } from './MendedPart.ts';
import { PAINTS } from './operators.ts';

/** Of the mean difference, on a page and where its annotations are. */
const LIMIT = 2;

/** Draws what is printed of comments, stamps and forms into the pages: some presses leave annotations out. */
export function flattenAnnotations(revisions: Revisions): MendedPart {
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

function greatest(differences: readonly PageDifference[]): { mean: number; area_mean: number } {
  const greatestOf = (key: 'mean' | 'areaMean') => Number(Math.max(...differences.map((each) => each[key])).toFixed(2));
  return { mean: greatestOf('mean'), area_mean: greatestOf('areaMean') };
}

interface Flattened {
  action: StructureAction;
  /** Where annotations were, by the number of the page. */
  areas: Map<number, mupdf.Rect[]>;
}

function flatten(pdf: mupdf.PDFDocument, onPage: (page: number) => void): Flattened | undefined {
  const layers = new Layers(pdf);
  const areas = new Map<number, mupdf.Rect[]>();
  const counts = { count: 0, widgets: 0, dropped: 0, left: 0, popups: 0, white_boxes: 0 };
  for (let index = 0; index < pdf.countPages(); index++) {
    onPage(index + 1);
    const page = pdf.findPage(index);
    const annotations = entriesOf(page.get('Annots')).filter((annotation) => annotation.isDictionary());
    const printed = annotations.filter((annotation) => mayBePrinted(annotation, layers));
    if (!printed.length) continue;
    const loaded = pdf.loadPage(index);
    giveAppearances(loaded, (annotation) => mayBePrinted(annotation, layers));
    loaded.destroy();
    const drawings = printed.flatMap((annotation) => drawingOf(annotation, page) ?? []);
    counts.left += printed.filter((each) => !isField(each) && !appearanceOf(each)).length;
    const drawn = drawings.filter(({ paints }) => paints);
    if (!drawn.length) continue;

    drawOnto(pdf, page, drawn);
    const merged = drawn.map(({ annotation }) => annotation);
    const numbers = merged.map((annotation) => annotation.asIndirect());
    const popups = annotations.filter((each) => isPopup(each) && numbers.includes(each.get('Parent').asIndirect()));
    const kept = annotations.filter((each) => !merged.includes(each) && !popups.includes(each));
    keepAnnotations(pdf, page, kept);
    areas.set(
      index + 1,
      drawn.map(({ area }) => area),
    );
    counts.widgets += merged.filter(isField).length;
    counts.count += merged.length - merged.filter(isField).length;
    counts.popups += popups.length;
    counts.white_boxes += drawn.filter(({ isWhite }) => isWhite).length;
  }
  if (!areas.size && counts.left) throw new FixFailure('not_merged', '합쳐진 주석 없음');
  if (!areas.size) return undefined;
  if (counts.widgets) counts.dropped = dropForm(pdf);
  return { action: { fix: 'annots_flatten', kind: 'annots_flattened', ...counts, pages: [...areas.keys()] }, areas };
}

const subtypeOf = (annotation: mupdf.PDFObject) => annotation.get('Subtype').toString();
const isField = (annotation: mupdf.PDFObject) => subtypeOf(annotation) === '/Widget';
const isPopup = (annotation: mupdf.PDFObject) => subtypeOf(annotation) === '/Popup';

function mayBePrinted(annotation: mupdf.PDFObject, layers: Layers): boolean {
  const subtype = subtypeOf(annotation);
  // A link has the flag as well, but nothing to print. Each reader has a sign of its own for a note that brings none.
  if (subtype === '/Link' || (subtype === '/Text' && !annotation.get('AP').isDictionary())) return false;
  return isPrinted(annotation) && !layers.find(annotation.get('OC'))?.isHidden;
}

interface Drawing extends DrawnAnnotation {
  annotation: mupdf.PDFObject;
  area: mupdf.Rect;
  /** An empty field leaves no ink. */
  paints: boolean;
  /** It only covers what lies below. */
  isWhite: boolean;
}

function drawingOf(annotation: mupdf.PDFObject, page: mupdf.PDFObject): Drawing | undefined {
  const appearance = appearanceOf(annotation);
  const matrix = appearance && placeOf(annotation, appearance, page);
  const area = rectangle(annotation.get('Rect'));
  if (!matrix || !area) return undefined;
  const content = readContent(appearance);
  const paints = [...readOperations(content)].some(({ operator }) => PAINTS.test(operator));
  return {
    annotation,
    area,
    appearance,
    matrix,
    layer: annotation.get('OC'),
    paints,
    isWhite: paintsOnlyWhite(content),
  };
}

/** Behind all that the page shows, and not in the state that this ends in. */
function drawOnto(pdf: mupdf.PDFDocument, page: mupdf.PDFObject, drawings: readonly Drawing[]): void {
  const added = contentOfAnnotations(pdf, page, drawings, page.getInheritable('Resources'));
  const contents = page.get('Contents');
  const { opened, closed } = unbalanced(readContent(contents));
  const list = pdf.newArray();
  list.push(addStream(pdf, 'q\n'.repeat(1 + closed)));
  for (const stream of contentStreams(contents)) list.push(stream);
  list.push(addStream(pdf, `\n${'Q\n'.repeat(1 + opened)}${added}`));
  page.put('Contents', list);
}

/** How many states a page's content leaves open, and how many it closes that it never opened. */
function unbalanced(content: Uint8Array): { opened: number; closed: number } {
  let [opened, closed] = [0, 0];
  for (const { operator } of readOperations(content)) {
    if (operator === 'q') opened++;
    if (operator === 'Q' && opened-- === 0) [opened, closed] = [0, closed + 1];
  }
  return { opened, closed };
}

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
    dropped += annotations.length - others.length;
    if (others.length < annotations.length) keepAnnotations(pdf, page, others);
  }
  return dropped;
}
