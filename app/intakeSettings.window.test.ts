import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, it, vi } from 'vitest';
import { TestApplication } from './testApplication.ts';
import { pageOf } from './testPage.ts';

const application = new TestApplication();
const { run, click, shows, text } = pageOf(application);

const recordFile = join(application.userDataDir, 'settings', 'customer_intake.json');
const stored = () => JSON.parse(readFileSync(recordFile, 'utf8'));
const folder = (name: string) => join(application.userDataDir, name);
const type = (id: string, value: string) =>
  run(`{ const field = document.getElementById('${id}');
    field.value = ${JSON.stringify(value)};
    field.dispatchEvent(new Event('input', { bubbles: true })); }`);
const isOpen = () => run(`document.getElementById('intakeSettingsModal').checkVisibility()`);
const open = async () => {
  await click('#intakeSettingsBtn');
  await vi.waitFor(async () => expect(await isOpen()).toBe(true));
};
const focused = () => run('document.activeElement.id');

beforeAll(async () => {
  application.saveSettings({ language: { lang: 'en' }, customer_intake: { type: 'customer_intake', later: 1 } });
  await application.startForTools();
  await shows('#pageTitle', 'Customer Intake');
  await open();
});
afterAll(() => application.remove());

it('sums up each step, and dims what a switched-off one makes useless without forgetting it', async () => {
  const tabs = () => text('#intakeSettingsModal .tabs');
  const hasEffect = (id: string) => run(`!document.getElementById('${id}').matches(':disabled')`);
  expect(await tabs()).toBe('Receive⚠InspectOnFix7/8 onExport0/4 on');
  await click('[data-tab=fix]');
  await click('#stgIntakeType3Rgb');
  expect(await hasEffect('stgIntakeIccSelect')).toBe(false);
  await click('[data-tab=inspect]');
  await click('#stgIntakeInspect');
  expect(await tabs()).toBe('Receive⚠InspectOffFixInspection offExport0/4 on');
  expect(await hasEffect('stgIntakeFontfix')).toBe(false);
  await click('#stgIntakeInspect');
  expect(await tabs()).toBe('Receive⚠InspectOnFix6/8 onExport0/4 on');
  expect(await hasEffect('stgIntakeFontfix')).toBe(true);
});

it('leads to what is missing, and creates a folder only when it is told to', async () => {
  const question = '#folderQuestion';
  await type('stgIntakePrintCopyPath', '//rip/hot'.replaceAll('/', '\\'));
  await click('[data-tab=inspect]');
  await click('#stgIntakeSave');
  await shows('.toast', 'Please select a customer save path');
  expect(await focused()).toBe('stgIntakeSavePath');

  await type('stgIntakeSavePath', 'customers');
  await click('#stgIntakeSave');
  await shows(
    '.toast',
    'The customer save path has to start with a drive (C:\\…) or a network share (\\\\server\\…) — please choose the folder again',
  );
  await type('stgIntakeSavePath', join(recordFile, 'customers'));
  await click('#stgIntakeSave');
  await shows('.toast', 'The customer save path is not a folder');

  await type('stgIntakeSavePath', `"${folder('customers')}"`);
  await click('#stgIntakeSave');
  await vi.waitFor(async () => expect(await focused()).toBe('stgIntakePrintCopyPath')); // Not absolute on this system.
  expect(await text('.toast')).toContain('Enter the print copy path starting with a drive');

  await type('stgIntakePrintCopyPath', ` ${folder('rip/hot')} `);
  await click('#stgIntakeSave');
  await shows(`${question} header`, 'The print copy folder does not exist×');
  await application.press('Escape');
  await vi.waitFor(async () => expect(await focused()).toBe('stgIntakePrintCopyPath'));
  expect([await isOpen(), existsSync(folder('rip')), stored().savePath]).toEqual([true, false, undefined]);

  // Meanwhile the first files were put in by hand.
  writeFileSync(recordFile, JSON.stringify({ ...stored(), directFolderName: 'Direct intake' }));
  await click('#stgIntakeSave');
  await shows(`${question} header`, 'The print copy folder does not exist×');
  await click(`${question} [data-answer=create]`);
  await shows('.toast', 'Settings saved');
  expect([await isOpen(), existsSync(folder('rip/hot'))]).toEqual([false, true]);
  expect(stored()).toMatchObject({
    later: 1,
    directFolderName: 'Direct intake',
    savePath: folder('customers'),
    printCopyPath: folder('rip/hot'),
    type3Rgb: false,
  });
});

it('shows the same tab in the new language, with the saved values', async () => {
  mkdirSync(folder('books'));
  await open();
  await click('.tab[data-tab=export]');
  await type('stgIntakeImposePath', folder('books'));
  await run(`qk.invoke('i18n:changeLanguage', 'ja')`);
  await shows('#intakeSettingsModal .tab.active', '書き出し1/4 オン');
  await vi.waitFor(async () => expect(await isOpen()).toBe(true));
  expect(await run(`document.getElementById('stgIntakeImposePath').value`)).toBe('');
  await application.press('Escape');
  expect(await isOpen()).toBe(false);
});

it('calls a save off when it is closed, also when it is opened again before the folders have been looked at', async () => {
  await open();
  await type('stgIntakePrintCopyPath', folder('books'));
  await run(`{
    stgIntakeSave.click();
    document.querySelector('#intakeSettingsModal [data-close]').click();
    intakeSettingsBtn.click();
  }`);
  for (const _ of 'all steps of a save') await run(`qk.invoke('settings:load', 'customer_intake')`);
  expect([await isOpen(), stored().printCopyPath]).toEqual([true, folder('rip/hot')]);
});
