/*
 * Runs the impose command on small books and judges its answer, the layout file and the colours on
 * the printed sheets. `save` writes a book into the folder of the current test, and `impose` runs
 * the command there and reads back what it left. `bookOf` builds books from sizes in millimetres
 * for the table of warnings at the end. Several runs within one test share the folder and its
 * output path.
 */
import { existsSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join, resolve } from 'node:path';
import { beforeEach, expect, onTestFinished, test } from 'vitest';
import { toEnginePreset } from '../../app/shared/impose/enginePreset.ts';
import type { ImposeAnswer, ImposeLayout, ImposeRequest, PageChoice } from '../../app/shared/impose/imposeCommand.ts';
import { perMM } from '../../app/shared/units.ts';
import * as mupdf from '../pdf/mupdf.ts';
import { colorsOf } from '../testing/colorsOf.ts';
import { SmallPdf } from '../testing/SmallPdf.ts';
import { run } from './impose.ts';

const font_path = resolve('node_modules/@expo-google-fonts/noto-sans-kr/400Regular/NotoSansKR_400Regular.ttf');
const silent = () => undefined;

let folder: string;
// Registers the removal together with the folder, so it is deleted after each test, and after each
// row of a table, even when that fails.
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'impose-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
});

interface Imposed extends ImposeAnswer {
  layout: ImposeLayout;
  /** Nothing after a stop. */
  pdf?: mupdf.PDFDocument;
}

/**
 * `more` is spread last and may replace anything, including the preset made from the second
 * argument. The layout is read in every case, so a run that stops has to write one too.
 */
async function impose(input: string, preset: object, more: Partial<ImposeRequest> = {}): Promise<Imposed> {
  const [output, layout_path] = [join(folder, 'output.pdf'), join(folder, 'layout.json')];
  const request = { input, output, layout_path, preset: toEnginePreset(preset), choices: {}, font_path, ...more };
  const answer = (await run({ type: 'impose', file_label: 'book', ...request }, silent)) as ImposeAnswer;
  // The answer names an output exactly when the file exists.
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

/** Red at the top left, blue at the top right and black around; 100 × 150 points with a bleed of 10. */
const LOOK = '0 g 0 0 120 170 re f 1 g 10 10 100 150 re f 1 0 0 rg 10 135 25 25 re f 0 0 1 rg 85 135 25 25 re f';

test('pages that look alike do so on the sheets, whatever their boxes say; the window finds all page objects at the end', async () => {
  const book = new SmallPdf();
  // Four ways to say the same page: plainly, lying on its side with a turn of 90, with an origin
  // away from zero, and at half size with a doubled unit. Each matrix makes up for its boxes, so
  // the look stays equal.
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
  // A bleed of 10 points is about 3.5 mm: 2 mm outside the cell is still black, 5 mm outside is
  // blank. The coloured squares measure 8.8 mm, so 4 mm inwards meets them.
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
  // Latin-1 gives one character per byte, so compressed data does no harm to the search. The last
  // stream has to end before the first page object, and the `\b` keeps `/Pages` from counting as
  // one.
  const file = readFileSync(join(folder, 'output.pdf'), 'latin1');
  expect(file.lastIndexOf('stream')).toBeLessThan(file.search(/\/Type ?\/Page\b/));
});

test('comments are printed or left out, and layers show what the book prints', async () => {
  const book = new SmallPdf();
  const stamp = book.stream('/Subtype/Form/BBox[0 0 9 9]', '1 0 0 rg 0 0 9 9 re f');
  const note = (entries: string) => `<</Type/Annot${entries}>>`;
  // The layer is off for print, and its zoom rule concerns the view only. Its black rectangle
  // covers the page if it is printed by mistake.
  const layer = book.add('<</Type/OCG/Name(Proof)/Usage<</Print<</PrintState/OFF>>/Zoom<</min 2>>>>>>');
  const rule = (event: string, use: string) => `<</Event/${event}/Category[/${use}]/OCGs[${layer}]>>`;
  book.root = `/OCProperties<</OCGs[${layer}]/D<</AS[${rule('Print', 'Print')}${rule('View', 'Zoom')}]>>>>`;
  const page = {
    content: '/OC /Proof BDC 0 0 600 600 re f EMC',
    resources: `/Properties<</Proof ${layer}>>`,
    more: `/Annots[${[
      note(`/Subtype/Stamp/F 4/Rect[20 20 100 100]/AP<</N ${stamp}>>`),
      note('/Subtype/Square/F 4/Rect[20 120 100 200]/IC[0 0 1]'), // How it looks is left to the reader.
      note('/Subtype/Text/F 4/Rect[120 120 200 200]/Contents(Ask again)'), // Has a sign on the screen only.
      note('/Subtype/Watermark/F 4/Rect[0 0 9 9]'),
      note(`/Subtype/Stamp/F 0/Rect[120 20 200 100]/AP<</N ${stamp}>>`),
    ].join('')}]`,
  };
  // The second page has the same comments but is skipped, so the counts below are those of page 1
  // alone.
  book.page(page).page({ ...page, size: [300, 300] });
  const choices: Record<string, PageChoice> = { 2: 'skip' };
  const preset = { method: 'perfect', sheet: { w: 320, h: 220 } };
  const colors = async (annots: 'merge' | 'drop') => {
    const changed = { preset: toEnginePreset(preset, { annots }), choices };
    const { layout, pdf, warnings } = await impose(save(book), preset, changed);
    const { x, y, h } = layout.sheets[0]!.cells[1]!;
    const color = colorsOf(pdf!);
    // Measured from the lower left of the cell, 20 mm is about 57 points and 55 mm about 156. The
    // order is thus the printed stamp, the stamp without the print flag, the square and the note.
    const places = [20, 55].flatMap((up) => [color(x + 20, y + h - up), color(x + 55, y + h - up)]);
    // Other warnings about the book are of no concern here.
    return { places, warnings: warnings.filter(({ code }) => /^(annot|layer)/.test(code)) };
  };

  const merged = await colors('merge');
  // White, not black, beside the stamp and the square also shows that the layer stayed off.
  expect(merged.places).toEqual(['red', 'white', 'blue', 'white']);
  expect(merged.warnings).toMatchObject([
    { code: 'annotations_dropped', level: 'review', pages: [1], values: { no_appearance: 1, failed: 0 }, faces: [0] },
    { code: 'annots_merged', values: { count: 2, kinds: { Stamp: 1, Square: 1 }, white: 0, choice: 'merge' } },
    { code: 'annotations_noprint', level: 'info', values: { count: 1 } },
    { code: 'layers_differ', level: 'review' },
    { code: 'layers_print_state', level: 'review' },
  ]);
  // The two comments are still counted when they are dropped, so the warning tells what the choice
  // left out.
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
  // Opened and saved again only to be encrypted, so that it needs a password.
  const locked = mupdf.Document.openDocument(book.bytes(), 'application/pdf') as mupdf.PDFDocument;
  const password = locked.saveToBuffer('encrypt=aes-256,user-password=book,owner-password=owner').asUint8Array();
  const whole = book.bytes();
  const lostPage = new SmallPdf().page();
  // Lists a page whose object does not exist.
  lostPage.kids.push('99 0 R');
  for (const [reason, content] of [
    ['password', password],
    ['damaged', whole.subarray(0, whole.length / 2)],
    ['damaged', book.bytes(3)],
    ['damaged', lostPage.bytes()],
    ['no_pages', new SmallPdf().bytes()],
    ['missing', null],
  ] as const) {
    const file = join(folder, `${reason}.pdf`);
    // For 'missing' no file is written at all.
    if (content) writeFileSync(file, content);
    const { layout, stops } = await impose(file, {});
    // The stop concerns the whole file, so it names no page and offers no choices.
    expect(stops).toEqual([{ code: 'open_failed', page: null, options: [], values: { reason } }]);
    expect(layout).toMatchObject({ sheets: [], stats: { sheets: 0 }, stops });
  }

  const input = save(book);
  const stopped = await impose(input, { method: 'saddle', sheet: { w: 320, h: 220 } });
  // Only the fourth page lies on its side, so it alone needs a decision.
  expect(stopped.stops).toMatchObject([{ page: 4, faces: [0] }]);
  // The layout is worked out in spite of the stop; only the output is held back.
  expect(stopped.layout.stats.sheets).toBe(1);
  // Stands for what a run that was killed left behind. The next run that goes through has to clear
  // it away.
  const killed = join(folder, 'output.pdf.99.tmp');
  writeFileSync(killed, 'half of the sheets');
  // Answers the stop with the first option that it offered itself.
  const choices: Record<string, PageChoice> = { 4: stopped.stops[0]!.options[0] as PageChoice };
  const { stops } = await impose(input, { method: 'saddle', sheet: { w: 320, h: 220 } }, { choices });
  expect(stops).toEqual([]);
  expect(existsSync(killed)).toBe(false);

  // With `no_output` the command only answers what it detected, and the folder has to look the
  // same afterwards.
  const sizes = { no_output: true, input, preset: toEnginePreset({}), choices: {}, font_path, file_label: '' } as const;
  const before = readdirSync(folder);
  expect(await run({ type: 'impose', ...sizes }, silent)).toMatchObject({ detect: { base: { size: 'A5' } } });
  expect(readdirSync(folder)).toEqual(before);
});

/** Of these sizes in millimetres, with a trim box where there is something `around` it. */
function bookOf(sizes: readonly (readonly [number, number])[], around = 0, more = ''): SmallPdf {
  const book = new SmallPdf();
  for (const size of sizes) {
    // Lengths become points and the edge is added on both sides: A5 with 3 mm around makes a page
    // of 154 by 216 mm.
    const [width, height, edge] = [...size, around].map((length) => length * perMM) as [number, number, number];
    const trim = around ? `/TrimBox[${edge} ${edge} ${edge + width} ${edge + height}]` : '';
    book.page({ size: [width + 2 * edge, height + 2 * edge], more: trim + more });
  }
  return book;
}

const A5 = [148, 210] as const;
const FOUR = [A5, A5, A5, A5];
/**
 * 296 by 210 is exactly two A5 pages side by side, which leaves no room for outer bleed or marks.
 */
const [stitched, tight] = [{ method: 'saddle' }, { sheet: { w: 296, h: 210 } }];
/**
 * With 15 mm around, A5 is trimmed from 15 to 163 and from 15 to 225. This box lies 3 mm outside
 * that on each side, so the page states a modest bleed and the warning of the row before falls
 * away.
 */
const BLEED_BOX = `/BleedBox[${[12, 12, 166, 228].map((side) => side * perMM).join(' ')}]`;

// Each row names every code expected, in order, so an empty list means that the book passes
// without a word. Rows differ from a harmless book in one respect, such as a sheet 290 mm wide
// where two A5 pages need 296, or a limit of 3 pages for a book of 4.
test.each<
  [
    codes: string[],
    book: SmallPdf,
    preset: object,
    changes?: Parameters<typeof toEnginePreset>[1],
    choices?: Record<string, PageChoice>,
  ]
>([
  [[], bookOf(FOUR, 3), {}],
  [['outer_bleed_cut', 'outer_bleed_cut', 'marks_no_room'], bookOf(FOUR, 3), tight],
  [['bleed_limited'], bookOf(FOUR, 15), {}],
  [[], bookOf(FOUR, 15, BLEED_BOX), {}],
  [[], bookOf(FOUR, 0, '/TrimBox[0 0 0 0]'), {}],
  [['detect_fallback'], bookOf([[151, 163]]), {}],
  [['size_mismatch'], bookOf(FOUR), { trim: { auto: false } }],
  [['saddle_too_many'], bookOf(FOUR, 3), { ...stitched, saddle: { maxPages: 3 } }],
  [['creep_bleed'], bookOf([...FOUR, A5]), { ...stitched, saddle: { creep: { enabled: true } } }],
  [['sheet_rotated'], bookOf(FOUR, 3), {}, { sheetRotated: true }],
  [['choice_applied'], bookOf([...FOUR, [210, 148]]), {}, {}, { 5: 'rotate90' }],
  [['mixed_landscape', 'mixed_smaller', 'mixed_larger'], bookOf([...FOUR, [210, 148], [105, 148], [210, 297]]), {}],
  [['sheet_too_small'], bookOf(FOUR), { sheet: { w: 290, h: 220 } }],
  [['no_pages'], bookOf([A5]), {}, {}, { 1: 'skip' }],
])('sizes have their say: %o', async (codes, book, preset, changes, choices = {}) => {
  // The preset goes in through the third argument, because `impose` itself passes no changes to
  // `toEnginePreset`.
  const { stops, warnings } = await impose(save(book), {}, { preset: toEnginePreset(preset, changes), choices });
  // Stops come before warnings in the compared list.
  expect([...stops, ...warnings].map(({ code }) => code)).toEqual(codes);
});
