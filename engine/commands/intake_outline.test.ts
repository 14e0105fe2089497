/*
 * Runs `intake_outline` on small PDFs and checks both its answer and the file that it leaves.
 * `writePages` creates `input`, `outline` turns it into `output`, and `textLeft` and `difference`
 * read the result back. The paths are shared and renewed before each test, so a test that outlines
 * a file has to write it first. One test starts the built engine as a process of its own and reads
 * the messages that it prints.
 */
import { execFile } from 'node:child_process';
import { mkdtempSync, readdirSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { createRequire } from 'node:module';
import { tmpdir } from 'node:os';
import { basename, extname, join } from 'node:path';
import { promisify } from 'node:util';
import { beforeEach, expect, onTestFinished, test } from 'vitest';
import { readReply } from '../../app/shared/engineCommands.ts';
import { addStream } from '../pdf/changeStreams.ts';
import * as mupdf from '../pdf/mupdf.ts';
import { withPdf } from '../pdf/openPdf.ts';
import { comparePages } from '../rewrite/comparePages.ts';
import { run } from './intake_outline.ts';

let folder: string;
let input: string;
let output: string;

// A folder per test, removed whether the test passes or fails. As nothing else writes there, tests
// can list the folder to prove that no half-finished file remains.
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'outlines-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  input = join(folder, 'input.pdf');
  output = join(folder, 'output.pdf');
});

/**
 * `rules` is spread last, so a test can replace the 60 seconds. Without `max_pages` the command
 * applies its own limit.
 */
const outline = (rules: { deadline_s?: number; max_pages?: number } = {}) =>
  run({ type: 'intake_outline', input, output, deadline_s: 60, gate_workers: 1, ...rules }, () => undefined);

/**
 * Finds font files in the installed packages from this module's place, whatever the working
 * directory is.
 */
const { resolve } = createRequire(import.meta.url);
const load = (file: string) => new mupdf.Font(basename(file, extname(file)), readFileSync(resolve(file)));

/** Pages of 200 × 100 points. The fonts: `K` Korean, `J` Japanese, `T` and `F` Latin, and `M` that the file lacks. */
function writePages(
  pages: readonly string[],
  more: (pdf: mupdf.PDFDocument, fonts: Record<string, mupdf.PDFObject>) => object = () => ({}),
): void {
  const pdf = new mupdf.PDFDocument();
  const korean = load('@expo-google-fonts/noto-sans-kr/400Regular/NotoSansKR_400Regular.ttf');
  const japanese = load('@expo-google-fonts/noto-sans-jp/400Regular/NotoSansJP_400Regular.ttf');
  // Fonts added with `addFont` are addressed by glyph number in two bytes, so each letter becomes
  // four hex digits: glyph 300 is written as `012c`. The ignored first argument is the whole match
  // that `replace` passes along.
  const inHex = (font: mupdf.Font) => (_: string, text: string) =>
    `<${Array.from(text, (letter) => font.encodeCharacter(letter).toString(16).padStart(4, '0')).join('')}>`;
  const fonts = {
    K: pdf.addFont(korean),
    J: pdf.addFont(japanese),
    T: pdf.addSimpleFont(load('pdfjs-dist/standard_fonts/LiberationSans-Regular.ttf')),
    F: pdf.addSimpleFont(load('pdfjs-dist/standard_fonts/FoxitSerif.pfb')),
    M: pdf.addSimpleFont(new mupdf.Font('Times-Roman')),
  };
  // `more` receives the font dictionary itself, before a page uses it. A test can thus add a font
  // to it, as is done below with `B`, while the returned object adds other kinds of resources
  // beside `Font`.
  const resources = { Font: fonts, ...more(pdf, fonts) };
  for (const page of pages) {
    const content = page.replace(/K"([^"]+)"/g, inHex(korean)).replace(/J"([^"]+)"/g, inHex(japanese));
    // -1 appends, so the pages keep the order of the array.
    pdf.insertPage(-1, pdf.addPage([0, 0, 200, 100], 0, resources as never, content));
  }
  // Has to come after the pages, as their content decides which glyphs the embedded fonts keep.
  pdf.subsetFonts();
  writeFileSync(input, pdf.saveToBuffer('compress').asUint8Array());
}

/** What a page still has of its text. */
function textLeft(page: number): { text: string; hasFonts: boolean } {
  // Pages count from 1 here, but from 0 in `loadPage`. Text and fonts are looked at separately,
  // because a page could lose its letters and still list their fonts.
  return withPdf(output, (pdf) => {
    const loaded = pdf.loadPage(page - 1);
    const text = loaded.toStructuredText('').asText().trim();
    return { text, hasFonts: loaded.getObject().get('Resources', 'Font').isDictionary() };
  });
}

/** Mean difference of all pages, as drawn by the reader that did not compare them already. */
function difference(): number {
  const means: number[] = [];
  comparePages({ former: input, revised: output }, [1], ({ mean, over }) => means.push(mean + over), { finer: 6 });
  return Math.max(...means);
}

/**
 * The box is as large as the page, so it cuts nothing off, and `dictionary` can replace either
 * default.
 */
const form = (pdf: mupdf.PDFDocument, content: string, dictionary: object) =>
  addStream(pdf, content, { Subtype: 'Form', BBox: [0, 0, 200, 100], ...dictionary });

// Every row is the content of one page. In the second, `4 1 (e f) "` sets word and letter spacing
// before it draws, and -900 moves `h` to the right by 0.9 × 18 × 0.8 = 12.96 points. `60 5 TD`
// also sets the leading to -5, so that the `T*` after it goes up by 5 points instead of down. In
// the last row `5 Tc` outlives its empty text object and applies within the forms.
test.each<[what: string, content: string]>([
  [
    'fonts of all kinds',
    'BT /K 20 Tf 10 70 Td K"한글 꿈" Tj /J 20 Tf 0 -30 Td J"日本語の" Tj /T 20 Tf 0 -25 Td (Lat) Tj /F 20 Tf (fit) Tj ET',
  ],
  [
    'spaces, widths and lines',
    `BT /F 18 Tf 3 Tc 9 Tw 80 Tz 4 Ts 10 75 Td (a b) Tj 24 TL (c d) ' 4 1 (e f) " [(g) -900 (h)] TJ 0 Ts 60 5 TD (i) Tj T* (j) Tj ET`,
  ],
  ['turned and mirrored letters', 'BT /T 30 Tf 0.7 0.7 -0.7 0.7 60 20 Tm (Up) Tj -1 0 0 1 180 30 Tm (Back) Tj ET'],
  ['lines around letters', '2 w 1 0 0 RG 0 0 1 rg BT /T 40 Tf 1 Tr 10 55 Td (Aa) Tj 2 Tr 60 0 Td (Bb) Tj ET'],
  [
    'letters that cut off, and invisible ones',
    'q BT /T 60 Tf 7 Tr 10 30 Td (Cut) Tj ET 0 1 0 rg 0 0 200 50 re f Q BT /T 20 Tf 3 Tr (No) Tj ET',
  ],
  [
    'patterns and transparency',
    '/Pattern cs /P scn BT /T 60 Tf 10 45 Td (ABC) Tj ET /G gs 1 0 0 rg BT /F 60 Tf 10 10 Td (ABC) Tj ET',
  ],
  ['forms within forms, in the state of the page', '1 0 0 rg BT 5 Tc ET /Outer Do'],
])('%s become paths that print alike', async (_, content) => {
  // All rows get the same resources, whether they name them or not. The outer form scales by 0.8,
  // so the inner letters of 30 points are drawn at 24 and their paths must follow that scale.
  writePages([content], (pdf, Font) => {
    const inner = form(pdf, 'BT /T 30 Tf 10 50 Td (Inner) Tj ET', { Resources: { Font } });
    const tile = { PatternType: 1, PaintType: 1, TilingType: 1, BBox: [0, 0, 20, 20], XStep: 20, YStep: 20 };
    return {
      XObject: { Outer: form(pdf, 'q 0.8 0 0 0.8 0 0 cm /Inner Do Q', { Resources: { XObject: { Inner: inner } } }) },
      Pattern: { P: addStream(pdf, 'BT /T 40 Tf (o) Tj ET', { ...tile, Resources: { Font } }) },
      ExtGState: { G: { ca: 0.5 } },
    };
  });
  expect(await outline()).toMatchObject({ status: 'created', text_pages: 1, outlined: 1, kept: {} });
  expect(textLeft(1)).toEqual({ text: '', hasFonts: false });
  // Not zero, since a path need not give exactly the same edge pixels as the letter it replaces.
  expect(difference()).toBeLessThan(0.6);
});

test('a page keeps its text where a press would take other letters, and all others get paths', async () => {
  const text = 'BT /T 20 Tf 10 50 Td (All) Tj ET';
  // Page 2 draws letters in the font that is not embedded, page 3 just spaces in it, which have no
  // shape to lose. Page 4 has no text. Page 5 gets the font from a graphics state rather than from
  // `Tf`, so looking at `Tf` alone would miss it.
  writePages(
    [
      text,
      `${text} BT /M 20 Tf 60 50 Td (Gone) Tj ET`,
      `${text} BT /M 20 Tf 60 50 Td (  ) Tj ET`,
      '0 0 9 9 re f',
      `${text} /WithFont gs BT 60 50 Td (Gone) Tj ET`,
    ],
    (_, Font) => ({ ExtGState: { WithFont: { Font: [Font['M'], 20] } } }),
  );
  const before = readFileSync(input);
  // Four of five pages have text. Pages 1 and 3 are outlined, 2 and 5 are left, and one page left
  // is enough to make the status `partial`.
  expect(await outline()).toMatchObject({
    status: 'partial',
    pages: 5,
    text_pages: 4,
    outlined: 2,
    text_left_pages: 2,
    kept: { 'font not embedded': 2 },
    kept_pages: [2, 5].map((page) => ({ page, reason: 'font not embedded' })),
  });
  // `All` is still text on pages 2 and 5 although its own font is embedded: a page is outlined as
  // a whole or not at all.
  expect([1, 2, 3, 5].map((page) => textLeft(page).text)).toEqual(['', 'All\nGone', '', 'All\nGone']);
  expect(readFileSync(input).equals(before)).toBe(true);
  // No temporary file stays beside the copy.
  expect(readdirSync(folder).sort()).toEqual(['input.pdf', 'output.pdf']);
});

test('a page on which two readers see different letters returns to what it had', async () => {
  const text = 'BT /T 20 Tf 10 50 Td (All) Tj ET';
  writePages([text, `${text} BT /B 40 Tf 60 50 Td (QRag) Tj ET`], (pdf, Font) => {
    // Both take a font of their own for one that they cannot read.
    const broken = pdf.addStream('no font', {});
    // The font program is the text `no font`, so a reader has to substitute something for it. The
    // file does embed a program, however, so the reason `font not embedded` does not apply and the
    // difference shows up in the comparison.
    const descriptor = { Type: 'FontDescriptor', FontName: 'Broken', Flags: 32, FontFile3: broken };
    Font['B'] = pdf.addObject({ Type: 'Font', Subtype: 'Type1', BaseFont: 'Broken', FontDescriptor: descriptor });
    return {};
  });
  // Page 1 counts as outlined; page 2 is kept with the reason `gate`.
  expect(await outline()).toMatchObject({ status: 'partial', outlined: 1, kept: { gate: 1 }, gate_hires_checked: 1 });
  withPdf(output, (pdf) => {
    // The second page, as `findPage` counts from 0. It must have its old text operators again, and
    // no entry that mentions `Former`.
    const page = pdf.findPage(1);
    expect(page.get('Contents').readStream().asString()).toContain('(QRag) Tj');
    expect(page.toString(true)).not.toContain('Former');
  });
});

test('no copy is made where there is nothing to do, no time, or no way to read the file', async () => {
  writePages(['0 0 9 9 re f', 'BT /T 9 Tf (a) Tj ET']);
  expect(await outline({ max_pages: 1 })).toMatchObject({
    status: 'skipped',
    code: 'too_many_pages',
    pages: 2,
    max_pages: 1,
  });
  expect(await outline({ deadline_s: 0 })).toMatchObject({ status: 'failed', code: 'timeout' });
  // Forms without letters, one of them drawn repeatedly: looking into forms must not take them for
  // text.
  writePages(['/Logo Do', '/Logo Do /Logo Do'], (pdf) => ({ XObject: { Logo: form(pdf, '0 0 9 9 re f', {}) } }));
  expect(await outline()).toMatchObject({ status: 'skipped', code: 'no_text', pages: 2 });
  // The locked copy goes to `output` first, because `input` is being read inside the callback.
  // Renaming it afterwards also leaves `output` absent, which the last check of this test relies
  // on.
  withPdf(input, (pdf) =>
    writeFileSync(output, pdf.saveToBuffer('encrypt=aes-256,user-password=secret').asUint8Array()),
  );
  renameSync(output, input);
  expect(await outline()).toMatchObject({ status: 'failed', code: 'open_error' });
  expect(readdirSync(folder)).toEqual(['input.pdf']);
});

test('whoever asks learns whether pages can be compared', async () => {
  // A probe names no files, so it has to be answered before paths are touched.
  expect(await run({ type: 'intake_outline', probe: true }, () => undefined)).toMatchObject({
    status: 'probe',
    max_pages: 1000,
    pdfium_ok: true,
    pdfium_missing: [],
  });
});

test('threads compare the pages of longer documents', async () => {
  writePages(Array.from({ length: 5 }, (_, page) => `BT /T 20 Tf 10 50 Td (Page ${page}) Tj ET`));
  const payload = JSON.stringify({ type: 'intake_outline', input, output, deadline_s: 60, gate_workers: 2 });
  // This is what was last built, not the sources beside this test, so a change shows here after a
  // new build.
  const engine = join(import.meta.dirname, '../../dist/resources/python/engine.js');
  const { stdout } = await promisify(execFile)(process.execPath, [engine, 'convert', '--json', payload]);
  // Lines for which `readReply` gives null are no messages and are dropped.
  const messages = stdout
    .split('\n')
    .map(readReply)
    .filter((message) => message !== null);
  // Progress messages lack `ok`, so the last message that has it is the answer.
  expect(messages.findLast(({ ok }) => ok !== undefined)).toMatchObject({ status: 'created', outlined: 5 });
  // A set keeps the order of first appearance, so this checks the sequence of the phases as well
  // as their names.
  expect([...new Set(messages.flatMap(({ phase }) => phase ?? []))]).toEqual([
    'scan',
    'outline',
    'save',
    'gate',
    'verify',
  ]);
});
