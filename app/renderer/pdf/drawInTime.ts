import type { PDFDocumentProxy, RenderTask } from 'pdfjs-dist';
import { answerWithin, TimeLimitExceeded } from '../../shared/timeLimit.ts';

/** Also on a slow computer no ordinary page takes as long. */
const LIMIT_MS = 30_000;

/** An unseen window only gets the time that other programs leave: a page may take the limit so many times there. */
const UNSEEN_ROUNDS = 10;

/**
 * Waits until a page is drawn. Some never come to an end, and take ever more memory: their PDF is closed, so that others get
 * their turn.
 */
export async function drawInTime(
  pdf: Pick<PDFDocumentProxy, 'loadingTask'>,
  drawing: Pick<RenderTask, 'promise' | 'cancel'>,
): Promise<void> {
  try {
    await roundByRound(drawing.promise);
  } catch (error) {
    if (error instanceof TimeLimitExceeded) {
      drawing.cancel();
      void pdf.loadingTask.destroy();
    }
    throw error;
  }
}

async function roundByRound(drawn: Promise<void>): Promise<void> {
  let wasUnseen = document.hidden;
  const look = () => {
    wasUnseen ||= document.hidden;
  };
  document.addEventListener('visibilitychange', look);
  try {
    for (let round = 1; ; round += 1) {
      try {
        return await answerWithin(LIMIT_MS, drawn);
      } catch (error) {
        if (!(error instanceof TimeLimitExceeded) || !wasUnseen || round === UNSEEN_ROUNDS) throw error;
        wasUnseen = document.hidden;
      }
    }
  } finally {
    document.removeEventListener('visibilitychange', look);
  }
}
