import type { PDFDocumentProxy } from 'pdfjs-dist';
import type { Area } from '../../../../../shared/impose/imposeCommand.ts';
import { drawInTime, operationsFilter } from '../../../../pdf/drawInTime.ts';

/** Of the longer side. */
const MAX_CANVAS_PX = 8000;

/** Screens with smaller pixels get no more: nobody sees the difference, and each picture would take twice the memory. */
const pixelRatio = () => Math.min(devicePixelRatio || 1, 2);

/** A page at this width on the screen. What was read of it stays in memory until `releasePage`. */
export async function renderPage(pdf: PDFDocumentProxy, number: number, width: number): Promise<HTMLCanvasElement> {
  const page = await pdf.getPage(number);
  const viewport = page.getViewport({ scale: (width / page.getViewport({ scale: 1 }).width) * pixelRatio() });
  const canvas = canvasOf(Math.round(viewport.width), Math.round(viewport.height));
  await drawInTime(pdf, page.render({ canvas, viewport, operationsFilter }));
  return canvas;
}

/** Part of a page, magnified. The region is given on the page as it is `width` pixels wide. */
export async function renderRegion(
  pdf: PDFDocumentProxy,
  number: number,
  width: number,
  region: Area,
  zoom: number,
): Promise<HTMLCanvasElement> {
  const page = await pdf.getPage(number);
  const { x, y, w, h } = region;
  const density = Math.min(zoom * pixelRatio(), MAX_CANVAS_PX / Math.max(w, h));
  const viewport = page.getViewport({
    scale: (width / page.getViewport({ scale: 1 }).width) * density,
    offsetX: -x * density,
    offsetY: -y * density,
  });
  const canvas = canvasOf(Math.ceil(w * density), Math.ceil(h * density));
  await drawInTime(pdf, page.render({ canvas, viewport, operationsFilter }));
  return canvas;
}

/** A page that can't be had any more needs no memory either. */
export async function releasePage(pdf: PDFDocumentProxy, number: number): Promise<void> {
  await pdf.getPage(number).then(
    (page) => page.cleanup(),
    () => undefined,
  );
}

function canvasOf(width: number, height: number): HTMLCanvasElement {
  const canvas = document.createElement('canvas');
  canvas.width = Math.max(1, width);
  canvas.height = Math.max(1, height);
  return canvas;
}
