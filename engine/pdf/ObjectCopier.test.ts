import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, expect, test } from 'vitest';
import { makePdf } from '../testing/makePdf.ts';
import type * as mupdf from './mupdf.ts';
import { ObjectCopier } from './ObjectCopier.ts';
import { withPdf } from './openPdf.ts';
import { PdfWriter } from './PdfWriter.ts';

const folder = mkdtempSync(join(tmpdir(), 'copies-'));
afterAll(() => rmSync(folder, { recursive: true }));

test('a whole document is written anew with its pages, links and properties, and what a rule replaces', () => {
  const input = makePdf(
    join(folder, 'input.pdf'),
    ...['One', 'Two', 'Three'].map((text, at) => ({
      size: [100 + at, 50] as [number, number],
      content: `BT /F1 9 Tf 5 5 Td (${text}) Tj ET`,
    })),
  );
  const output = join(folder, 'output.pdf');
  withPdf(input, (pdf) => {
    pdf.loadPage(0).createLink([0, 0, 50, 50], '#page=3');
    pdf.setMetaData('info:Title', 'Menu');
    const writer = new PdfWriter(output);
    const second = pdf.findPage(1).get('Contents').asIndirect();
    const shorter = writer.addStream({}, 'BT /F1 9 Tf 5 5 Td (2) Tj ET');
    const copier = new ObjectCopier(writer, pdf, {
      replacementOf: (number) => (number === second ? shorter : undefined),
    });
    writer.finish(...copier.copyDocument());
  });
  withPdf(output, (pdf) => {
    const pages = Array.from({ length: pdf.countPages() }, (_, at) => pdf.loadPage(at));
    expect(pages.map((page) => [page.getBounds()[2], textOf(page)])).toEqual([
      [100, 'One'],
      [101, '2'],
      [102, 'Three'],
    ]);
    expect(pages[0]!.getLinks().map((link) => pdf.resolveLink(link))).toEqual([2]);
    expect(pdf.getMetaData('info:Title')).toBe('Menu');
  });
});

const textOf = (page: mupdf.Page) => page.toStructuredText('').asText().trim();
