import { signedArea } from '../../app/shared/geometry/path.ts';
import type { Curve } from '../pdf/curves.ts';
import * as mupdf from '../pdf/mupdf.ts';
import { simplifyRing } from './simplifyRing.ts';

/** Eight threads may each draw a page at once; larger ones are drawn coarser. */
const MOST_PIXELS = 20_000_000;

/** Soft shadows end where they can hardly be seen. */
const VISIBLE = 32;

/** Single dots, in square points: half a millimetre across. */
const SMALLEST_AREA = 2;

/** The outlines of what a page shows, in points from the upper left corner of the visible page. */
export function readSilhouette(page: mupdf.PDFPage, dpi: number): Curve[] {
  const [left, top, right, bottom] = page.getBounds();
  const scale = Math.min(dpi / 72, Math.sqrt(MOST_PIXELS / (right - left) / (bottom - top)));
  const width = Math.max(1, Math.ceil((right - left) * scale));
  const height = Math.max(1, Math.ceil((bottom - top) * scale));
  const opacity = drawOpacity(page, [scale, 0, 0, scale, -left * scale, -top * scale], width, height);
  return traceOutlines(opacity, width, height)
    .filter((ring) => signedArea(ring) / scale ** 2 >= SMALLEST_AREA)
    .map((ring) => {
      const [x = 0, y = 0, ...rest] = simplifyRing(ring, 0.3).map((pixels) => pixels / scale);
      return {
        start: [x, y],
        pieces: Array.from({ length: rest.length / 2 }, (_, at) => [rest[2 * at]!, rest[2 * at + 1]!]),
        closed: true,
      };
    });
}

/** One byte a pixel, 0 where nothing is drawn; a frame of such pixels lies around the page. */
function drawOpacity(page: mupdf.PDFPage, matrix: mupdf.Matrix, width: number, height: number): Uint8Array {
  const picture = new mupdf.Pixmap(mupdf.ColorSpace.DeviceGray, [0, 0, width, height], true);
  picture.clear();
  const device = new mupdf.DrawDevice(matrix, picture);
  try {
    page.run(device, mupdf.Matrix.identity);
    device.close();
    const pixels = picture.getPixels();
    const opacity = new Uint8Array((width + 2) * (height + 2));
    for (let y = 0, from = 1; y < height; y++) {
      let to = (y + 1) * (width + 2) + 1;
      for (let x = 0; x < width; x++, from += 2) opacity[to++] = pixels[from]!;
    }
    return opacity;
  } finally {
    device.destroy();
    picture.destroy();
  }
}

/** Walks along each border with the drawn side to the right; where it lies between two pixels follows from their opacity. */
function traceOutlines(opacity: Uint8Array, width: number, height: number): Float64Array[] {
  const rowLength = width + 2;
  const isDrawn = (at: number) => opacity[at]! >= VISIBLE;
  const seen = new Uint8Array(opacity.length);
  const rings: Float64Array[] = [];
  for (let first = rowLength + 1; first < rowLength * (height + 1); first++) {
    if (seen[first] || !isDrawn(first) || isDrawn(first - 1)) continue;
    const ring: number[] = [];
    let inside = first;
    let outside = first - 1;
    do {
      if (outside === inside - 1) seen[inside] = 1;
      const share = (VISIBLE - opacity[outside]!) / (opacity[inside]! - opacity[outside]!);
      // Pixels are measured at their middle, and the frame is one pixel wide.
      const x = (outside % rowLength) + share * ((inside % rowLength) - (outside % rowLength));
      const y =
        Math.floor(outside / rowLength) + share * (Math.floor(inside / rowLength) - Math.floor(outside / rowLength));
      ring.push(x - 0.5, y - 0.5);

      const ahead = stepAhead(inside - outside, rowLength);
      if (!isDrawn(inside + ahead)) {
        outside = inside + ahead;
      } else if (!isDrawn(outside + ahead)) {
        inside += ahead;
        outside += ahead;
      } else {
        inside = outside + ahead;
      }
    } while (inside !== first || outside !== first - 1);
    rings.push(Float64Array.from(ring));
  }
  return rings;
}

/** From the step that leads inside to the one that leads on: a quarter turn to the left. */
function stepAhead(inward: number, rowLength: number): number {
  if (inward === 1) return -rowLength;
  if (inward === -rowLength) return -1;
  return inward === -1 ? rowLength : 1;
}
