import { perMM } from '../../app/shared/units.ts';
import * as mupdf from '../pdf/mupdf.ts';

const PIXELS_PER_MM = 5;

/** Answers the colour of a document's page at a place in millimetres from its top-left corner. */
export function colorsOf(pdf: mupdf.Document, page = 0): (x: number, y: number) => string {
  const scale = PIXELS_PER_MM / perMM;
  const picture = pdf.loadPage(page).toPixmap([scale, 0, 0, scale, 0, 0], mupdf.ColorSpace.DeviceRGB);
  const pixels = picture.getPixels();
  return (x, y) => {
    const at = Math.floor(y * PIXELS_PER_MM) * picture.getStride() + Math.floor(x * PIXELS_PER_MM) * 3;
    const [red = 0, green = 0, blue = 0] = pixels.slice(at, at + 3);
    if (red + green + blue > 740) return 'white';
    return red + green + blue < 150 ? 'black' : red > 200 ? 'red' : green > 150 ? 'green' : 'blue';
  };
}
