import { TaskPool } from '../../shared/TaskPool.ts';
import { drawInTime, operationsFilter } from './drawInTime.ts';
import { type PdfSource, withPdf } from './openPdf.ts';

/** For short looks into many files: more documents open at once would only take the page's memory. */
export const pdfLooks = new TaskPool(4);

/** Page 1 as a PNG of this width, in a data address. */
export function drawFirstPage(source: PdfSource, width: number): Promise<string> {
  return withPdf(source, async (pdf) => {
    const page = await pdf.getPage(1);
    const viewport = page.getViewport({ scale: width / page.getViewport({ scale: 1 }).width });
    const canvas = document.createElement('canvas');
    canvas.width = Math.max(1, Math.floor(viewport.width));
    canvas.height = Math.max(1, Math.floor(viewport.height));
    // The picture is read back at once, so it is drawn where it can be read quickly.
    const canvasContext = canvas.getContext('2d', { willReadFrequently: true });
    if (!canvasContext) throw new Error('2D context null');
    await drawInTime(pdf, page.render({ canvas, canvasContext, viewport, operationsFilter }));
    return canvas.toDataURL('image/png');
  });
}

export interface PdfSize {
  readonly widthMm: number;
  readonly heightMm: number;
  readonly pageCount: number;
}

/** Size of page 1 as it is shown, to a hundredth of a millimetre, and the number of pages. */
export function measurePdf(source: PdfSource): Promise<PdfSize> {
  return pdfLooks.run(() =>
    withPdf(source, async (pdf) => {
      const { width, height } = (await pdf.getPage(1)).getViewport({ scale: 1 });
      return { widthMm: inMillimetres(width), heightMm: inMillimetres(height), pageCount: pdf.numPages };
    }),
  );
}

const inMillimetres = (points: number) => Math.round(((points * 25.4) / 72) * 100) / 100;
