import { addStream, replaceContent } from './changeStreams.ts';
import { drawField, isOutdated, leavesFieldsToReader, loadWithFields } from './formFields.ts';
import * as mupdf from './mupdf.ts';
import { entriesOf, rectangle } from './objects.ts';
import { OwnNames } from './ownResources.ts';
import { readContent } from './pageContent.ts';
import { writeNumbers } from './values.ts';

const HIDDEN = 1 << 1;
const PRINTED = 1 << 2;
const STAYS_UPRIGHT = 1 << 4;
const ONLY_PRINTED = 1 << 5;

/**
 * Opens a page as it leaves a printer. Stamps, comments and filled fields that print become part of its content, in
 * memory only; all others are gone. Whoever draws, measures or copies a part opens its page here, so that thumbnail,
 * outline and sheet show the same.
 */
export function loadPrintedPage(pdf: mupdf.PDFDocument, index = 0): mupdf.PDFPage {
  const object = pdf.findPage(index);
  if (!object.get('Annots').isArray()) return pdf.loadPage(index) as mupdf.PDFPage;
  giveAppearances(pdf, index);
  const drawn = entriesOf(object.get('Annots')).flatMap((annotation) => {
    const appearance = isPrinted(annotation) ? appearanceOf(annotation) : undefined;
    const matrix = appearance && placeOf(annotation, appearance, object);
    return matrix ? [{ appearance, matrix, layer: annotation.get('OC') }] : [];
  });
  if (drawn.length) drawInto(pdf, object, drawn);
  object.delete('Annots');
  return pdf.loadPage(index) as mupdf.PDFPage;
}

export interface DrawnAnnotation {
  appearance: mupdf.PDFObject;
  matrix: mupdf.Matrix;
  layer: mupdf.PDFObject;
}

/** These are there to be clicked on, whatever their flags say. */
const ONLY_ON_SCREENS = /^\/(Popup|FileAttachment)$/;

export function isPrinted(annotation: mupdf.PDFObject): boolean {
  const flags = annotation.get('F').asNumber();
  return (
    (flags & PRINTED) !== 0 && (flags & HIDDEN) === 0 && !ONLY_ON_SCREENS.test(annotation.get('Subtype').toString())
  );
}

/** Readers show it, and no printer does. */
export function isOnlyOnScreen(annotation: mupdf.PDFObject): boolean {
  return (annotation.get('F').asNumber() & (HIDDEN | PRINTED | ONLY_PRINTED)) === 0;
}

/** Some programs leave it to the reader how a comment or a field looks. */
export function giveAppearances(pdf: mupdf.PDFDocument, index: number, isWanted = isPrinted): void {
  const page = loadWithFields(pdf, index);
  const isFormLeft = leavesFieldsToReader(pdf);
  for (const annotation of [...page.getAnnotations(), ...page.getWidgets()]) {
    const object = annotation.getObject();
    const field = annotation instanceof mupdf.PDFWidget ? annotation : undefined;
    if (!isWanted(object) || isReadersSign(object)) continue;
    if (hasLook(object) && !(field && isFormLeft && isOutdated(field))) continue;
    annotation.setFlags(annotation.getFlags()); // The library draws what has changed.
    if (field) drawField(pdf, field);
    else annotation.update();
  }
  page.destroy(); // It knows its annotations from when it was loaded.
}

/** What the library itself has drawn while it loaded the page doesn't count: the document holds no such stream. */
function hasLook(annotation: mupdf.PDFObject): boolean {
  const normal = annotation.get('AP', 'N');
  return normal.isStream() || entriesOf(normal).some((state) => state.isStream());
}

/** Each reader has a sign of its own for notes and for what is still to be signed, which belongs on no print. */
export const isReadersSign = (annotation: mupdf.PDFObject) =>
  (annotation.get('Subtype').toString() === '/Text' || isSignature(annotation)) && !hasLook(annotation);

export const isSignature = (annotation: mupdf.PDFObject) =>
  annotation.isDictionary() && annotation.getInheritable('FT').toString() === '/Sig';

/** A field has one appearance for each of its states, such as a tick and none. */
export function appearanceOf(annotation: mupdf.PDFObject): mupdf.PDFObject | undefined {
  const normal = annotation.get('AP', 'N');
  const state = annotation.get('AS');
  const hasStates = normal.isDictionary() && !normal.isStream();
  const appearance = hasStates && state.isName() ? normal.get(state) : normal;
  return appearance.isStream() ? appearance : undefined;
}

/** Fits the appearance, as its own matrix turns it, into the annotation's rectangle. */
export function placeOf(
  annotation: mupdf.PDFObject,
  appearance: mupdf.PDFObject,
  page: mupdf.PDFObject,
): mupdf.Matrix | undefined {
  const target = rectangle(annotation.get('Rect'));
  const box = rectangle(appearance.get('BBox'));
  if (!target || !box) return undefined;
  const matrix = appearance.get('Matrix');
  const [left, bottom, right, top] = matrix.isArray() ? mupdf.Rect.transform(box, matrix.asJS() as mupdf.Matrix) : box;
  const [x, y] = [(target[2] - target[0]) / (right - left), (target[3] - target[1]) / (top - bottom)];
  if (!Number.isFinite(x) || !Number.isFinite(y)) return undefined;
  const place: mupdf.Matrix = [x, 0, 0, y, target[0] - left * x, target[1] - bottom * y];
  const turn = page.getInheritable('Rotate').asNumber();
  if (!turn || (annotation.get('F').asNumber() & STAYS_UPRIGHT) === 0) return place;
  const corner: mupdf.Matrix = [1, 0, 0, 1, -target[0], -target[3]];
  const around = mupdf.Matrix.concat(
    mupdf.Matrix.concat(corner, mupdf.Matrix.rotate(turn)),
    mupdf.Matrix.invert(corner),
  );
  return mupdf.Matrix.concat(place, around);
}

/** The former content becomes a form: whatever state it ends in, the annotations are drawn from a fresh one. */
function drawInto(pdf: mupdf.PDFDocument, page: mupdf.PDFObject, drawn: readonly DrawnAnnotation[]): void {
  const resources = page.getInheritable('Resources');
  const box = page.getInheritable('MediaBox');
  const form = { Type: 'XObject', Subtype: 'Form', BBox: box, Resources: resources };
  const content = addStream(pdf, readContent(page.get('Contents')), form);
  page.put('Resources', { XObject: { Content: content } });
  replaceContent(pdf, page, `/Content Do\n${contentOfAnnotations(pdf, page, drawn, resources)}`);
}

/**
 * The content that draws annotations. The page gets names for them; `resources` are for those that have none of their
 * own.
 */
export function contentOfAnnotations(
  pdf: mupdf.PDFDocument,
  page: mupdf.PDFObject,
  drawn: readonly DrawnAnnotation[],
  resources: mupdf.PDFObject,
): string {
  const forms = new OwnNames(pdf, page, 'XObject', 'Annotation');
  const layers = new OwnNames(pdf, page, 'Properties', 'Layer');
  const drawings = drawn.map(({ appearance, matrix, layer }) => {
    appearance.put('Subtype', pdf.newName('Form')); // Some programs leave it out where it can only be one.
    if (!appearance.get('Resources').isDictionary()) appearance.put('Resources', resources);
    const drawing = `q ${writeNumbers(...matrix)} cm /${forms.nameOf(appearance)} Do Q\n`;
    return layer.isDictionary() ? `/OC /${layers.nameOf(layer)} BDC\n${drawing}EMC\n` : drawing;
  });
  return drawings.join('');
}
