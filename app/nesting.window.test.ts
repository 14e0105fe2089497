import { existsSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { basename, join } from 'node:path';
import { afterAll, beforeAll, expect, it, vi } from 'vitest';
import { makePdf } from '../engine/testing/makePdf.ts';
import { Database } from './node/Database.ts';
import { perMM } from './shared/units.ts';
import { TestApplication } from './testApplication.ts';
import { pageOf } from './testPage.ts';

const application = new TestApplication();
const inUserData = (...names: string[]) => join(application.userDataDir, ...names);

beforeAll(async () => {
  application.saveSettings({
    language: { lang: 'en' },
    hotfolder: { hotFolderPath: inUserData('drop'), enabled: true },
    nesting_options: { outputPath: inUserData('out'), width: 300, height: 200, gap: 2 },
  });
  await application.startForTools();
});
afterAll(() => application.remove());

const { run, text, click, shows } = pageOf(application);
const isShown = (id: string) => run(`document.getElementById('${id}').checkVisibility()`);
const becomes = (id: string, shown: boolean) => vi.waitFor(async () => expect(await isShown(id)).toBe(shown));

/** Goes on from field to field as a user without a mouse does. */
async function tabTo(selector: string, key = 'Tab'): Promise<void> {
  for (let presses = 0; presses < 20; presses += 1) {
    if (await run(`document.activeElement.matches('${selector}')`)) return;
    await application.press(key);
  }
  throw new Error(`${selector} cannot be reached by ${key}`);
}

const row = (name: string) => `.thumb-item:has([title="${name}"])`;

function filesBelow(folder: string): string[] {
  return existsSync(folder)
    ? readdirSync(folder, { recursive: true })
        .map(String)
        .filter((name) => /\.\w+$/.test(name))
    : [];
}

it('nests dropped parts by keyboard, through a change of language and a reload, down to the numbered PDF', async () => {
  await vi.waitFor(async () => {
    await click('[data-menu=keyring-irregular]');
    expect(await text('#pageTitle')).toBe('Free-form Nesting');
  });
  await click('#startNesting');
  await shows('.toast', 'Nothing to nest. Add files first.');

  const square = makePdf(inUserData('square.pdf'), { size: [80, 80], content: '1 0 0 rg 10 10 60 60 re f' });
  const bar = makePdf(inUserData('bar.pdf'), {
    size: [120, 40],
    content: '0 0 1 rg 10 10 100 20 re f 1 g BT /F1 9 Tf 20 15 Td (Kim) Tj ET',
  });
  await application.drop([square, bar], '#nestThumbsList');
  await shows('#nestThumbsCount', 'Waiting: 2');
  const isPreparing = `Boolean(document.querySelector('.thumb-item.processing'))`;
  await vi.waitFor(async () => expect(await run(isPreparing)).toBe(false));
  await shows('.thumb-item:has([title="bar.pdf"]) .tags', expect.stringContaining('Fonts not embedded'));
  await run('keyringSelectAll.focus()');
  await tabTo('.thumb-item');
  await application.press('1', '2');
  await application.press('Escape');
  await tabTo('#startNesting', 'Shift+Tab');
  await application.press('Enter');
  await becomes('nestingSpinnerOverlay', true);
  expect(await text('.nesting-spinner-text')).toMatch(/^● Nesting in progress\.\.\. \d+sec$/);

  await becomes('nestingCompleteOverlay', true);
  expect(await isShown('nestingSpinnerOverlay')).toBe(false);
  expect([await text('#nestStatPartsFooter'), await text('#nestStatSheetsFooter')]).toEqual(['13', '300 x 200']);
  expect(await text('#nestWarningTexts')).toContain('Helvetica');

  // The next sheet may have its files in the same folder: it begins when those of the unwanted one have gone.
  const filesBefore = await run(`new Promise((resolve) => {
    const runs = ${JSON.stringify(inUserData('hotfolder', 'processing', 'nesting'))};
    const stop = qk.on('mediator:event', ({ event }) => {
      if (event === 'StartNesting') resolve(qk.invoke('fs:readDir', runs)), stop();
    });
    nestingCompleteCancel.click();
    startNesting.click();
  })`);
  expect(filesBefore).toEqual([]);
  await becomes('nestingCompleteOverlay', true);

  await run(`qk.invoke('i18n:changeLanguage', 'ja')`);
  await shows('#nestingCompleteConfirm', '完了');
  await application.reload();
  await vi.waitFor(async () =>
    expect(await run('Boolean(document.querySelector("#nestingCompletePdfArea img"))')).toBe(true),
  );
  expect([await text('#nestStatPartsFooter'), await text('#nestingCompleteConfirm')]).toEqual(['13', '完了']);

  expect(await run('document.activeElement.id')).toBe('nestingCompleteConfirm');
  await application.press('Enter');
  await becomes('nestingCompleteOverlay', false);
  await vi.waitFor(() =>
    expect(filesBelow(inUserData('out'))).toEqual([expect.stringMatching(/[\\/]001[\\/]k_\d{6}_001\.pdf$/)]),
  );
  await run(`qk.invoke('i18n:changeLanguage', 'en')`);
});

it('packs dropped sheets by itself, and produces them one after another as numbered PDFs', async () => {
  await click('[data-menu=keyring-sheet]');
  await becomes('hotfolderGuide', true);
  await click('#hotfolderGuideOpen');
  await click('#sstgSave');
  await shows('.toast', 'Please set the hot folder path and output path');
  const [drop, out] = ['drop sheets', 'sheets'].map((name) => JSON.stringify(inUserData(name)));
  await run(
    `sstgHotfolder.value = ${drop}; sstgOutputPath.value = ${out}; sstgWidth.value = 320; sstgHeight.value = 220`,
  );
  await click('#sstgSave');
  await becomes('hotfolderGuide', false);
  await shows('#sheetThumbsList', 'No items to display.'); // Its folder is chosen.

  const page = (width: number, height: number) => ({ size: [width * perMM, height * perMM] as [number, number] });
  const files = [
    makePdf(inUserData('poster.pdf'), page(300, 200), page(50, 50)),
    makePdf(inUserData('card.pdf'), {
      ...page(90, 50),
      content: '0 0 1 rg 0 0 500 500 re f 1 g BT /F1 9 Tf 9 9 Td (Kim) Tj ET',
    }),
    makePdf(inUserData('too long.pdf'), page(400, 50)),
  ];
  const broken = inUserData('broken.pdf');
  writeFileSync(broken, readFileSync(files[0]!).subarray(0, 100));
  await application.drop([...files, broken], '#sheetThumbsList');
  await shows('.summary', 'Total 3|2 Sheet| Placed 2| Unplaced 1');
  await becomes('sheetDropProgress', false);
  await shows(`.failed${row('broken.pdf')} .reason`, expect.stringContaining('PDF'));
  expect(await text(`${row('poster.pdf')} .size`)).toBe('300×200mm');
  await shows(`${row('card.pdf')} .tags`, '90×50mmFonts not embedded');

  await run(`document.querySelector('${row('card.pdf')} .thumb-quantity-input').select()`);
  await application.press('1', '6');
  await shows('.summary', 'Total 18|3 Sheet| Placed 17| Unplaced 1');
  await shows('.sheet-card:last-child header', 'Sheet 3 (25.6%) 4 Done');

  await run(`document.querySelector('.sheet-card:last-child button').focus()`);
  await application.press('Enter');
  await shows('#completeConfirmOverlay .question', 'Complete this sheet?');
  await tabTo('[data-yes]');
  await application.press('Enter');
  await shows('#pdfSavedOverlay .window-body', expect.stringMatching(/0001\.pdf$/));
  await application.press('Enter');
  await shows('.summary', 'Total 14|2 Sheet| Placed 13| Unplaced 1');
  expect(await run(`document.querySelector('${row('card.pdf')} .thumb-quantity-input').value`)).toBe('12');
  await click('.sheet-card:last-child button');
  await click('#completeConfirmOverlay [data-yes]');
  await shows('#pdfSavedOverlay .window-body', expect.stringMatching(/0002\.pdf$/));
  await application.press('Enter');
  await shows('#sheetThumbsCount', 'Waiting: 3');
  await click('#sheetWorkspace [data-tab=nestingInfo]');
  await shows('#ssiTableBody tr:first-child td:nth-child(2)', '0002');
  expect(filesBelow(inUserData('sheets')).map((name) => basename(name))).toEqual(['0001.pdf', '0002.pdf']);
});

it('prints no copy that has left the list', async () => {
  await click('#sheetWorkspace [data-tab=sheetPreview]');
  await shows('.summary', 'Total 2|1 Sheet| Placed 1| Unplaced 1');
  const poster = await run(`document.querySelector('${row('poster.pdf')}').dataset.uuid`);
  const setPosters = (quantity: number) => run(`qk.invoke('sheetdb:updateQuantity', '${poster}', ${quantity})`);
  await setPosters(0);
  await click('.sheet-card button');
  await click('#completeConfirmOverlay [data-yes]');
  await shows('#sheetMessageOverlay .window-body', expect.stringContaining('no longer in the list'));
  await application.press('Enter');
  await shows('.summary', 'Total 1|0 Sheet| Placed 0| Unplaced 1');
  await vi.waitFor(async () => expect(await run(`document.querySelector('${row('poster.pdf')}')`)).toBeNull());
  expect(filesBelow(inUserData('sheets'))).toHaveLength(2);

  await setPosters(1);
  await run(`qk.notify('HOTFOLDER.GET_SHEET_QUEUED_LIST', { receive: 'HOTFOLDER.RECEIVE_SHEET_QUEUED_LIST' })`);
  await shows('.summary', 'Total 2|1 Sheet| Placed 1| Unplaced 1');
});

it('packs anew for other register marks, and says where a page leaves no room for them', async () => {
  await shows('.sheet-card .warn-text', undefined);
  await click('#settingsBtn');
  await becomes('sheetSettingsModal', true);
  await run(`sstgRegisterMarkMargin.value = 12`);
  await click('#sstgSave');
  await shows('.sheet-card .warn-text', expect.stringContaining('too large to leave room for the register marks'));
});

it('keeps a sheet in the list when it could not be deleted', async () => {
  const file = new Database(inUserData('moxtrel_sheets.db'));
  file.exec('ALTER TABLE sheet_jobs RENAME TO elsewhere');
  file.close();
  await click('#sheetThumbsList .thumb-item button');
  await click('#deleteConfirmYes');
  await vi.waitFor(async () => expect(await run('document.getElementById("deleteConfirmOverlay")')).toBe(null));
  await run(`qk.invoke('sheetdb:getQueuedJobs')`);
  expect(await text('#sheetThumbsCount')).toBe('Waiting: 3');
  expect(await run('document.querySelectorAll(".sheet-card").length')).toBe(1);
  await run(`qk.notify('ReceiveSheetQueuedList', { queuedJobs: [] })`);
  await vi.waitFor(async () => expect(await run('document.querySelector(".sheet-card")')).toBe(null));
});

it('draws the list pictures of parts that have just got their cut line, also while nobody sees the window', async () => {
  await application.minimize();
  const targetPngPath = inUserData('thumbs');
  const draw = (job_id: string, pdfPath: string) =>
    `qk.notify('PDF.GENERATE_PDF_THUMB', ${JSON.stringify({ job_id, pdfPath, targetPngPath, productType: 'sticker' })})`;
  const orders = [1, 2, 3, 4, 5].map((number) => draw(`part${number}`, inUserData('square.pdf')));
  const heard = `new Promise((resolve) => {
    const names = [];
    const unbind = qk.on('mediator:event', ({ event, data }) => {
      if (event === 'CompletePdfToPng') names.push(data.job_id);
      if (names.length === 5) resolve(names.sort()), unbind();
    });
    ${[draw('broken', inUserData('moxtrel_qk.db')), ...orders].join(';')}
  })`;
  expect(await run(heard)).toEqual(['part1', 'part2', 'part3', 'part4', 'part5']);
  expect(filesBelow(targetPngPath)).toHaveLength(5);
  expect(readFileSync(join(targetPngPath, 'part1.png')).readUInt32BE(16)).toBe(200);
  await application.minimize(false);
});

it('keeps news that come while nobody sees the window until it is seen: once, with the latest figures', async () => {
  await application.minimize();
  await run(`window.inTime = setTimeout, window.setTimeout = (end, ms) => inTime(end, ms / 50), undefined`);
  for (const status of ['start', 'complete'])
    await run(`qk.notify('R2DownloadProgress', { current: 3, total: 3, status: '${status}' })`);
  const download = '.toast.download.show';
  await shows(download, 'Download complete (3/3)');
  await run('new Promise((resolve) => setTimeout(resolve, 10_000))');
  expect(await text(download)).toBe('Download complete (3/3)');

  for (const count of [1, 2, 3]) await run(`qk.notify('IntakeNotice', { code: 'retention_disk', count: ${count} })`);
  const news = () => run(`[...document.querySelectorAll('.toasts > [role=status]')].map((each) => each.textContent)`);
  await vi.waitFor(async () => expect(await news()).toEqual([expect.stringContaining('so 3 temporarily')]));
  await application.minimize(false);
  await shows(download, undefined);
  await run('window.setTimeout = inTime, undefined');
});

it('takes a finished sheet by its own product, and shows one without cut ink whoever wants to see none', async () => {
  const saved = `qk.invoke('settings:load', 'nesting_options')`;
  await run(
    `${saved}.then((old) => qk.invoke('settings:save', 'nesting_options', { ...old, skipNestingConfirm: true }))`,
  );
  const sheet = { leftOver: [], missingFonts: [], qkOutput: null, totalParts: 3, requestedQuantities: {} };
  const end = (result: object) => run(`qk.notify('NestingComplete', ${JSON.stringify({ ...sheet, ...result })})`);
  await run(`void qk.on('mediator:event', ({ event, data }) => {
    if (/CompleteConfirmed$/.test(event)) (window.accepted ??= []).push(event + ' ' + data.jobId);
  })`);

  await end({ jobId: 'plain', productType: 'keyring', lacksCutInk: true });
  await becomes('nestingCompleteOverlay', true);
  expect(await text('#nestWarningTexts')).toContain('spot color');
  await click('#nestingCompleteCancel');

  // The keyring screen is open, as it is after each reload.
  await end({ jobId: 'stickers', productType: 'sticker' });
  await becomes('nestingCompleteOverlay', true);
  await click('#nestingCompleteConfirm');
  const accepted = () => run('window.accepted');
  await vi.waitFor(async () => expect(await accepted()).toEqual(['NestingStickerCompleteConfirmed stickers']));
});

it('covers a page that was loaded in the middle of a run, and tells why the run stopped', async () => {
  await run(`qk.notify('NestingProgress', { jobId: 'job', groupIndex: 0, stage: 'loading_polygons' })`);
  await becomes('nestingSpinnerOverlay', true);
  await run(`qk.notify('NestingError', { jobId: 'job', error: 'icc', userMessage: 'No profile.\\nChoose one.' })`);
  await shows('#nestErrorPopup .window-body', 'No profile. Choose one.');
  expect(await isShown('nestingSpinnerOverlay')).toBe(false);
  await application.press('Escape');
  expect(await run('document.getElementById("nestErrorPopup")')).toBe(null);
});
