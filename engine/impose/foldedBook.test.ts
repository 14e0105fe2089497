/*
 * Checks the engine from end to end: sample books go in, and the printed sheets are read back and
 * folded into books again. All requests of one method go to a single engine process through its
 * standard input. The layouts that the engine saves then tell foldSheets how to put the faces
 * together, and each resulting book must count from 1 to its last page.
 */
import { execFileSync } from 'node:child_process';
import { mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join, resolve } from 'node:path';
import { afterAll, expect, test } from 'vitest';
import { readReply } from '../../app/shared/engineCommands.ts';
import { toEnginePreset } from '../../app/shared/impose/enginePreset.ts';
import type { ImposeLayout } from '../../app/shared/impose/imposeCommand.ts';
import { withPdf } from '../pdf/openPdf.ts';
import { foldSheets } from '../testing/foldSheets.ts';
import { readPrintedPages } from '../testing/readPrintedPages.ts';
import { writeSampleBook } from './writeSampleBook.ts';

/**
 * A path into the build, so the engine must have been built before, and the tests must start from
 * the root of the project.
 */
const engine = resolve('dist/resources/python/engine.js');
const font_path = resolve('node_modules/@expo-google-fonts/noto-sans-kr/400Regular/NotoSansKR_400Regular.ttf');
const folder = mkdtempSync(join(tmpdir(), 'folded-'));
afterAll(() => rmSync(folder, { recursive: true, force: true }));

const sample = { trim_w: 105, trim_h: 148, bleed: 3, cache_dir: folder, font_path };

test.each([
  { method: 'perfect', books: 2 },
  { method: 'saddle', books: 2, saddle: { duplicate: true, creep: { enabled: true } } },
  { method: 'cutstack', books: 1, cutstack: { cols: 3, rows: 2 } },
])('the engine prints sheets that are the book once they are folded, cut and stacked: %o', ({ books, ...preset }) => {
  // Counts that don't fill their sheets are part of it: 13 pages in a saddle book take four folded
  // sheets with 16 places, three of them blank.
  const runs = [
    { pages: 4, flipAxis: 'vertical', rotate1: true },
    { pages: 13, flipAxis: 'vertical', rotate1: false },
    { pages: 30, flipAxis: 'horizontal', rotate1: true },
    { pages: 200, flipAxis: 'horizontal', rotate1: false },
  ].map(({ pages, ...turns }) => ({
    pages,
    request: {
      type: 'impose',
      input: writeSampleBook({ ...sample, pages }),
      output: join(folder, `${preset.method}-${pages}.pdf`),
      layout_path: join(folder, `${preset.method}-${pages}.json`),
      preset: toEnginePreset({ sheet: { w: 640, h: 450 }, ...turns, ...preset }),
      choices: {},
      font_path,
      file_label: 'book',
    },
  }));
  const requests = runs.map(({ request }) => JSON.stringify({ req_id: request.output, cmd: 'convert', args: request }));
  const messages = execFileSync(process.execPath, [engine, 'daemon'], { input: requests.join('\n'), encoding: 'utf8' });
  const answers = messages.split('\n').map(readReply);
  // Lines without an ok are left out first. The rest must match in number and order, so one
  // missing reply fails the test.
  expect(answers.filter((answer) => answer?.ok !== undefined)).toMatchObject(
    runs.map(({ request: { output } }) => ({ ok: true, output, stops: [] })),
  );

  for (const { pages, request } of runs) {
    const layout: ImposeLayout = JSON.parse(readFileSync(request.layout_path, 'utf8'));
    const faces = withPdf(request.output, (pdf) => layout.sheets.map((_, at) => readPrintedPages(pdf.loadPage(at))));
    // Blank places come back as null and are dropped, so only the order of the real pages counts.
    const read = foldSheets(faces, layout).map((book) => book.filter((page) => page !== null));
    expect(read).toEqual(Array(books).fill(Array.from({ length: pages }, (_, at) => at + 1)));
  }
});
