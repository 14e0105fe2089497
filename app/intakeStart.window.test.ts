import { mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, it, vi } from 'vitest';
import { TestApplication } from './testApplication.ts';
import { WebServiceStandIn } from './testing/WebServiceStandIn.ts';
import { pageOf } from './testPage.ts';

const application = new TestApplication();
const web = await new WebServiceStandIn().open();
web.managerShowsDirect = false;
const home = mkdtempSync(join(tmpdir(), 'intake-home-'));
const { run, text, click, shows } = pageOf(application);
const onManagerPage = (script: string) => application.run(script, `${web.origin}/bridge/manager`);

beforeAll(async () => {
  application.saveSettings({ language: { lang: 'en' } });
  // Folders that nobody has chosen lie in the user's home; the browser for the login is played by `completeLogin`.
  Object.assign(process.env, { HOME: home, QK_WEB_SERVICE: web.setting, QK_TEST_OPEN_EXTERNAL: 'skip' });
  await application.startForTools();
});
afterAll(async () => {
  await application.remove();
  await web.close();
  rmSync(home, { recursive: true, force: true });
});

it('leads an empty computer to the first file of a customer in three steps', async () => {
  const states = () => run(`[...document.querySelectorAll('.step')].map((step) => step.dataset.state)`);
  await vi.waitFor(async () => expect(await states()).toEqual(['current', 'todo', 'todo']));
  expect(await run('[intakeStepCopyLater.disabled, intakeStepCopyLater.title]')).toEqual([
    true,
    'Choose the receive folder (②) first',
  ]);

  // A double click saves once. A folder that is slow to answer is not taken: then the user tries again.
  await vi.waitFor(async () => {
    if (!(await run('intakeStepSaveDefault.checkVisibility()'))) return;
    await run(`for (const _ of [1, 2]) intakeStepSaveDefault.click()`);
    throw new Error('Not saved yet');
  });
  expect(await states()).toEqual(['current', 'done', 'todo']);
  await click('#intakeLoginBtn');
  await vi.waitFor(() => expect(application.log()).toContain('login_result code=ok'));
  web.completeLogin();
  await shows('#intakeStepLogin .desc', 'Signed in · shop@print.example');
  expect(await states()).toEqual(['done', 'done', 'current']);
  await click('#intakeStepCopyLater');

  await vi.waitFor(async () => expect(await onManagerPage('document.title')).toBe('Submissions'));
  expect(await run('intakeLoginPrompt.checkVisibility()')).toBe(false);
  const saved = JSON.parse(readFileSync(join(application.userDataDir, 'settings', 'customer_intake.json'), 'utf8'));
  expect(saved).toMatchObject({ savePath: join(home, 'moxtrel_output', 'intake') });

  web.announceIntakeFile(web.addIntakeFile(web.serveFile('design.pdf', Buffer.from('no PDF'))));
  const received = () => readdirSync(saved.savePath, { recursive: true }).map(String);
  await vi.waitFor(() => expect(received()).toContainEqual(expect.stringMatching(/design\.pdf$/)));
});

it('takes dropped files, asks before it takes more than a hundred, and lists what came of them', async () => {
  const files = Array.from({ length: 101 }, (_, at) => join(home, `${at}.zip`));
  const other = join(home, 'notes.txt');
  for (const file of [...files, other]) writeFileSync(file, file);
  const strip = '#intakeDirectStrip';
  const open = () => run(`[...document.querySelectorAll('.cover.active')].map(({ id }) => id)`);

  await application.drop([home, other], strip);
  await vi.waitFor(async () =>
    expect(await text(strip)).toContain('No files could be added · Not added 2 (format 1, folder 1)'),
  );

  await application.drop([...files, other], strip);
  await shows('#intakeDirectConfirm .question', 'Adding 101 files. Processing will take a while.');
  await application.press('Escape');
  expect(await open()).toEqual([]);
  await click(`${strip} [data-does=clear]`);
  await shows(strip, 'Drag files here · Add files');

  await application.drop([...files, other], strip);
  await vi.waitFor(async () => expect(await open()).toEqual(['intakeDirectConfirm']));
  await application.press('Enter');
  await vi.waitFor(async () => expect(await text(strip)).toContain('Added 101 · Not added 1 (format 1) · Saved to'));

  await click('#intakeDirectHistoryBtn');
  await vi.waitFor(async () => expect(await text('#intakeDirectHistory tr')).toMatch(/101 files.*(Processing|Failed)/));
  await application.drag('#intakeDirectHistory td', '#intakeDirectStrip'); // As text is selected.
  expect(await open()).toEqual(['intakeDirectHistory']);
  await run(`qk.invoke('i18n:changeLanguage', 'ja')`);
  await shows('#intakeDirectHistory header', '直接入稿の履歴×');
  await vi.waitFor(async () => expect(await text('#intakeDirectHistory tr')).toContain('101ファイル'));
  await click('#intakeDirectHistory [data-does=result]');
  await vi.waitFor(async () => expect(await open()).toHaveLength(2));
  await application.press('Escape');
  expect(await open()).toEqual(['intakeDirectHistory']);
  await application.press('Escape');
  expect(await open()).toEqual([]);
});

it('grows towards files that are dragged over the manager page, and shrinks when they are gone', async () => {
  const heights = async () => [await run('intakeDirectStrip.offsetHeight'), await onManagerPage('innerHeight')];
  const [low, high] = (await heights()) as [number, number];
  await vi.waitFor(async () => {
    await onManagerPage(`{
      const dataTransfer = new DataTransfer();
      dataTransfer.items.add(new File([], 'design.pdf'));
      dispatchEvent(new DragEvent('dragover', { dataTransfer }));
    }`);
    expect(await heights()).toEqual([expect.toSatisfy((now) => now >= 160), expect.toSatisfy((now) => now < high)]);
  });
  await vi.waitFor(async () => expect(await heights()).toEqual([low, high]));
});

it('goes with its screen, also when that is left before the settings are read', async () => {
  await click('[data-menu=keyring-irregular]');
  await vi.waitFor(() => expect(onManagerPage('1')).rejects.toThrow());
  await run(`for (const menu of ['customer-intake', 'keyring-irregular'])
    document.querySelector('[data-menu=' + menu + ']').click()`);
  await run(`qk.invoke('settings:load', 'hotfolder')`);
  await new Promise((resolve) => setTimeout(resolve, 500));
  await expect(onManagerPage('1')).rejects.toThrow();
  const gone = ['intakeDirectStrip', 'intakeDirectAddBtn', 'intakeDirectHistoryBtn', 'intakeLoginPrompt'];
  expect(await run(`${JSON.stringify(gone)}.filter((id) => document.getElementById(id).checkVisibility())`)).toEqual(
    [],
  );

  await click('[data-menu=customer-intake]');
  await vi.waitFor(async () => expect(await onManagerPage('document.title')).toBe('Submissions'));
  const width = () => onManagerPage('innerWidth');
  const before = (await width()) as number;
  await click('#toggleSidebar');
  await vi.waitFor(async () => expect(await width()).toBeGreaterThan(before));
});
