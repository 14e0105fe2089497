import type { PDFDocumentProxy, RenderTask } from 'pdfjs-dist';
import { answerWithin, TimeLimitExceeded } from '../../shared/timeLimit.ts';

/** Also on a slow computer no ordinary page takes as long. */
const LIMIT_MS = 30_000;

/**
 * Waits until a page is drawn. Some never come to an end, and take ever more memory: their PDF is closed, so that others get
 * their turn.
 */
export async function drawInTime(
  pdf: Pick<PDFDocumentProxy, 'destroy'>,
  drawing: Pick<RenderTask, 'promise' | 'cancel'>,
): Promise<void> {
  try {
    await answerWithin(LIMIT_MS, drawing.promise);
  } catch (error) {
    if (error instanceof TimeLimitExceeded) {
      drawing.cancel();
      void pdf.destroy();
    }
    throw error;
  }
}
