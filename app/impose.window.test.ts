import { readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import * as mupdf from 'mupdf';
import { afterAll, beforeAll, expect, it, vi } from 'vitest';
import { makePdf } from '../engine/testing/makePdf.ts';
import { SmallPdf } from '../engine/testing/SmallPdf.ts';
import { defaultPresets } from './shared/impose/preset.ts';
import { perMM } from './shared/units.ts';
import { TestApplication } from './testApplication.ts';
import { pageOf } from './testPage.ts';

const application = new TestApplication();
const { run, text, click, shows } = pageOf(application);
const inUserData = (...names: string[]) => join(application.userDataDir, ...names);

/** Four pages of A4. */
const writeBook = (path: string) => makePdf(path, ...Array(4).fill({ size: [210 * perMM, 297 * perMM] }));

const SEND = '[data-does=export][data-value=folder]';

/** Each as name and state, from top to bottom. */
const jobs = () =>
  run(`[...document.querySelectorAll('.imp-job')].map((job) =>
  job.querySelector('.cut').textContent + ': ' + job.querySelector('.imp-badge').textContent)`);
const selected = () => text('.imp-job.sel .cut');

beforeAll(async () => {
  const [preset, ...others] = defaultPresets('en');
  const sheet = { w: 424, h: 305 }; // Room for 2 mm of bleed beside two pages of A4.
  const output = { ...preset!.output, folder: inUserData('sheets') };
  application.saveSettings({
    language: { lang: 'en' },
    impose_presets: { version: 1, presets: [{ ...preset!, sheet, output }, ...others], defaultId: preset!.id },
  });
  await application.startForTools();
  await vi.waitFor(async () => {
    await click('[data-menu=impose]');
    expect(await text('.imp-tab.on')).toBe('Jobs');
  });
});
afterAll(() => application.remove());

it('imposes books that are dropped anywhere on the jobs tab, and leaves out what is none', async () => {
  await shows('.imp-drop.big span', 'Preset: A4 perfect · Indigo A3');
  const names = ['one.pdf', 'two.PDF', 'three.pdf'];
  const books = names.map((name) => writeBook(inUserData(name)));
  const pictures = ['a.png', 'b.png'].map((name) => inUserData(name));
  for (const picture of pictures) writeFileSync(picture, '');

  await application.drop(pictures, '.imp-stage');
  await shows('.notice:last-child', 'Only PDF files can be added.');
  await application.drop([pictures[0]!, ...books, pictures[1]!], '.imp-stage');
  await shows('.notice:last-child', 'Added 3 file(s) — left out 2 non-PDF file(s).');
  await vi.waitFor(async () =>
    expect(await jobs()).toEqual(['three.pdf: Imposed', 'two.PDF: Imposed', 'one.pdf: Imposed']),
  );
  expect(await selected()).toBe('one.pdf');
  expect(await run(`document.querySelector('.imp-pane .drop-over')`)).toBeNull();
});

it('leads through the list by mouse and keys', async () => {
  await click('[data-filter=stopped]');
  expect(await text('.imp-joblist')).toBe('No jobs yet.');
  await click('[data-filter=all]');
  await run(`document.querySelector('.imp-job.sel').focus()`);
  await application.press('ArrowUp', 'Enter');
  await vi.waitFor(async () => expect(await selected()).toBe('two.PDF'));

  await application.press('Delete');
  await vi.waitFor(async () => expect(await jobs()).toEqual(['three.pdf: Imposed', 'one.pdf: Imposed']));
  expect(await selected()).toBeUndefined();
  expect(await run(`document.activeElement.querySelector('.cut').textContent`)).toBe('one.pdf');
  await click('.imp-job:last-child .imp-job-x');
  await vi.waitFor(async () => expect(await jobs()).toEqual(['three.pdf: Imposed']));
});

it('watches a folder once it is there, and never touches what the user is typing', async () => {
  const type = (value: string) =>
    run(
      `imposeAutoFolder.value = ${JSON.stringify(value)}; imposeAutoFolder.dispatchEvent(new Event('input', { bubbles: true }))`,
    );
  const badge = '#imposeAutoStatus .imp-badge';
  await click('[data-tab=auto]');
  await shows(badge, 'Off');
  await click('#imposeAutoWatch');
  await click('#imposeAutoSave');
  await shows(
    '.notice:last-child',
    'Set a watched folder (or the impose folder in Intake Processing Settings > Export)',
  );
  await type('books');
  await click('#imposeAutoSave');
  await shows('.notice:last-child', 'The watched folder must be a folder on a drive (C:\\… or \\\\server\\…)');

  await type(inUserData('books'));
  await click('#imposeAutoSave');
  await shows('#folderQuestion header', "The watched folder doesn't exist×");
  await application.press('Escape');
  expect(await text('#imposeAutoUnsaved')).toBe('Unsaved changes');
  await click('#imposeAutoSave');
  await shows('#folderQuestion header', "The watched folder doesn't exist×");
  await application.press('Enter'); // Creates it.
  await shows(badge, 'Watching');
  await vi.waitFor(() =>
    expect(readdirSync(inUserData('books')).sort()).toEqual(['Perfect', 'Saddle', 'Single', 'Spiral']),
  );

  // It looks like a cover, and waits for a person.
  writeBook(inUserData('books', 'Saddle', 'cover.pdf'));
  await run('imposeAutoFolder.focus(); imposeAutoFolder.setSelectionRange(1, 3)');
  await application.press('x');
  await shows('[data-kind=saddle] .imp-badge.warn', '1 waiting');
  expect(await run('[imposeAutoFolder.value[1], imposeAutoFolder.selectionStart, imposeAutoUnsaved.hidden]')).toEqual([
    'x',
    2,
    false,
  ]);
  await click('[data-tab=jobs]');
  await vi.waitFor(async () => expect(await jobs()).toEqual(['cover.pdf: Warning 1', 'three.pdf: Imposed']));
  expect(await run('document.querySelector("#imposeAutoFolder")')).toBeNull(); // The next opening has its own.
});

it('exports a book once, after a look at its warnings', async () => {
  const [bleed, right, top] = [3, 213, 300].map((mm) => mm * perMM);
  const book = new SmallPdf();
  for (let page = 0; page < 2; page++)
    book.page({ size: [216 * perMM, 303 * perMM], more: `/TrimBox[${bleed} ${bleed} ${right} ${top}]` });
  writeFileSync(inUserData('wide.pdf'), book.bytes());
  await application.drop([inUserData('wide.pdf')], '.imp-stage');
  await shows('.imp-job.sel .cut', 'wide.pdf');
  await shows('.imp-job.sel .imp-badge', 'Warning 1');

  await click(SEND);
  await shows('#imposeConfirmExport li', 'Outer bleed is cut from 3 mm to 2 mm');
  await application.press('Escape');
  await click(SEND);
  await shows('#imposeConfirmExport header', '1 warning(s)×');
  await run(`document.querySelector('[data-answer=export]').click(); document.querySelector('${SEND}').click()`);
  await shows('.notice:last-child', 'Sent to the output folder: wide_imposed.pdf');
  await shows('.imp-job.sel .imp-badge', 'Done · sent to output folder');
  expect(readdirSync(inUserData('sheets'))).toEqual(['wide_imposed.pdf']);
});

it('exports what the open settings of a file say, and not the sheets from before', async () => {
  const typeFormat = (format: string, andThen = '') =>
    run(`imposeOwnFormat.value = '${format}';
      imposeOwnFormat.dispatchEvent(new Event('input', { bubbles: true })); ${andThen}`);
  /** Before the panel has the sheets made anew, and the button waits for them. */
  const typeAndSend = async (format: string) => {
    await vi.waitFor(async () => expect(await run(`document.querySelector('${SEND}').disabled`)).toBe(false));
    await typeFormat(format, `document.querySelector('${SEND}').click()`);
  };
  /** What is printed on the sheet that was exported last. */
  const printed = async (count: number) => {
    const name = count === 1 ? 'one_imposed.pdf' : `one_imposed (${count - 1}).pdf`;
    await vi.waitFor(() => expect(readdirSync(inUserData('sheets'))).toContain(name));
    const pdf = mupdf.Document.openDocument(readFileSync(inUserData('sheets', name)), 'application/pdf');
    return pdf.loadPage(0).toStructuredText('').asText().trim();
  };
  await application.drop([writeBook(inUserData('one.pdf'))], '.imp-stage');
  await shows('.imp-job.sel .cut', 'one.pdf');
  await shows('.imp-job.sel .imp-badge', 'Imposed');
  await click('#imposeNumbersSwitch');
  await shows('.imp-panel-st', 'Shown in the preview — confirm with [Apply and close]; [Cancel] reverts');
  await typeAndSend('new {page}');
  await shows('#imposeUnapplied header', 'Page numbers changes have not been applied yet×');
  await application.press('Enter'); // Applies them.
  expect(await printed(1)).toContain('new 1');

  await click('[data-does=panel][data-value=numbers]');
  await typeFormat('newer {page}');
  await shows('.imp-panel-st', 'Updating the preview…');
  await shows('.imp-panel-st', 'Shown in the preview — confirm with [Apply and close]; [Cancel] reverts');
  await typeAndSend('new {page}'); // There is nothing to ask about, but the sheets are still those of the change.
  expect(await printed(2)).toContain('new 1');

  await click('[data-does=panel][data-value=numbers]');
  // The book is in its folder a moment before the page takes the next export.
  await vi.waitFor(async () => {
    await typeAndSend('newest {page}');
    expect(await run(`document.querySelector('#imposeUnapplied') !== null`)).toBe(true);
  });
  await click('[data-answer=discard]');
  expect(await printed(3)).toContain('new 1');
});
