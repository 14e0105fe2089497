import { copyFileSync, existsSync, mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import * as mupdf from 'mupdf';
import sharp from 'sharp';
import { afterAll, beforeAll, expect, it, vi } from 'vitest';
import { readSilhouette } from '../engine/outline/silhouette.ts';
import { CutLineFinder } from '../engine/pdf/CutLineFinder.ts';
import { toRing } from '../engine/pdf/curves.ts';
import { boundsOf } from '../engine/sticker/cutAround.ts';
import { colorsOf } from '../engine/testing/colorsOf.ts';
import { makePdf } from '../engine/testing/makePdf.ts';
import { SIDECAR_ENDING } from './shared/jobs.ts';
import { perMM } from './shared/units.ts';
import { TestApplication } from './testApplication.ts';
import { pageOf } from './testPage.ts';

const application = new TestApplication();
const inUserData = (...names: string[]) => join(application.userDataDir, ...names);

/** 64 by 85 mm, with a cut line on the layer "Die Cut". */
const STICKER = join(import.meta.dirname, '../engine/testing/parts/ghostscript-layer.pdf');

beforeAll(async () => {
  mkdirSync(inUserData('drop'));
  application.saveSettings({
    language: { lang: 'en' },
    'hotfolder-sticker': { hotFolderPath: inUserData('drop'), enabled: true },
    sticker_nesting_options: {
      outputPath: inUserData('cut'),
      width: 300,
      height: 200,
      targetSizeMm: 40,
      dieCutSpotName: 'Die Cut',
      kissCutEnabled: true,
    },
    sticker_sheet_nesting_options: { outputPath: inUserData('sheets'), width: 300, height: 200 },
  });
  await application.startForTools();
});
afterAll(() => application.remove());

const { run, text, click, shows } = pageOf(application);
const row = (name: string) => `.thumb-item:has([title="${name}"])`;
const isThere = (selector: string) => run(`document.querySelector('${selector}') !== null`);
const appears = (selector: string) => vi.waitFor(async () => expect(await isThere(selector)).toBe(true));
const filesBelow = (folder: string, ending: string) =>
  (existsSync(folder) ? readdirSync(folder, { recursive: true }) : [])
    .map(String)
    .filter((name) => name.endsWith(ending));

const openPdf = (path: string) =>
  mupdf.Document.openDocument(readFileSync(path), 'application/pdf') as mupdf.PDFDocument;

/** The latest sheet of one sticker. */
function openSheet() {
  const [latest] = filesBelow(inUserData('sheets'), 'nested.pdf').sort().reverse();
  return openPdf(inUserData('sheets', latest!));
}

const linesOnSheet = (ink: string) =>
  new CutLineFinder([ink]).readPage(openSheet().loadPage(0) as mupdf.PDFPage).lines.length;

/** The shapes on it, each by the colour in its middle: a register mark has none there. */
function shapesOnSheet(): string[] {
  const pdf = openSheet();
  const colorAt = colorsOf(pdf);
  return readSilhouette(pdf.loadPage(0), 150).map((outline) => {
    const ring = toRing(outline, 1);
    const middle = (axis: 0 | 1) => {
      const places = ring.filter((_, index) => index % 2 === axis);
      return (Math.min(...places) + Math.max(...places)) / 2 / perMM;
    };
    return colorAt(middle(0), middle(1));
  });
}

it('makes stickers of dropped pictures, and says below the list how far they are', async () => {
  await vi.waitFor(async () => {
    await click('[data-menu=sticker-diecut]');
    expect(await text('#pageTitle')).toBe('Die Cut');
  });
  await application.drop([STICKER], '#stickerThumbsList');
  await shows('.toast', 'Unsupported file format. (Only images such as JPG, PNG are supported)');

  const disc = `<svg xmlns="http://www.w3.org/2000/svg" width="600" height="600"><circle cx="300" cy="300" r="290" fill="#c43"/></svg>`;
  await sharp(Buffer.from(disc)).png().toFile(inUserData('disc.PNG'));
  await run(`window.said = []; new MutationObserver(() =>
    said.push(stickerProgress.textContent, stickerThumbsCount.textContent, stickerThumbsList.textContent)
  ).observe(stickerThumbsList.parentElement, { subtree: true, childList: true, characterData: true })`);
  await application.drop([inUserData('disc.PNG'), STICKER], '#stickerThumbsList');
  await shows('.toast', '1 files have been added.');
  await shows(`${row('disc.PNG')} .size`, '46×46mm');
  await vi.waitFor(async () => expect(await run('stickerProgress.checkVisibility()')).toBe(false));
  const said = (await run('said')) as string[];
  expect(said).toContain('● Preparing files... (1) 0sec');
  expect(said.join()).toContain('Removing background...');
  // Also a window that is opened in the middle of it tells how many there are: the list says so.
  expect(said).toContain('Waiting: 0\u00a0\u00a0Preparing: 1');
  expect(said).toContain('1 picture is being prepared. It appears here as soon as it is ready.');

  await click(`${row('disc.PNG')} [data-action=original]`);
  await vi.waitFor(async () =>
    expect(await run(`document.querySelector('#tabPdfPreview img')?.naturalWidth`)).toBe(600),
  );
});

it('takes a photo to the production PDF: a closed line around each copy, in its spot colour with overprint', async () => {
  const seal = `<svg xmlns="http://www.w3.org/2000/svg" width="700" height="700"><rect width="700" height="700" fill="#dde6ee"/><circle cx="350" cy="350" r="290" fill="#a32"/></svg>`;
  await sharp(Buffer.from(seal)).jpeg().toFile(inUserData('seal.jpg'));
  await application.drop([inUserData('seal.jpg')], '#stickerThumbsList');
  await shows(`${row('seal.jpg')} .size`, '46×46mm');
  await run(`document.querySelector('${row('disc.PNG')}').focus()`);
  await application.press('0'); // Not on this sheet.
  await run(`document.querySelector('${row('seal.jpg')}').focus()`);
  await application.press('3');
  await click('#startNesting');
  await appears('#nestingCompleteOverlay.active');
  await click('#nestingCompleteConfirm');
  await vi.waitFor(async () => expect(await isThere(row('seal.jpg'))).toBe(false));

  const [sheet] = filesBelow(inUserData('cut'), '.pdf').filter((name) => /s_\d{6}_001\.pdf$/.test(name));
  const pdf = openPdf(inUserData('cut', sheet!));
  const page = pdf.loadPage(0) as mupdf.PDFPage;
  const { lines } = new CutLineFinder(['Die Cut']).readPage(page);
  expect(lines.map(({ curve, names }) => [curve.closed, names])).toEqual(Array(3).fill([true, ['die cut', 'die cut']]));
  for (const { curve } of lines) {
    const { width, height } = boundsOf(curve);
    // The picture is 40 mm wide, and the line lies 3 mm around it.
    expect([Math.abs(width / perMM - 46), Math.abs(height / perMM - 46)].every((error) => error < 0.3)).toBe(true);
  }
  const objects = Array.from({ length: pdf.countObjects() - 1 }, (_, at) => pdf.newIndirect(at + 1).resolve());
  expect(objects.join()).toMatch(/\/OP true/);
});

it('nests the wanted copies, and keeps those that found no place', async () => {
  copyFileSync(STICKER, inUserData('drop', 'house.pdf'));
  await shows(`${row('house.pdf')} .size`, '64×85mm');
  await vi.waitFor(() => expect(filesBelow(inUserData('hotfolderSticker'), '_flattened.svg')).toHaveLength(2));
  await run(`document.querySelector('${row('house.pdf')}').focus()`);
  await application.press('2', '0');
  await click('#startNesting');
  await appears('#nestingCompleteOverlay.active');
  const placed = Number(await text('#nestStatPartsFooter'));
  expect(placed).toBeGreaterThan(5);
  await click('#nestingCompleteConfirm');
  await shows(`${row('house.pdf')} label`, 'Remaining');
  expect(await run(`document.querySelector('${row('house.pdf')} .thumb-quantity-input').value`)).toBe(`${20 - placed}`);
  expect(filesBelow(inUserData('cut'), '.pdf').join()).toMatch(/s_\d{6}_002\.pdf/);

  // What is left over goes on the next sheet, unless its own button deletes it.
  await click('#stickerSelectAll');
  await click('#stickerDeleteSelected');
  expect(await isThere(`${row('house.pdf')} input:checked:disabled`)).toBe(true);
  await click('#deleteConfirmNo');
});

it('fills a sheet with one sticker, each time in a folder of its own', async () => {
  await click('[data-menu=sticker-sheet]');
  await appears(row('house.pdf'));
  expect(await isThere('.thumb-quantity-input')).toBe(false);
  for (const number of ['0001', '0002']) {
    await click(row('house.pdf'));
    await vi.waitFor(() =>
      expect(filesBelow(inUserData('sheets'), '.pdf').join()).toContain(join(number, 'nested.pdf')),
    );
    await appears('.sheet-card .preview img');
    await vi.waitFor(async () => expect(await isThere('#nestingSpinnerOverlay.active')).toBe(false));
  }
  const copies = Number.parseInt(String(await text('.sheet-card header b')).replace('Placed ', ''), 10);
  expect(shapesOnSheet()).toHaveLength(copies + 4); // No copy lies on one of the four register marks.
  await shows('.sheet-card header', expect.stringMatching(/^house\.pdf 300×200mm Placed \d+ Die-cut not applied$/));
  expect(await run(`document.querySelectorAll('.sheet-card').length`)).toBe(1);

  await run(`document.querySelector('.sheet-card form').requestSubmit()`);
  await shows('#stickerSheetMessage p', 'Please enter valid width/height values.');
  await application.press('Enter');
  expect(await run('document.activeElement.name')).toBe('width');
});

it('gives a sticker a rectangle as its die-cut, larger and smaller, but never too small', async () => {
  const card = '.sheet-card:has([title="disc.PNG"])';
  const cut = (size: number) =>
    run(`(({ elements: { width } }) => {
      width.value = ${size};
      width.dispatchEvent(new Event('input'));
      width.form.requestSubmit();
    })(document.querySelector('${card} form'))`);
  await click(row('disc.PNG'));
  await appears(`${card}.unfinished`);
  for (const [width, copies] of [
    [90, 4],
    [50, 15],
  ] as const) {
    await cut(width);
    await shows(`${card} header`, `disc.PNG 300×200mm Placed ${copies}`);
    expect(await run(`document.querySelector('${card} [name=height]').value`)).toBe(String(width));
  }
  // The card tells of the kiss cut only where the sheet has it.
  expect([linesOnSheet('PerfCutContour'), await text(`${card} form`)]).toEqual([
    0,
    expect.not.stringContaining('Kiss'),
  ]);
  const wantKissCut = (isWanted: boolean) =>
    run(`window.qk.invoke('settings:load', 'sticker_sheet_nesting_options').then((record) =>
      window.qk.invoke('settings:save', 'sticker_sheet_nesting_options', { ...record, kissCutEnabled: ${isWanted} }))`);
  await wantKissCut(true);
  await cut(50);
  await shows(`${card} form`, expect.stringMatching(/Kiss-cut size 44(\.\d+)? × 44(\.\d+)? mm/));
  expect(linesOnSheet('PerfCutContour')).toBe(15);
  await wantKissCut(false);

  await cut(46);
  await shows('#stickerSheetMessage p', expect.stringContaining('at least 1 mm larger than the sticker'));
  await application.press('Enter');
});

it('shows the sticker sheets of web orders in their own tab alone, and places their pages in turn', async () => {
  const inks = ['CutContour', 'PerfCutContour'];
  const lines = '/CutContour CS 1 SCN 2 2 96 56 re S /PerfCutContour CS 1 SCN 6 6 88 48 re S';
  const page = (color: string) => ({
    size: [100, 60] as [number, number],
    content: `${color} rg 0 0 100 60 re f ${lines}`,
    inks,
  });
  const order = { origin: 'web', nest_unit: 'sheet', order_code: 'A-17' };
  writeFileSync(inUserData('drop', `order.pdf${SIDECAR_ENDING}`), JSON.stringify(order));
  makePdf(inUserData('drop', 'order.pdf'), page('1 0 0'), page('0 1 0'), page('0 0 1'));
  await appears(row('order.pdf'));
  await click('[data-menu=sticker-diecut]');
  await appears(row('house.pdf'));
  expect(await isThere(row('order.pdf'))).toBe(false);

  await click('[data-menu=sticker-sheet]');
  await shows(`${row('order.pdf')} .tag`, 'Web order · Sheet');
  await click(row('order.pdf'));
  const card = '.sheet-card:has([title="order.pdf"])';
  await shows(`${card} form`, expect.stringMatching(/^Finished PDF \(with cut line\) 35\.28 × 21\.17 mm/));
  const shapes = shapesOnSheet();
  const copiesOf = (color: string) => shapes.filter((shape) => shape === color).length;
  const third = copiesOf('blue'); // The last page: it may have one copy less.
  expect(third).toBeGreaterThan(10);
  expect([copiesOf('red') - third, copiesOf('green') - third]).toEqual([1, 1]);
  const copies = shapes.length - 4;
  expect(await text(`${card} header b`)).toBe(`Placed ${copies}`);
  expect(inks.map((ink) => linesOnSheet(ink))).toEqual([copies, copies]);
});
