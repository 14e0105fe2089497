import type { PDFDocumentProxy, RenderTask } from 'pdfjs-dist';
import { answerWithin, TimeLimitExceeded } from '../../shared/timeLimit.ts';

/** Also on a slow computer no ordinary page takes as long. */
const LIMIT_MS = 30_000;

/** Dense drawings have up to a million, and a sheet several of them. Each takes about a kilobyte while its page is drawn. */
const MAX_OPERATIONS = 4_000_000;

class TooManyOperations extends TimeLimitExceeded {
  override message = `More than ${MAX_OPERATIONS} operations on a page`;
}

/** Goes into each `render`: a page that would not be drawn in time is given up before it has taken all memory. */
export function operationsFilter(index: number): true {
  if (index >= MAX_OPERATIONS) throw new TooManyOperations(LIMIT_MS);
  return true;
}

/**
 * Waits until a page is drawn. Some never come to an end, and take ever more memory: their PDF is closed, so that others get
 * their turn.
 */
export async function drawInTime(
  pdf: Pick<PDFDocumentProxy, 'loadingTask'>,
  drawing: Pick<RenderTask, 'promise' | 'cancel'>,
): Promise<void> {
  const wasHidden = document.hidden;
  const inLimit = () => answerWithin(LIMIT_MS, drawing.promise);
  try {
    await inLimit().catch((error: unknown) => {
      // A window that nobody sees only gets the time that other programs leave.
      if (wasHidden || document.hidden) return inLimit();
      throw error;
    });
  } catch (error) {
    if (error instanceof TimeLimitExceeded) {
      drawing.cancel();
      void pdf.loadingTask.destroy();
    }
    throw error;
  }
}
