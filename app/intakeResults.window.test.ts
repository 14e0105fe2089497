import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, it, vi } from 'vitest';
import { ENCRYPTED, makeZip } from '../engine/testing/makeZip.ts';
import { SmallPdf } from '../engine/testing/SmallPdf.ts';
import { TestApplication } from './testApplication.ts';
import { pageOf } from './testPage.ts';

const application = new TestApplication();
const home = mkdtempSync(join(tmpdir(), 'intake-files-'));
const savePath = mkdtempSync(join(tmpdir(), 'intake-folders-'));

beforeAll(async () => {
  application.saveSettings({ language: { lang: 'en' }, customer_intake: { savePath, originalsMode: 'separate' } });
  writeFileSync(join(application.userDataDir, 'qk_auth_session.json'), '{"user":{"email":"shop@print.example"}}');
  await application.startForTools();
  await pageOf(application).shows('#pageTitle', 'Customer Intake');
});
afterAll(async () => {
  await application.remove();
  for (const folder of [home, savePath]) rmSync(folder, { recursive: true });
});

it('says in plain words what is wrong with a file, at once and from its record', async () => {
  const { click, run, shows } = pageOf(application);
  const [book, damaged, locked] = ['book.pdf', 'damaged.pdf', 'locked.zip'].map((name) => join(home, name));
  const pdf = new SmallPdf();
  for (let page = 0; page < 8; page++) pdf.page();
  writeFileSync(book!, pdf.bytes());
  writeFileSync(damaged!, readFileSync(book!).subarray(0, 200));
  makeZip(locked!, [{ name: 'secret.pdf', data: 'sealed', flags: ENCRYPTED }]);
  const { id } = (await run(`qk.invoke('intake:direct:add', ${JSON.stringify([book, damaged, locked])})`)) as {
    id: string;
  };

  const results = () =>
    run(`[...document.querySelectorAll('.result-row')].map((row) =>
    [row.classList.contains('danger'), row.querySelector('.result-name .cut').textContent, row.querySelector('.result-text').textContent])`);
  await shows('#intakeJobsChip', 'Done · 2 critical — View results');
  const isChipShown = async (menu: string) => {
    await click(`[data-menu=${menu}]`);
    return run('intakeJobsChip.checkVisibility()');
  };
  for (const menu of ['keyring-sheet', 'impose', 'preprocess']) expect(await isChipShown(menu), menu).toBe(false);
  await vi.waitFor(async () => expect(await isChipShown('customer-intake')).toBe(true));
  await click('#intakeJobsChip');
  await shows('.result-summary', '3 of 3 files finished · 2 critical');
  await vi.waitFor(async () =>
    expect(await results()).toEqual([
      [
        true,
        'damaged.pdf',
        "Critical · 8 damaged pages · Cannot open · Structure auto-repaired · Moved to 'Problem' folder",
      ],
      [true, 'locked.zip', "Password-protected archive — not extracted · Moved to 'Problem' folder"],
      [false, 'book.pdf', "OK · Copy of original → 'Originals' folder"],
    ]),
  );

  await run(`qk.notify('IntakeJobsOpenDirect', ${JSON.stringify({ id })})`);
  await run(`qk.invoke('i18n:changeLanguage', 'ja')`);
  await shows('.result-summary', '3ファイル中 3ファイル完了 · 危険 2件');
  await shows(
    '#intakeResultsWindow .result-row .result-text',
    '危険 · 8ページ破損 · 開けません · 構造を自動修復 · 「Problem」フォルダへ移動',
  );
});

it('tells of each thing that it did by itself, beside whatever else there is to say', async () => {
  const { run } = pageOf(application);
  const toasts = () =>
    run(`[...document.querySelectorAll('.toast')].map(({ textContent }) => textContent.slice(0, 10))`);
  await run(`qk.invoke('i18n:changeLanguage', 'en')`);
  await run(`qk.notify('IntakeNotice', { code: 'discard_needs_save_path' })`);
  await run(`qk.notify('IntakeNotice', { code: 'retention_disk', count: 3, freedMb: 120 })`);
  await vi.waitFor(async () => expect(await toasts()).toEqual(['Disk space', "'Don't kee"]));
});
