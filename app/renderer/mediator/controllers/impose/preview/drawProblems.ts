import type { BuiltFace } from './buildFace.ts';
import { releasePage, renderPage } from './drawPage.ts';
import { pdfCache } from './PdfCache.ts';

/** Shows the pages of the book that stopped it, each in its frame. A page that can't be drawn leaves its frame empty. */
export async function drawProblems(book: string, version: string, faces: readonly BuiltFace[]): Promise<void> {
  const frames = faces.flatMap(({ el }) => [...el.querySelectorAll<HTMLElement>('.imp-prob')]);
  for (const frame of frames) {
    const page = Number(frame.dataset['page']);
    try {
      const pdf = await pdfCache.load(book, version);
      if (!frame.isConnected) return;
      frame.prepend(await renderPage(pdf, page, frame.clientWidth));
      await releasePage(pdf, page);
    } catch (error) {
      console.warn(`[Impose] Page ${page} could not be drawn:`, error);
    }
  }
}
