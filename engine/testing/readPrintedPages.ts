import { perMM } from '../../app/shared/units.ts';
import * as mupdf from '../pdf/mupdf.ts';
import type { PrintedPage } from './foldSheets.ts';

/** In points; no other text on a sheet is as large. */
const SMALLEST_NUMBER = 50;

/** The large numbers of the engine's sample book, as they stand on a sheet. */
export function readPrintedPages(sheet: mupdf.Page): PrintedPage[] {
  const pages: PrintedPage[] = [];
  const device = new mupdf.Device({
    fillText(text, toSheet) {
      let [number, size, head] = ['', 0, 0];
      const ends: [x: number, y: number][] = [];
      text.walk({
        showGlyph(font, matrix, glyph, digit) {
          const [a, b, , , x, y] = mupdf.Matrix.concat(matrix, toSheet);
          const width = font.advanceGlyph(glyph);
          ends.push([x, y], [x + a * width, y + b * width]);
          number += String.fromCodePoint(digit);
          size = Math.hypot(a, b);
          head = (Math.round((Math.atan2(b, a) * 180) / Math.PI) + 360) % 360;
        },
      });
      if (size < SMALLEST_NUMBER) return;
      const [[left, top], [right, bottom]] = [ends[0]!, ends.at(-1)!];
      pages.push({ page: Number(number), x: (left + right) / 2 / perMM, y: (top + bottom) / 2 / perMM, head });
    },
  });
  sheet.run(device, mupdf.Matrix.identity);
  device.close();
  device.destroy();
  return pages;
}
