/*
 * Checks the cover sheet in two ways: the choice of a page size is called directly, and everything
 * else runs the built engine as a process of its own, so the bundle in dist must exist. The tests
 * write small PDFs into one temporary folder, hand their paths over as a JSON payload, take the
 * engine's answer from its standard output, and then open the written sheet to measure its text,
 * fonts and colours. They share one output path, which is cleared after each test.
 */
import { execFile } from 'node:child_process';
import { existsSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join, resolve } from 'node:path';
import { promisify } from 'node:util';
import * as mupdf from 'mupdf';
import { afterAll, afterEach, expect, test } from 'vitest';
import { type EngineMessage, readReply } from '../../app/shared/engineCommands.ts';
import { perMM } from '../../app/shared/units.ts';
import { chooseSize, type Size } from '../intake/coverSize.ts';

const resources = resolve(import.meta.dirname, '../../dist/resources');
const folder = mkdtempSync(join(tmpdir(), 'cover-'));
const output = join(folder, '도비라_홍길동_1234.pdf');
// A sheet left behind would make the next run answer skipped, because the engine leaves an
// existing output alone.
afterEach(() => rmSync(output, { force: true }));
afterAll(() => rmSync(folder, { recursive: true, force: true }));

const inMillimetres = (...sizes: Size[]) => ({
  sizes: sizes.map(([width, height]): Size => [width * perMM, height * perMM]),
});

// Sizes are counted in whole millimetres: 209.7 × 297.2 rounds to 210 × 297, so the first row has
// two votes against one for 297 × 420. The tie holds the sizes that lost with equally many pages.
test.each<{ rule: string; pages: Size[]; chosen: object | null }>([
  {
    rule: 'most pages, whatever their fractions',
    pages: [
      [297, 420],
      [210, 297],
      [209.7, 297.2],
    ],
    chosen: { mm: [210, 297], pages: 2, rule: null, tie: [] },
  },
  {
    rule: 'the larger of two',
    pages: [
      [90, 50],
      [210, 297],
      [90, 50],
      [210, 297],
    ],
    chosen: { mm: [210, 297], pages: 2, rule: 'larger_area', tie: [[90, 50]] },
  },
  {
    rule: 'the first of two that are equally large',
    pages: [
      [297, 210],
      [210, 297],
    ],
    chosen: { mm: [297, 210], pages: 1, rule: 'first_seen', tie: [[210, 297]] },
  },
  { rule: 'none without pages', pages: [], chosen: null },
])('size of a cover sheet: $rule', ({ pages, chosen }) => {
  // The pages are split over two PDFs with an unreadable one between them, so votes must add up
  // across files and the gap must be counted.
  const [first, ...others] = pages;
  const pdfs = [inMillimetres(...(first ? [first] : [])), { isUnreadable: true as const }, inMillimetres(...others)];
  expect(chooseSize(pdfs).source).toEqual({ choice: chosen, excluded: [], unreadable: 1 });
});

async function makeSheet(title: string, inputs: string[], output_ = output): Promise<EngineMessage> {
  const fonts = join(resources, 'assets/fonts');
  // Without inputs, input is undefined and JSON.stringify leaves it out.
  const payload = {
    type: 'intake_doubira',
    inputs,
    input: inputs[0],
    output: output_,
    title,
    subtitle: '',
    font_path: join(fonts, 'NotoSansKR-Regular.ttf'),
    font_bold_path: join(fonts, 'NotoSansKR-Bold.ttf'),
    producer: 'Shop 1.0',
  };
  const engine = join(resources, 'python/engine.js');
  // execFile rejects on a nonzero exit code, yet the error carries stdout, so the answer of a
  // failed run is read the same way.
  const run = promisify(execFile)(process.execPath, [engine, 'convert', '--json', JSON.stringify(payload)]);
  const { stdout } = (await run.catch((error) => error)) as { stdout: string };
  return stdout
    .split('\n')
    .map(readReply)
    .find((message) => message?.ok !== undefined)!;
}

/** A PDF of pages of 200 × 100 points with further entries. */
function writePdf(name: string, ...pages: Record<string, unknown>[]): string {
  const path = join(folder, name);
  const pdf = new mupdf.PDFDocument();
  for (const entries of pages) {
    const page = pdf.addPage([0, 0, 200, 100], 0, {}, '');
    for (const [key, value] of Object.entries(entries)) page.put(key, value);
    pdf.insertPage(-1, page);
  }
  writeFileSync(path, pdf.saveToBuffer('').asUint8Array());
  pdf.destroy();
  return path;
}

/** A PDF of ten pages that says it has more. */
function miscounted(name: string, count: number): string {
  const path = writePdf(name, ...Array.from({ length: 10 }, () => ({})));
  // Latin-1 maps each byte to one character, so nothing else changes, and a count of two digits
  // keeps the offsets in the file valid.
  writeFileSync(path, readFileSync(path, 'latin1').replace('/Count 10', `/Count ${count}`), 'latin1');
  return path;
}

/** The sheet's text and the boxes of its lines: left, top, right and bottom. */
function readSheet() {
  const pdf = mupdf.Document.openDocument(output) as mupdf.PDFDocument;
  const page = pdf.loadPage(0);
  const structure = page.toStructuredText('preserve-whitespace');
  const lines: mupdf.Rect[] = [];
  structure.walk({ beginLine: (box) => lines.push(box) });
  return { pdf, text: structure.asText().replace(/\s/g, ''), lines, size: page.getBounds().slice(2) as Size };
}

/**
 * The i flag also finds the upper-case operators, which set stroke colours.
 */
const colorsSet = (pdf: mupdf.PDFDocument) =>
  pdf
    .findPage(0)
    .get('Contents')
    .readStream()
    .asString()
    .match(/[\d. ]+(g|rg|k|sc|scn)\b/gi);

test('a cover sheet has the size that readers show most often, and its title at the top in the middle', async () => {
  // Shown sizes: 100 × 200 twice from the turned pages, 200 × 100 once, and 100 × 60 three times,
  // from two crops and from 50 × 30 doubled by its UserUnit. In millimetres 100 × 60 points is
  // 35.3 × 21.2, hence 35 × 21.
  const inputs = [
    writePdf('turned.pdf', { Rotate: 90 }, { Rotate: 270 }),
    writePdf('cropped.ai', { CropBox: [20, 0, 120, 60] }, { MediaBox: [0, 0, 50, 30], UserUnit: 2 }, {}),
    writePdf('one more.pdf', { CropBox: [0, 0, 100, 60] }),
    join(folder, 'missing.pdf'),
    // Either would outvote the others. One of our readers doesn't believe the second.
    miscounted('miscounted.pdf', 12),
    miscounted('unbelievable.pdf', 99),
  ];
  const excluded = [{ reason: 'page_count_mismatch' }, { reason: 'pdfium_open_failed' }];
  const result = await makeSheet('홍길동_1234', inputs);
  expect(result).toEqual({
    ok: true,
    page_size_pt: [100, 60],
    size_source: { choice: { mm: [35, 21], pages: 3, rule: null, tie: [] }, excluded, unreadable: 1 },
  });
  const { pdf, text, lines, size } = readSheet();
  expect(size).toEqual([100, 60]);
  expect(text).toBe('홍길동_1234');
  expect(colorsSet(pdf)).toEqual(['0 g']);
  const [left, top, right, bottom] = lines[0]!;
  // Equal margins make left + right the width: on 100 points, 20 and 80 add up to 100.
  expect(Math.abs(left + right - size[0])).toBeLessThan(1);
  expect(top).toBeGreaterThan(0);
  expect(bottom).toBeLessThan(size[1] / 3);
  expect([pdf.getMetaData('info:Producer'), pdf.getMetaData('info:Creator')]).toEqual(['Shop 1.0', 'Shop 1.0']);
  expect(readFileSync(output, 'latin1')).toContain('<pdf:Producer>Shop 1.0</pdf:Producer>');
});

test('a long title wraps, and Japanese characters come from a Japanese font', async () => {
  const title =
    '𠮷田凪咲_5678 / 묶음: 명함 양면 · 스티커 원형 50mm · 名刺とアクリルキーホルダーとステッカーの詰め合わせセット';
  await makeSheet(title, [writePdf('card.pdf', {})]);
  const { pdf, text, lines, size } = readSheet();
  expect(lines.length).toBeGreaterThan(1);
  expect(text).toBe(title.replace(/\s/g, ''));
  for (const box of lines) {
    expect(Math.min(...box)).toBeGreaterThan(0);
    expect(box[2]).toBeLessThan(size[0]);
    expect(box[3]).toBeLessThan(size[1]);
  }
  const fonts: string[] = [];
  pdf
    .findPage(0)
    .get('Resources', 'Font')
    .forEach((font) => {
      fonts.push(
        font
          .get('BaseFont')
          .asName()
          .replace(/^[A-Z]{6}\+/, 'subset of '),
      );
      expect(font.get('DescendantFonts', 0, 'FontDescriptor', 'FontFile2').isStream()).toBe(true);
    });
  // Sorted, since the order in the resource dictionary doesn't matter. A prefix of six capitals
  // marks a subset.
  expect(fonts.sort()).toEqual(['subset of NotoSansJP-Bold', 'subset of NotoSansKR-Bold']);
  // The limit guards against embedding whole fonts.
  expect(readFileSync(output).length).toBeLessThan(50_000);
});

test('a cover sheet that is there stays, and a failure leaves nothing', async () => {
  writeFileSync(output, 'the first');
  expect(await makeSheet('홍길동_1234', [])).toEqual({ ok: true, skipped: true });
  expect(readFileSync(output, 'utf8')).toBe('the first');
  const before = readdirSync(folder);
  // A path below a plain file can't be written, and the unchanged listing shows that no
  // half-written file stays beside it.
  const inFile = join(output, 'sheet.pdf');
  expect(await makeSheet('홍길동_1234', [], inFile)).toMatchObject({ ok: false });
  expect(existsSync(inFile)).toBe(false);
  expect(readdirSync(folder)).toEqual(before);
});
