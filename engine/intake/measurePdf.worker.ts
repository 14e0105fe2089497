import { serveJobs } from '../jobThreads.ts';
import { hasGrown } from '../pdf/mupdfWasm.ts';
import { withPdf } from '../pdf/openPdf.ts';
import type { MeasuredPdf, Size } from './coverSize.ts';

serveJobs(measurePdf, hasGrown);

function measurePdf(path: string): MeasuredPdf {
  return withPdf(path, (pdf) => {
    const sizes: Size[] = [];
    for (let at = 0; at < pdf.countPages(); at++) {
      const page = pdf.loadPage(at);
      const [left, top, right, bottom] = page.getBounds();
      page.destroy();
      sizes.push([right - left, bottom - top]);
    }
    return { sizes };
  });
}
