import { writeWhole } from '../../app/node/filesNow.ts';
import type { EngineCommands } from '../../app/shared/engineCommands.ts';
import { missingFonts } from './missingFonts.ts';
import * as mupdf from './mupdf.ts';
import { withPdf } from './openPdf.ts';
import { loadPrintedPage } from './printedPage.ts';
import { showOverprint } from './showOverprint.ts';
import { unpackJbig2 } from './unpackJbig2.ts';

/** Keeps the picture of a page that is a thousand times higher than wide within memory. */
const GREATEST_HEIGHT = 10_000;

export interface Thumbnail {
  pdfPath: string;
  outputPath: string;
  /** In pixels; the height follows from the page. */
  width: number;
}

export type DrawnPage = EngineCommands['pdf_thumb']['result'];

/** Draws the first page on white as a PNG file. */
export function drawThumbnail({ pdfPath, outputPath, width }: Thumbnail): DrawnPage {
  return withPdf(pdfPath, (pdf) => {
    showOverprint(pdf.findPage(0)); // While it loads a page, the library finds out whether colours are mixed there.
    const page = loadPrintedPage(pdf);
    unpackJbig2(page.getObject());
    try {
      const [left, top, right, bottom] = page.getBounds();
      const size = { page_width_pt: right - left, page_height_pt: bottom - top };
      const scale = Math.min(width / size.page_width_pt, GREATEST_HEIGHT / size.page_height_pt);
      writeWhole(
        outputPath,
        drawPage(
          page,
          [scale, 0, 0, scale, -left * scale, -top * scale],
          [
            0,
            0,
            Math.max(1, Math.round(size.page_width_pt * scale)),
            Math.max(1, Math.round(size.page_height_pt * scale)),
          ],
        ),
      );
      const fonts = missingFonts(page);
      return { ...size, ...(fonts.length && { fonts_missing: fonts }) };
    } finally {
      page.destroy();
    }
  });
}

function drawPage(page: mupdf.Page, matrix: mupdf.Matrix, area: mupdf.Rect): Uint8Array {
  const picture = new mupdf.Pixmap(mupdf.ColorSpace.DeviceRGB, area, false);
  picture.clear(255);
  const device = new mupdf.DrawDevice(matrix, picture);
  try {
    page.run(device, mupdf.Matrix.identity);
    device.close();
    return picture.asPNG();
  } finally {
    device.destroy();
    picture.destroy();
  }
}
