import { mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, it, vi } from 'vitest';
import { makePdf } from '../engine/testing/makePdf.ts';
import { TestApplication } from './testApplication.ts';
import { pageOf } from './testPage.ts';

const application = new TestApplication();
const inUserData = (...names: string[]) => join(application.userDataDir, ...names);
const saved = (name: string) => JSON.parse(readFileSync(inUserData('settings', name), 'utf8'));

beforeAll(async () => {
  application.saveSettings({ language: { lang: 'en' } });
  await application.startForTools();
});
afterAll(() => application.remove());

const { run, text, click, shows } = pageOf(application);
const row = (name: string) => `.thumb-item:has([title="${name}"])`;
const partNames = `[...document.querySelectorAll('.thumb-item')].map((row) => row.ariaLabel)`;
const focused = () =>
  run(`(({ id, className }, part) => (id || className) + (part ? ' of ' + part.ariaLabel : ''))(
    document.activeElement, document.activeElement.closest('.thumb-item'))`);
const quantity = (name: string) => run(`document.querySelector('${row(name)} .thumb-quantity-input').value`);

it('asks for its folders, and saves the settings', async () => {
  await shows('#pageTitle', 'Customer Intake');
  await click('[data-menu=keyring-irregular]');
  await vi.waitFor(async () => expect(await run('hotfolderGuide.checkVisibility()')).toBe(true));
  await click('#hotfolderGuideOpen');
  await click('#stgSave');
  await shows('.settings-notification', 'Please set the Hot Folder path and Nesting output path');

  const [drop, out] = [inUserData('drop'), inUserData('out')].map((path) => JSON.stringify(path));
  await run(`stgHotfolder.value = ${drop}; stgOutputPath.value = ${out}; stgGap.value = '1.5'`);
  await click('#stgSave');
  await shows('.settings-notification', 'Settings have been saved');
  await vi.waitFor(async () => expect(await run('hotfolderGuide.checkVisibility()')).toBe(false));
  expect(saved('hotfolder.json')).toMatchObject({ hotFolderPath: inUserData('drop'), enabled: true });
  expect(saved('nesting_options.json')).toMatchObject({ gap: 1.5, width: 600, nfpRotations: '0,180' });
});

it('takes every drop in while earlier files are still being prepared, and tells what became of each', async () => {
  const heart = makePdf(inUserData('heart <1>.pdf'), { size: [100, 200], content: '1 0 0 rg 20 20 60 160 re f' });
  const blank = makePdf(inUserData('blank.pdf'), { size: [200, 100] });
  const notes = inUserData('notes.txt');
  writeFileSync(notes, 'no part');
  await application.drop([notes], '#nestThumbsList');
  await shows('.toast', 'Only PDF files are supported.');

  const lost = ['a.pdf', 'b.pdf', 'c.pdf', 'd.pdf'].map((name) => inUserData('lost', name));
  await application.drop([heart, notes, ...lost], '#nestThumbsList');
  await shows('.toast', '1 files have been added, 4 could not be copied: a.pdf, b.pdf, c.pdf …');
  expect(await text('#nestDropProgress')).toMatch(/^● Preparing PDF file\.\.\. \d+sec$/);
  await application.drop([blank], '#nestThumbsList');
  await vi.waitFor(async () => expect(await run('nestDropProgress.checkVisibility()')).toBe(false));
  await shows('#nestThumbsCount', 'Waiting: 1 Failed: 1');
  expect(await text(`${row('blank.pdf')} .reason`)).toBe('No paths found');
  expect(await text(`${row('heart <1>.pdf')} .tags`)).toBe('Auto cut line');

  await click(row('heart <1>.pdf'));
  await shows('#pdf-dimensions', '35.3 x 70.6 mm');
  expect(await run(`document.querySelector('${row('heart <1>.pdf')} img').offsetHeight`)).toBe(48);
});

it('lets the mouse move rows, and select digits inside a quantity', async () => {
  // A row that is drawn anew takes a drag along: the last news of the parts has to be there.
  await run(`new Promise((resolve) => {
    let calm;
    const wait = () => { clearTimeout(calm); calm = setTimeout(resolve, 1000); };
    new MutationObserver(wait).observe(nestThumbsList, { subtree: true, childList: true, attributes: true });
    wait();
  })`);
  const [first, second] = (await run(partNames)) as [string, string];
  await application.drag(`${row(first)} .thumb-name`, `${row(second)} .thumb-name`);
  expect(await run(partNames)).toEqual([second, first]);
  // The mouse goes down in the middle of the field, somewhere among the digits.
  const field = `document.querySelector('${row('heart <1>.pdf')} .thumb-quantity-input')`;
  await run(`${field}.value = '1234'`);
  await application.drag(`${row('heart <1>.pdf')} .thumb-quantity-input`, `${row('heart <1>.pdf')} .icon-btn`);
  expect(await run('String(getSelection())')).toMatch(/^\d+$/);
  await run(`${field}.value = '1'`);
  expect(await run(partNames)).toEqual([second, first]);
});

it('has a number replaced by what is typed after a click, and changed after the next one', async () => {
  const field = `${row('heart <1>.pdf')} .thumb-quantity-input`;
  const clickAndType = async (...keys: string[]) => {
    await application.clickWithMouse(field);
    await application.press(...keys);
    return quantity('heart <1>.pdf');
  };
  await run('document.activeElement.blur()');
  expect(await clickAndType('7', '0')).toBe('70');
  expect(await clickAndType('5')).toMatch(/^(570|750|705)$/);
  await application.press('Escape');
  expect(await clickAndType('1')).toBe('1');
});

it('leads the keyboard from row to row, into the quantities, and on behind the list', async () => {
  const [first, second] = (await run(partNames)) as [string, string];
  const ticked = () => run(`[...document.querySelectorAll('.thumb-item input:checked')].map((box) => box.ariaLabel)`);
  await run('keyringDeleteSelected.focus()');
  await application.press('Tab', 'ArrowDown', ' ');
  expect(await ticked()).toEqual([second]);
  await application.press('Home', ' ', 'End', ' ');
  expect(await ticked()).toEqual([first]);
  await application.press('Home', ' ');

  await run(`document.querySelector('${row('heart <1>.pdf')}').focus()`);
  await application.press('7', 'Tab');
  expect([await focused(), await quantity('heart <1>.pdf')]).toEqual(['thumb-quantity-input of heart <1>.pdf', '7']);
  await application.press('Escape', 'Enter');
  await shows('.stage-head .cut', 'heart <1>.pdf');
  await application.press('Tab');
  expect(await focused()).toBe('workspace-tab active');
  await application.press('Shift+Tab', '1');
  expect(await quantity('heart <1>.pdf')).toBe('1');
});

it('keeps ticks, focus and quantities when the list changes under the hand, also in another language', async () => {
  await run(`document.querySelector('${row('heart <1>.pdf')} .thumb-quantity-input').select()`);
  await application.press('Backspace');
  await run(`document.querySelector('[data-tab=nestingInfo]').click()`);
  await shows('#nsiCount', 'Total 0 records');
  await run(`qk.invoke('i18n:changeLanguage', 'ja')`);
  await shows('#nsiCount', '全0件');
  await shows(`${row('heart <1>.pdf')} label`, '数量');
  await application.press('4');
  await click(`${row('blank.pdf')} input`);
  await run(`qk.invoke('i18n:changeLanguage', 'ko')`);
  await shows(`${row('heart <1>.pdf')} label`, '수량');
  await application.press('2');
  expect(await quantity('heart <1>.pdf')).toBe('42');
  await run(`document.querySelector('${row('heart <1>.pdf')} .thumb-quantity-input').select()`);
  await run(`qk.invoke('i18n:changeLanguage', 'ja')`);
  await shows(`${row('heart <1>.pdf')} label`, '数量');
  await application.press('4', '2');
  expect(await quantity('heart <1>.pdf')).toBe('42');
  await run(`qk.invoke('i18n:changeLanguage', 'ko')`);
  await shows(`${row('heart <1>.pdf')} label`, '수량');
  expect(await run(`document.querySelector('${row('blank.pdf')} input').checked`)).toBe(true);
  expect(await run(`document.querySelector('.thumb-item.selected').ariaLabel`)).toBe('heart <1>.pdf'); // In the preview.

  const uuid = await run(`document.querySelector('${row('heart <1>.pdf')}').dataset.uuid`);
  const partlyPlaced = { fullyNested: [], partiallyNested: [{ uuid, remaining: 30 }] };
  await run(`qk.notify('NestingRecordSaved', ${JSON.stringify(partlyPlaced)})`);
  await shows(`${row('heart <1>.pdf')} label`, '남은 수량');
  expect(await quantity('heart <1>.pdf')).toBe('30');
});

it('deletes the ticked parts with their folders, and finds the others after a reload', async () => {
  await run(`void qk.on('mediator:event', ({ event, data }) => {
    if (event === 'ReceiveQueuedList') window.firstList ??= data;
  })`);
  await run(`qk.notify('HOTFOLDER.GET_QUEUED_LIST', { receive: 'HOTFOLDER.RECEIVE_QUEUED_LIST' })`);
  await vi.waitFor(async () => expect(await run('firstList.queuedFolders.length')).toBe(2));
  await click(row('blank.pdf'));
  await shows('.stage-head .cut', 'blank.pdf');
  await run(`document.querySelector('${row('blank.pdf')}').focus()`);
  await click('#keyringDeleteSelected');
  await shows('#deleteConfirmOverlay .question', '삭제하시겠습니까?');
  await application.press('Tab', 'Enter');
  await shows('#nestThumbsCount', '대기: 1');
  expect(await run(`document.querySelector('.stage-head')`)).toBeNull();
  await vi.waitFor(() => expect(readdirSync(inUserData('hotfolder', 'queued'))).toHaveLength(1));
  expect(await focused()).toMatch(/^thumb-item.* of heart <1>\.pdf$/);
  // A list that was read before the deletion comes late, with a part that is new.
  await run(`firstList.queuedFolders.push({ ...firstList.queuedFolders[0], job_id: 'new', file_name: 'new.pdf' })`);
  await run(`qk.notify('HOTFOLDER.RECEIVE_QUEUED_LIST', firstList)`);
  await vi.waitFor(async () => expect(await run(partNames)).toContain('new.pdf'));
  expect(await run(partNames)).not.toContain('blank.pdf');

  await application.reload();
  await vi.waitFor(async () => {
    await click('[data-menu=keyring-irregular]');
    expect(await text('#nestThumbsCount')).toBe('대기: 1');
  });
  expect(await quantity('heart <1>.pdf')).toBe('42'); // As it was typed.
});

it('names files that it can’t use until the user has read of them, also to a page that is loaded meanwhile', async () => {
  writeFileSync(inUserData('drop', 'prices.txt'), 'no part');
  await shows('#troubles .muted', 'prices.txt · 폴더를 열어 필요한 파일을 다시 가져가세요.');
  expect(readdirSync(String(await run(`document.querySelector('#troubles [data-folder]').dataset.folder`)))).toEqual([
    'prices.txt',
  ]);
  await application.reload();
  await click('[data-menu=keyring-irregular]');
  await click('#troubles [data-spot]');
  await shows('#troubles', '');
});

it('says that the hot folder is away for as long as it is, also to a page that is loaded meanwhile', async () => {
  rmSync(inUserData('drop'), { recursive: true });
  await shows('#troubles strong', '핫폴더에 연결할 수 없습니다');
  await application.reload();
  await click('[data-menu=keyring-irregular]');
  await shows('#troubles strong', '핫폴더에 연결할 수 없습니다');
  mkdirSync(inUserData('drop'));
  await shows('#troubles', '');
});
