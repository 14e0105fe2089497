import { existsSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join, resolve } from 'node:path';
import { beforeEach, expect, onTestFinished, test } from 'vitest';
import { toEnginePreset } from '../../app/shared/impose/enginePreset.ts';
import type { ImposeAnswer, ImposeLayout, ImposeRequest, PageChoice } from '../../app/shared/impose/imposeCommand.ts';
import { perMM } from '../../app/shared/units.ts';
import * as mupdf from '../pdf/mupdf.ts';
import { colorsOf } from '../testing/colorsOf.ts';
import { foldSheets, type PrintedPage } from '../testing/foldSheets.ts';
import { SmallPdf } from '../testing/SmallPdf.ts';
import { run } from './impose.ts';
import { run as makeSample } from './impose_sample.ts';

const font_path = resolve('node_modules/@expo-google-fonts/noto-sans-kr/400Regular/NotoSansKR_400Regular.ttf');
const silent = () => undefined;

let folder: string;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'impose-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
});

interface Imposed extends ImposeAnswer {
  layout: ImposeLayout;
  /** Nothing after a stop. */
  pdf?: mupdf.PDFDocument;
}

async function impose(input: string, preset: object, more: Partial<ImposeRequest> = {}): Promise<Imposed> {
  const [output, layout_path] = [join(folder, 'output.pdf'), join(folder, 'layout.json')];
  const request = { input, output, layout_path, preset: toEnginePreset(preset), choices: {}, font_path, ...more };
  const answer = (await run({ type: 'impose', file_label: 'book', ...request }, silent)) as ImposeAnswer;
  expect(answer.output).toBe(existsSync(output) ? output : undefined);
  return {
    ...answer,
    layout: JSON.parse(readFileSync(layout_path, 'utf8')),
    ...(answer.output && {
      pdf: mupdf.Document.openDocument(readFileSync(output), 'application/pdf') as mupdf.PDFDocument,
    }),
  };
}

function save(pdf: SmallPdf, name = 'input.pdf'): string {
  writeFileSync(join(folder, name), pdf.bytes());
  return join(folder, name);
}

/** The large numbers of the sample book, as they stand on a sheet. */
function readNumbers(page: mupdf.Page): PrintedPage[] {
  const numbers: { text: string; left: number[]; right: number[] }[] = [];
  page.toStructuredText('').walk({
    onChar(digit, _origin, _font, size, [x1, y1, x2, y2, x3, y3, x4, y4]) {
      if (size < 50) return;
      const before = numbers.at(-1);
      const isNext = before && Math.hypot(before.right[0]! - x1, before.right[1]! - y1) < 1;
      if (isNext) before.text += digit;
      else numbers.push({ text: digit, left: [x1, y1, x3, y3], right: [] });
      numbers.at(-1)!.right = [x2, y2, x4, y4];
    },
  });
  return numbers.map(({ text, left: [x1 = 0, y1 = 0, x3 = 0, y3 = 0], right: [x2 = 0, y2 = 0, x4 = 0, y4 = 0] }) => ({
    page: Number(text),
    x: (x1 + x2 + x3 + x4) / 4 / perMM,
    y: (y1 + y2 + y3 + y4) / 4 / perMM,
    head: (Math.round((Math.atan2(x1 - x3, y3 - y1) * 180) / Math.PI) + 360) % 360,
  }));
}

test.each([
  [4, { method: 'perfect', rotate1: true }],
  [13, { method: 'perfect', flipAxis: 'horizontal' }],
  [8, { method: 'saddle', saddle: { duplicate: true, creep: { enabled: true } } }],
  [30, { method: 'saddle', flipAxis: 'horizontal' }],
  [64, { method: 'cutstack', rotate1: true, cutstack: { auto: false, cols: 3, rows: 2 } }],
  [200, { method: 'cutstack', duplex: false }],
])('%i pages come out of the printed sheets in order: %o', async (pages, preset) => {
  const sample = { trim_w: 105, trim_h: 148, bleed: 3, pages, cache_dir: folder, font_path };
  const { output: book } = (await makeSample({ type: 'impose_sample', ...sample }, silent))!;
  const { layout, pdf } = await impose(book, { sheet: { w: 640, h: 450 }, numbers: { enabled: true }, ...preset });
  const faces = layout.sheets.map((_, at) => readNumbers(pdf!.loadPage(at)));
  for (const read of foldSheets(faces, layout)) {
    expect(read.filter((page) => page !== null)).toEqual(Array.from({ length: pages }, (_, at) => at + 1));
  }
});

/** Red at the top left, blue at the top right and black around; 100 × 150 points with a bleed of 10. */
const LOOK = '0 g 0 0 120 170 re f 1 g 10 10 100 150 re f 1 0 0 rg 10 135 25 25 re f 0 0 1 rg 85 135 25 25 re f';

test('pages that look alike do so on the sheets, whatever their boxes say; the window finds all page objects at the end', async () => {
  const book = new SmallPdf();
  for (const [matrix, boxes] of [
    ['1 0 0 1 0 0', '/MediaBox[0 0 120 170]/TrimBox[10 10 110 160]'],
    ['0 1 -1 0 170 0', '/MediaBox[0 0 170 120]/TrimBox[10 10 160 110]/Rotate 90'],
    ['1 0 0 1 -50 30', '/MediaBox[-50 30 70 200]/TrimBox[-40 40 60 190]/CropBox[-40 40 60 190]'],
    ['.5 0 0 .5 0 0', '/MediaBox[0 0 60 85]/TrimBox[5 5 55 80]/UserUnit 2'],
  ]) {
    const content = book.stream('', `${matrix} cm ${LOOK}`);
    book.kids.push(book.add(`<</Type/Page/Parent 2 0 R${boxes}/Contents ${content}>>`));
  }
  const marks = { crop: false, bleed: false, fileName: false };
  const { layout, pdf } = await impose(save(book), {
    method: 'perfect',
    duplex: false,
    marks,
    sheet: { w: 100, h: 80 },
  });

  const { x, y, w, h } = layout.sheets[0]!.cells[1]!;
  const places = [
    [x + w + 2, y - 2], // Bleed,
    [x + w + 5, y + 9], // behind which nothing is printed any more.
    [x + w - 4, y + 4],
    [x + 4, y + 4],
    [x + 4, y + h - 4],
  ] as const;
  for (const at of layout.sheets.keys()) {
    const color = colorsOf(pdf!, at);
    expect(places.map((place) => color(...place))).toEqual(['black', 'white', 'blue', 'red', 'white']);
  }
  const file = readFileSync(join(folder, 'output.pdf'), 'latin1');
  expect(file.lastIndexOf('stream')).toBeLessThan(file.search(/\/Type ?\/Page\b/));
});

test('comments are printed or left out, and layers show what the book prints', async () => {
  const book = new SmallPdf();
  const stamp = book.stream('/Subtype/Form/BBox[0 0 9 9]', '1 0 0 rg 0 0 9 9 re f');
  const note = (entries: string) => `<</Type/Annot${entries}>>`;
  const layer = book.add('<</Type/OCG/Name(Proof)/Usage<</Print<</PrintState/OFF>>/Zoom<</min 2>>>>>>');
  const rule = (event: string, use: string) => `<</Event/${event}/Category[/${use}]/OCGs[${layer}]>>`;
  book.root = `/OCProperties<</OCGs[${layer}]/D<</AS[${rule('Print', 'Print')}${rule('View', 'Zoom')}]>>>>`;
  book.page({
    content: '/OC /Proof BDC 0 0 600 600 re f EMC',
    resources: `/Properties<</Proof ${layer}>>`,
    more: `/Annots[${[
      note(`/Subtype/Stamp/F 4/Rect[20 20 100 100]/AP<</N ${stamp}>>`),
      note('/Subtype/Square/F 4/Rect[20 120 100 200]/IC[0 0 1]'), // How it looks is left to the reader.
      note('/Subtype/Watermark/F 4/Rect[0 0 9 9]'),
      note(`/Subtype/Stamp/F 0/Rect[120 20 200 100]/AP<</N ${stamp}>>`),
    ].join('')}]`,
  });
  const preset = { method: 'perfect', sheet: { w: 320, h: 220 } };
  const colors = async (annots: 'merge' | 'drop') => {
    const { layout, pdf, warnings } = await impose(save(book), preset, { preset: toEnginePreset(preset, { annots }) });
    const { x, y, h } = layout.sheets[0]!.cells[1]!;
    const color = colorsOf(pdf!);
    const places = [20, 55].flatMap((up) => [color(x + 20, y + h - up), color(x + 55, y + h - up)]);
    return { places, warnings: warnings.filter(({ code }) => /^(annot|layer)/.test(code)) };
  };

  const merged = await colors('merge');
  expect(merged.places).toEqual(['red', 'white', 'blue', 'white']);
  expect(merged.warnings).toMatchObject([
    { code: 'annotations_dropped', level: 'review', pages: [1], values: { no_appearance: 1, failed: 0 }, faces: [0] },
    { code: 'annots_merged', values: { count: 2, kinds: { Stamp: 1, Square: 1 }, white: 0, choice: 'merge' } },
    { code: 'annotations_noprint', level: 'info', values: { count: 1 } },
    { code: 'layers_differ', level: 'review' },
    { code: 'layers_print_state', level: 'review' },
  ]);
  const dropped = await colors('drop');
  expect(dropped.places).toEqual(Array(4).fill('white'));
  expect(dropped.warnings[0]).toMatchObject({ code: 'annots_merged', values: { count: 2, choice: 'drop' } });
});

test('what cannot be opened, and pages that need a decision, stop the run with a layout and no output', async () => {
  const book = new SmallPdf()
    .page()
    .page()
    .page()
    .page({ size: [842, 595] });
  const locked = mupdf.Document.openDocument(book.bytes(), 'application/pdf') as mupdf.PDFDocument;
  const password = locked.saveToBuffer('encrypt=aes-256,user-password=book,owner-password=owner').asUint8Array();
  const whole = book.bytes();
  const files = { password, damaged: whole.subarray(0, whole.length / 2), no_pages: new SmallPdf().bytes() };
  for (const [reason, content] of Object.entries(files)) writeFileSync(join(folder, `${reason}.pdf`), content);
  for (const reason of [...Object.keys(files), 'missing']) {
    const { layout, stops } = await impose(join(folder, `${reason}.pdf`), {});
    expect(stops).toEqual([{ code: 'open_failed', page: null, options: [], values: { reason } }]);
    expect(layout).toMatchObject({ sheets: [], stats: { sheets: 0 }, stops });
  }

  const input = save(book);
  const stopped = await impose(input, { method: 'saddle', sheet: { w: 320, h: 220 } });
  expect(stopped.stops).toMatchObject([{ page: 4, faces: [0] }]);
  expect(stopped.layout.stats.sheets).toBe(1);
  const choices: Record<string, PageChoice> = { 4: stopped.stops[0]!.options[0] as PageChoice };
  const { stops } = await impose(input, { method: 'saddle', sheet: { w: 320, h: 220 } }, { choices });
  expect(stops).toEqual([]);

  const sizes = { no_output: true, input, preset: toEnginePreset({}), choices: {}, font_path, file_label: '' } as const;
  const before = readdirSync(folder);
  expect(await run({ type: 'impose', ...sizes }, silent)).toMatchObject({ detect: { base: { size: 'A5' } } });
  expect(readdirSync(folder)).toEqual(before);
});
