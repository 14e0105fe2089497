/*
 * Measures the first page of a PDF by the bounds that MuPDF gives it and answers the size in
 * millimetres together with the number of pages.
 */
import { perMM } from '../../app/shared/units.ts';
import { withPdf } from '../pdf/openPdf.ts';
import type { Command } from '../runCommand.ts';

export const run: Command<'extract_pdf_dims'> = async ({ pdf_path }) =>
  withPdf(pdf_path, (pdf) => {
    const page = pdf.loadPage(0);
    const [left, top, right, bottom] = page.getBounds();
    page.destroy();
    // Rounds to hundredths: 595 points become 209.9.
    const inMillimetres = (points: number) => Math.round((points / perMM) * 100) / 100;
    return {
      width_mm: inMillimetres(right - left),
      height_mm: inMillimetres(bottom - top),
      page_count: pdf.countPages(),
    };
  });
