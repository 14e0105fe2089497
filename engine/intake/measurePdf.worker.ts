/*
 * Answers each posted path with a PDF's page sizes, or with the reason it gives none. One reader
 * measures, a second opens the same file, and measurePdf lets the sizes count when both find the
 * same number of pages. Where the first gives up over size, the second one's sizes stand alone.
 */
import { closeSync, openSync } from 'node:fs';
import { isPdfFault, type PdfFault } from '../../app/shared/partFaults.ts';
import { serveJobs } from '../jobThreads.ts';
import { leavesDisorder } from '../leavesDisorder.ts';
import { hasGrown } from '../pdf/mupdfWasm.ts';
import { withPdf } from '../pdf/openPdf.ts';
import { askSecondReader } from '../pdf/pdfium.ts';
import type { MeasuredPdf, Size } from './coverSize.ts';

serveJobs(measurePdf, hasGrown);

/** Only files on which two readers agree have a say: others may come out of a printer in a third way. */
function measurePdf(path: string): MeasuredPdf {
  const first = askFirstReader(path);
  const file = openSync(path, 'r');
  // Sizes are asked for just where they are returned: after the first reader's ERR_PDF_TOO_LARGE.
  const second = askSecondReader(file, { withSizes: first === 'ERR_PDF_TOO_LARGE' });
  closeSync(file);
  if (Array.isArray(first)) {
    if ('fault' in second) return { excluded: 'pdfium_open_failed' };
    return first.length === second.pages ? { sizes: first } : { excluded: 'page_count_mismatch' };
  }
  if ('fault' in second) return { isUnreadable: true };
  return first === 'ERR_PDF_TOO_LARGE' ? { sizes: second.sizes } : { excluded: 'pdfium_open_failed' };
}

function askFirstReader(path: string): Size[] | PdfFault {
  try {
    return withPdf(path, (pdf) =>
      Array.from({ length: pdf.countPages() }, (_, at) => {
        const page = pdf.loadPage(at);
        const [left, top, right, bottom] = page.getBounds();
        page.destroy();
        return [right - left, bottom - top];
      }),
    );
  } catch (error) {
    // What leaves disorder is thrown on, so that serveJobs marks this thread as spent.
    if (leavesDisorder(error) || !(error instanceof Error && isPdfFault(error.message))) throw error;
    return error.message;
  }
}
