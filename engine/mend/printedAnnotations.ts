import { paintsOnlyWhite } from '../inspect/annotations.ts';
import type { Layers } from '../inspect/Layers.ts';
import { addStream } from '../pdf/changeStreams.ts';
import { readOperations } from '../pdf/contentStream.ts';
import type * as mupdf from '../pdf/mupdf.ts';
import { entriesOf, rectangle } from '../pdf/objects.ts';
import { contentStreams, readContent } from '../pdf/pageContent.ts';
import {
  appearanceOf,
  contentOfAnnotations,
  type DrawnAnnotation,
  giveAppearances,
  isPrinted,
  isReadersSign,
  placeOf,
} from '../pdf/printedPage.ts';
import { PAINTS } from './operators.ts';

export interface AnnotationDrawing extends DrawnAnnotation {
  annotation: mupdf.PDFObject;
  area: mupdf.Rect;
  /** An empty field leaves no ink. */
  paints: boolean;
  /** It only covers what lies below. */
  isWhite: boolean;
}

export interface PageAnnotations {
  annotations: mupdf.PDFObject[];
  /** The comments, stamps and fields among them that are to be printed, */
  printed: mupdf.PDFObject[];
  /** and those that can be. */
  drawings: AnnotationDrawing[];
}

export function drawAnnotations(pdf: mupdf.PDFDocument, index: number, layers: Layers): PageAnnotations {
  const page = pdf.findPage(index);
  const annotations = entriesOf(page.get('Annots')).filter((annotation) => annotation.isDictionary());
  const printed = annotations.filter((annotation) => mayBePrinted(annotation, layers));
  if (!printed.length) return { annotations, printed, drawings: [] };
  giveAppearances(pdf, index, (annotation) => mayBePrinted(annotation, layers));
  return { annotations, printed, drawings: printed.flatMap((annotation) => drawingOf(annotation, page) ?? []) };
}

const subtypeOf = (annotation: mupdf.PDFObject) => annotation.get('Subtype').toString();
export const isField = (annotation: mupdf.PDFObject) => subtypeOf(annotation) === '/Widget';

function mayBePrinted(annotation: mupdf.PDFObject, layers: Layers): boolean {
  // A link has the flag as well, but nothing to print.
  if (subtypeOf(annotation) === '/Link' || isReadersSign(annotation)) return false;
  return isPrinted(annotation) && !layers.find(annotation.get('OC'))?.isHidden;
}

export function drawingOf(annotation: mupdf.PDFObject, page: mupdf.PDFObject): AnnotationDrawing | undefined {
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
    isWhite: paintsOnlyWhite(content, appearance.get('Resources')),
  };
}

/** Behind all that the page shows, and not in the state that this ends in. */
export function drawOnto(pdf: mupdf.PDFDocument, page: mupdf.PDFObject, drawings: readonly AnnotationDrawing[]): void {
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
