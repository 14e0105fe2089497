import { copyFileSync, existsSync, mkdirSync, readdirSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, it, vi } from 'vitest';
import { makePdf } from '../engine/testing/makePdf.ts';
import { WindowsApplication } from '../tools/windows/WindowsApplication.ts';
import { drives, windowsPath } from '../tools/windows/wine.ts';
import { pageOf } from './testPage.ts';

const application = new WindowsApplication();
const inUserData = (...names: string[]) => join(application.userDataDir, ...names);
/** Its path is longer than the 260 characters that many programs of Windows can take. */
const output = join(
  drives.D,
  `완성된 시트 ${process.pid}`,
  'a long name '.repeat(10).trim(),
  'and another '.repeat(10).trim(),
);

beforeAll(async () => {
  mkdirSync(output, { recursive: true });
  application.saveSettings({
    language: { lang: 'en' },
    hotfolder: { hotFolderPath: windowsPath(inUserData('작업 폴더')), enabled: true },
    nesting_options: { outputPath: windowsPath(output), width: 300, height: 200, gap: 2 },
  });
  await application.prepare();
  application.start();
});
afterAll(() => application.remove());

const { run, text, click, shows } = pageOf(application);
const isShown = (id: string) => run(`document.getElementById('${id}').checkVisibility()`);
const becomes = (id: string, shown: boolean) => vi.waitFor(async () => expect(await isShown(id)).toBe(shown));

function sheets(): string[] {
  return existsSync(output)
    ? readdirSync(output, { recursive: true })
        .map(String)
        .filter((name) => name.endsWith('.pdf'))
    : [];
}

it('nests parts that were dropped and that came through the hot folder, and delivers the sheet to another drive', async () => {
  await vi.waitFor(async () => {
    await click('[data-menu=keyring-irregular]');
    expect(await text('#pageTitle')).toBe('Free-form Nesting');
  });
  const part = (name: string) => makePdf(inUserData(name), { size: [80, 80], content: '1 0 0 rg 10 10 60 60 re f' });
  await application.drop([part('하트 (1).pdf')], '#nestThumbsList');
  await shows('#nestThumbsCount', 'Waiting: 1');
  copyFileSync(part('별.pdf'), inUserData('작업 폴더', '별 2.pdf'));
  await vi.waitFor(async () => expect(await text('#nestThumbsCount')).toBe('Waiting: 2'));
  await vi.waitFor(async () =>
    expect(await run(`Boolean(document.querySelector('.thumb-item.processing'))`)).toBe(false),
  );
  await click('#startNesting');
  await becomes('nestingCompleteOverlay', true);
  await click('#nestingCompleteConfirm');
  await vi.waitFor(() => expect(sheets()).toEqual([expect.stringMatching(/001\/k_\d{6}_001\.pdf$/)]));
});
