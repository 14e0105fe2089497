/*
 * Replaces the colours of a gradient by a table of 256 process colours along its range, and leaves
 * its geometry alone. The table comes from drawing the old colours as a line one pixel high and
 * reading the pixels back. The shading is changed after that, since the drawing needs its old
 * function and colour space.
 */
import { addStream } from '../pdf/changeStreams.ts';
import * as mupdf from '../pdf/mupdf.ts';
import { entriesOf } from '../pdf/objects.ts';
import type { Refuse } from './pictures.ts';
import type { SpotSpace } from './SpotSpace.ts';

/** As many as a channel has. */
const STEPS = 256;
/**
 * Shading types as PDF numbers them: 1 computes colours from the place in two dimensions, which no
 * single row can hold, and meshes start at 4.
 */
const BY_PLACE = 1;
const FIRST_MESH = 4;

/** Gives a gradient in spot colours process colours. */
export function convertShading(
  pdf: mupdf.PDFDocument,
  shading: mupdf.PDFObject,
  space: SpotSpace,
  refuse: Refuse,
): void {
  const type = shading.get('ShadingType').asNumber();
  const rule = shading.get('Function');
  if (type === BY_PLACE) refuse('바꿀 수 없는 그라디언트에 쓰임');
  if (rule.isNull() && space.amounts > 1) refuse('여러 별색을 섞은 그라디언트 메시에 쓰임');
  // The Decode of a mesh starts with the limits of x and y, so [0 100 0 50 0 1] leaves 0 and 1 for
  // the colour.
  const limits = entriesOf(shading.get(type < FIRST_MESH ? 'Domain' : 'Decode')).map((entry) => entry.asNumber());
  const [from = 0, to = 1] = type < FIRST_MESH ? limits : limits.slice(4);
  const range = [from, to];
  // A mesh without a function names the tint itself, so a linear function over the same range
  // stands in, running from 0 to 1.
  const steps = drawSteps(pdf, {
    ColorSpace: shading.get('ColorSpace'),
    Function: rule.isNull() ? { FunctionType: 2, Domain: range, N: 1 } : rule,
    Domain: range,
  });
  const background = shading.get('Background');
  if (background.isArray()) {
    const color = space.colorOf(entriesOf(background).map((entry) => entry.asNumber()));
    shading.put('Background', color.split(' ').map(Number));
  }
  // Four pairs in Range, one for each process ink, make a sample four bytes long, as the pixels
  // are.
  const table = { FunctionType: 0, Domain: range, Range: [0, 1, 0, 1, 0, 1, 0, 1], Size: [STEPS], BitsPerSample: 8 };
  shading.put('Function', addStream(pdf, steps, table));
  shading.put('ColorSpace', pdf.newName('DeviceCMYK'));
}

/** The process colours from one end to the other: the library has no call for functions, but it draws by them. */
function drawSteps(pdf: mupdf.PDFDocument, colors: object): Uint8Array {
  // The axis ends at 255 on a page 256 wide, so Extend is needed to paint the last pixel to its
  // edge.
  const line = { ShadingType: 2, Coords: [0, 0, STEPS - 1, 0], Extend: [true, true], ...colors };
  const drawing = new mupdf.PDFDocument();
  // An object belongs to its document, so the line is grafted with all it refers to before the new
  // page can use it.
  const resources = { Shading: { Line: drawing.graftObject(pdf.addObject(line)) } };
  drawing.insertPage(0, drawing.addPage([0, 0, STEPS, 1], 0, drawing.addObject(resources), '/Line sh'));
  const page = drawing.loadPage(0);
  const picture = page.toPixmap(mupdf.Matrix.identity, mupdf.ColorSpace.DeviceCMYK);
  // Copied before the picture is destroyed, as its pixels lie in the library's memory.
  const steps = Uint8Array.from(picture.getPixels());
  for (const used of [picture, page, drawing]) used.destroy();
  return steps;
}
