import { signedArea } from '../../app/shared/geometry/path.ts';
import { type Curve, toCurve } from '../pdf/curves.ts';
import * as mupdf from '../pdf/mupdf.ts';
import { simplifyRing } from './simplifyRing.ts';
import { traceOutlines } from './traceOutlines.ts';

/** An A4 page at 300 dpi has fewer. Larger pages are drawn coarser: several threads draw at once. */
const MOST_PIXELS = 9_000_000;

const STRIP_PIXELS = 1_000_000;

/** In milliseconds. Where reading the page takes long, fewer strips are quicker. */
const SLOW_STRIP = 500;

/** Single dots, in square points: half a millimetre across. */
const SMALLEST_AREA = 2;

/**
 * The outlines of what a page shows, in points from the upper left corner of the visible page. They lie a fraction of a
 * pixel outside of hard edges, but never outside of the page.
 */
export function readSilhouette(page: mupdf.PDFPage, dpi: number, mostPixels = MOST_PIXELS): Curve[] {
  const [left, top, right, bottom] = page.getBounds();
  const scale = Math.min(dpi / 72, Math.sqrt(mostPixels / (right - left) / (bottom - top)));
  const width = Math.max(1, Math.ceil((right - left) * scale));
  const height = Math.max(1, Math.ceil((bottom - top) * scale));
  const opacity = drawOpacity(page, [scale, 0, 0, scale, -left * scale, -top * scale], width, height);
  return traceOutlines(opacity, width, height)
    .filter((ring) => signedArea(ring) / scale ** 2 >= SMALLEST_AREA)
    .map((ring) => simplifyRing(ring, 0.3).map((pixels) => pixels / scale))
    .map((ring) =>
      toCurve(ring.map((at, index) => Math.max(0, Math.min(at, index % 2 ? bottom - top : right - left)))),
    );
}

/**
 * One byte a pixel, 0 where nothing is drawn; a frame of such pixels lies around the page. It is drawn in strips: a page
 * with transparent groups takes the memory of many pictures of its size. (A display list would be read faster, but is
 * drawn less exactly.)
 */
function drawOpacity(page: mupdf.PDFPage, matrix: mupdf.Matrix, width: number, height: number): Uint8Array {
  const opacity = new Uint8Array((width + 2) * (height + 2));
  let stripHeight = Math.ceil(STRIP_PIXELS / width);
  for (let top = 0, bottom = 0; top < height; top = bottom) {
    const begun = performance.now();
    bottom = Math.min(height, top + stripHeight);
    drawStrip(page, matrix, [0, top, width, bottom], opacity);
    if (performance.now() - begun > SLOW_STRIP) stripHeight *= 4;
  }
  return opacity;
}

function drawStrip(page: mupdf.PDFPage, matrix: mupdf.Matrix, area: mupdf.Rect, opacity: Uint8Array): void {
  const [, top, width, bottom] = area;
  const picture = new mupdf.Pixmap(mupdf.ColorSpace.DeviceGray, area, true);
  picture.clear();
  const device = new mupdf.DrawDevice(matrix, picture);
  try {
    page.run(device, mupdf.Matrix.identity);
    device.close();
    const pixels = picture.getPixels();
    for (let y = top, from = 1; y < bottom; y++) {
      let to = (y + 1) * (width + 2) + 1;
      for (let x = 0; x < width; x++, from += 2) opacity[to++] = pixels[from]!;
    }
  } finally {
    device.destroy();
    picture.destroy();
  }
}
