import { writeFileSync } from 'node:fs';
import { perMM } from '../../app/shared/units.ts';
import * as mupdf from '../pdf/mupdf.ts';
import { withPdf } from '../pdf/openPdf.ts';
import type { PrintedPage } from './foldSheets.ts';
import { SmallPdf } from './SmallPdf.ts';

/** In points; nothing else on a sheet is as large. */
const NUMBER_SIZE = 100;
/** Of Helvetica's digits. */
const DIGIT_WIDTH = 0.556;

const [WIDTH, HEIGHT] = [148 * perMM, 210 * perMM];

/** A5 pages with 3 mm of bleed. In the middle of each stands its number; in the file they lie to all sides. */
export function writeNumberedBook(path: string, pages: number): string {
  const book = new SmallPdf();
  const bleed = 3 * perMM;
  const [width, height] = [WIDTH + 2 * bleed, HEIGHT + 2 * bleed];
  for (let page = 1; page <= pages; page++) {
    const turn = (page % 4) * 90;
    const [across, up] = turn % 180 ? [height, width] : [width, height];
    const matrix = { 0: [1, 0, 0, 1, 0, 0], 90: [0, 1, -1, 0, height, 0], 180: [-1, 0, 0, -1, width, height] }[turn];
    const left = (width - `${page}`.length * DIGIT_WIDTH * NUMBER_SIZE) / 2;
    book.page({
      size: [across, up],
      content: `${(matrix ?? [0, -1, 1, 0, 0, width]).join(' ')} cm 0.6 g 0 0 ${width} ${height} re f 0 g
        BT /F ${NUMBER_SIZE} Tf ${left} ${height / 2} Td (${page}) Tj ET`,
      resources: '/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>>>',
      more: `/Rotate ${turn}/TrimBox[${bleed} ${bleed} ${across - bleed} ${up - bleed}]`,
    });
  }
  writeFileSync(path, book.bytes());
  return path;
}

/** Where the numbers of such a book are found on each page of a PDF. */
export function readPrintedPages(path: string): PrintedPage[][] {
  return withPdf(path, (pdf) =>
    Array.from({ length: pdf.countPages() }, (_, index) => {
      const found: PrintedPage[] = [];
      const device = new mupdf.Device({
        fillText(text, toSheet) {
          let number = '';
          let start: mupdf.Matrix | undefined;
          text.walk({
            showGlyph(_, matrix, __, character) {
              start ??= mupdf.Matrix.concat(matrix, toSheet);
              number += String.fromCodePoint(character);
            },
          });
          const [a, b, , , x, y] = start!;
          if (Math.hypot(a, b) < NUMBER_SIZE * 0.9) return;
          const half = (number.length * DIGIT_WIDTH) / 2;
          found.push({
            page: Number(number),
            x: (x + a * half) / perMM,
            y: (y + b * half) / perMM,
            head: (Math.round((Math.atan2(b, a) / Math.PI) * 180) + 360) % 360,
          });
        },
      });
      const page = pdf.loadPage(index);
      page.run(device, mupdf.Matrix.identity);
      device.close();
      return found;
    }),
  );
}
