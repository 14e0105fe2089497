import { execFileSync } from 'node:child_process';
import { closeSync, constants, mkdirSync, openSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, it, vi } from 'vitest';
import { TestApplication } from './testApplication.ts';
import { pageOf } from './testPage.ts';

const application = new TestApplication();
const inSettings = (name: string) => join(application.userDataDir, 'settings', name);

beforeAll(async () => {
  mkdirSync(inSettings('.'), { recursive: true });
  writeFileSync(inSettings('language.json'), '{"lang":"ja"}');
  const session = { companyId: '', qkId: null, user: { name: 'Studio <b>' }, savedAt: 1 };
  writeFileSync(join(application.userDataDir, 'qk_auth_session.json'), JSON.stringify(session));
  await application.startForTools();
});
afterAll(() => application.remove());

const { run, text, click, shows } = pageOf(application);
const isShown = (selector: string) => run(`document.querySelector('${selector}').checkVisibility()`);

it('starts in the saved language, shows the kept login, and changes the language without a reload', async () => {
  await shows('#pageTitle', '入稿受付');
  await shows('#moxtrelStatus', 'Studio <b>');
  await vi.waitFor(async () => expect(await run('sidebarLangSelect.value')).toBe('ja'));
  const withoutText = `[...document.querySelectorAll('[data-i18n]:not([data-i18n-attr])')].filter((element) => !element.textContent)`;
  expect(await run(`${withoutText}.map((element) => element.dataset.i18n)`)).toEqual([]);

  await run(
    `window.stays = true; sidebarLangSelect.value = 'en'; sidebarLangSelect.dispatchEvent(new Event('change'))`,
  );
  await shows('#pageTitle', 'Customer Intake');
  await shows('#moxtrelStatus', 'Studio <b>');
  expect(await run('[window.stays, document.documentElement.lang]')).toEqual([true, 'en']);
  expect(JSON.parse(readFileSync(inSettings('language.json'), 'utf8'))).toMatchObject({ lang: 'en' });
});

it('goes from screen to screen, and folds the menu away', async () => {
  await click('[data-menu=sticker-sheet]');
  expect(await text('#pageTitle')).toBe('Sticker Sheet');
  await click('[data-menu=sticker-group]');
  expect(await text('#pageTitle')).toBe('Die Cut');
  expect(await run(`[...document.querySelectorAll('.menu-item.active')].map((item) => item.dataset.menu)`)).toEqual([
    'sticker-diecut',
  ]);

  const press = (key: string) =>
    run(
      `document.dispatchEvent(new KeyboardEvent('keydown', { key: '${key}', ctrlKey: true })), sidebar.offsetWidth < 100`,
    );
  expect([await press('b'), await press('b'), await press('B')]).toEqual([true, false, false]);
  await click('#toggleSidebar');
  expect([await text('#toggleSidebar'), await isShown('.menu-text')]).toEqual(['▶', false]);
  await click('#toggleSidebar');
});

it('shows the buttons of the screen, and sends the user to the folder setting that it lacks', async () => {
  const buttons = `['startNesting', 'settingsBtn', 'illuStatus'].map((id) => document.getElementById(id).checkVisibility())`;
  await click('[data-menu=customer-intake]');
  expect(await run(buttons)).toEqual([false, false, false]);
  await click('[data-menu=keyring-irregular]');
  await vi.waitFor(async () => expect(await isShown('#hotfolderGuide')).toBe(true));
  expect(await run(buttons)).toEqual([true, true, true]);
  expect(await text('#hotfolderGuideSub')).toBe('Set the hot folder and output path in Free-form Nesting settings.');
  await click('#hotfolderGuideOpen');
  await vi.waitFor(async () => expect(await isShown('#settingsModal')).toBe(true));
  await run(`document.activeElement.dispatchEvent(new KeyboardEvent('keydown', { key: 'Escape', bubbles: true }))`);
  expect(await isShown('#settingsModal')).toBe(false);

  // Its settings are read when the user has gone on: the card must not come back.
  await run(`for (const menu of ['preprocess', 'keyring-irregular', 'customer-intake'])
    document.querySelector('[data-menu=' + menu + ']').click()`);
  await run(`qk.invoke('settings:load', 'hotfolder')`);
  expect(await isShown('#hotfolderGuide')).toBe(false);

  await click('[data-menu=keyring-irregular]');
  await vi.waitFor(async () => expect(await isShown('#hotfolderGuide')).toBe(true));
  const hotFolderPath = JSON.stringify(join(application.userDataDir, 'hot'));
  await run(`qk.invoke('settings:save', 'hotfolder', { hotFolderPath: ${hotFolderPath} })`);
  await run(`qk.notify('HotfolderSettingsSaved')`);
  await vi.waitFor(async () => expect(await isShown('#hotfolderGuide')).toBe(false));
});

it('lets files through to the list while the account menu or a message lies above it', async () => {
  const notes = join(application.userDataDir, 'notes.txt');
  writeFileSync(notes, 'no part');
  await click('[data-menu=keyring-irregular]');
  const covers: [open: string, cover: string][] = [
    ['moxtrelStatus.click()', '#accountMenuBackdrop'],
    [`qk.notify('NestingError', { userMessage: 'No paper' })`, '#nestErrorPopup'],
  ];
  for (const [open, cover] of covers) {
    await run(`document.querySelector('.toast .icon-btn')?.click(); ${open}`);
    await vi.waitFor(async () => expect(await isShown(cover)).toBe(true));
    await application.drop([notes], '#nestThumbsList');
    await shows('.toast', 'Only PDF files are supported.');
  }
});

it('saves the settings of a sticker product only when they are whole, and says what is missing', async () => {
  const set = (id: string, value: string) =>
    run(`{ const field = document.getElementById('${id}'); field.value = ${JSON.stringify(value)};
      field.dispatchEvent(new Event('change', { bubbles: true })); }`);
  const saved = () => run(`qk.invoke('settings:load', 'sticker_nesting_options')`);
  const hotFolderPath = join(application.userDataDir, 'stickers');
  await run(`qk.invoke('settings:save', 'sticker_nesting_options', { gap: 7 })`);
  writeFileSync(inSettings('hotfolder-sticker.json'), '{'); // Damaged, it must not cost the other record.
  await click('[data-menu=sticker-diecut]');
  await click('#settingsBtn');
  await vi.waitFor(async () => expect(await run(`document.getElementById('stkrGap').value`)).toBe('7'));
  await click('#stkrSettingsModal [data-tab=cutline]');
  await set('stkrDieCutName', '');
  await click('#stkrSave');
  await shows('.toast', 'Please set the Hot Folder path');
  expect(await text('#stkrSettingsModal .tab.active')).toBe('General');
  await set('stkrHotFolder', hotFolderPath);
  await click('#stkrSave');
  await shows('.toast', 'Enter a die-cut name.');
  expect(await run('document.activeElement.id')).toBe('stkrDieCutNameOwn');
  expect(await saved()).toEqual({ gap: 7 });

  await set('stkrDieCutNameOwn', 'Knife');
  await click('#stkrSettingsModal [data-tab=regmark]');
  await click('#stkrRegisterMarkTypeCircle');
  await click('#stkrSave');
  await shows('.toast', 'Sticker settings have been saved');
  expect(await saved()).toMatchObject({
    gap: 7,
    dieCutSpotName: 'Knife',
    registerMarkType: 'circle',
    layers: [{ name: 'Register Mark' }, { name: 'Knife' }, { name: 'PerfCutContour' }, { name: 'Image' }],
  });
  expect(await run(`qk.invoke('settings:load', 'hotfolder-sticker')`)).toMatchObject({ hotFolderPath, enabled: true });
  expect(await isShown('#stkrSettingsModal')).toBe(false);
});

/** A record that can't be read before it is written: until then, a pipe lets whoever reads it wait. */
function heldRecord(key: string) {
  const path = inSettings(`${key}.json`);
  execFileSync('mkfifo', [path]);
  const open = () => openSync(path, constants.O_WRONLY | constants.O_NONBLOCK); // Fails while nobody reads.
  return {
    open,
    write: async (record: object) => {
      const pipe = await vi.waitFor(open);
      writeFileSync(pipe, JSON.stringify(record));
      closeSync(pipe);
    },
    remove: () => rmSync(path),
  };
}

it('opens a settings window once, when its values are there, unless the user has gone on', async () => {
  const sizes = heldRecord('custom_sizes');
  const answer = async (size: string) => {
    await sizes.write({ sizes: [size] });
    const isListed = `document.querySelector('#stgSizePreset [value="${size}"]') !== null`;
    await vi.waitFor(async () => expect(await run(isListed)).toBe(true));
  };
  await click('[data-menu=keyring-irregular]');
  await click('#settingsBtn');
  await click('[data-menu=sticker-diecut]');
  await answer('321x123');
  expect(await isShown('#settingsModal')).toBe(false);

  await click('[data-menu=keyring-irregular]');
  await run('settingsBtn.click(), settingsBtn.click()');
  await shows('.settings-notification', 'Reading the saved settings…');
  expect(await isShown('#settingsModal')).toBe(false);
  await answer('456x123');
  expect(await isShown('#settingsModal')).toBe(true);
  for (const _ of 'the records of this window') await run(`qk.invoke('settings:load', 'hotfolder')`);
  expect(sizes.open).toThrow('ENXIO');
  sizes.remove();
  await application.press('Escape');
});

it('lets nothing be changed while settings are saved, and opens them again with what was saved', async () => {
  const modal = '#preprocessSettingsModal';
  await click('[data-menu=preprocess]');
  await click('#settingsBtn');
  await vi.waitFor(async () => expect(await isShown(modal)).toBe(true));
  const before = heldRecord('preprocess_options'); // It is looked at before it is replaced.
  await run(`preprocessLayer1.value = 'Print', preprocessSave.focus(), preprocessSave.click()`);
  expect(await run(`preprocessLayer1.closest('[inert]') !== null && preprocessSave.disabled`)).toBe(true);
  await vi.waitFor(async () => expect(await run('document.activeElement === document.body')).toBe(true));
  const pipe = await vi.waitFor(before.open);
  renameSync(inSettings('.'), inSettings('../away'));
  writeFileSync(pipe, '{}');
  closeSync(pipe);
  await shows('.toast', 'Failed to save settings');
  renameSync(inSettings('../away'), inSettings('.'));

  await application.press('Enter');
  expect(await run('preprocessSave.disabled')).toBe(true);
  await application.press('Escape');
  await run(`preprocessLayer1.value = '', settingsBtn.click()`);
  await before.write({});
  await shows('.toast', 'Preprocessing settings have been saved');
  await vi.waitFor(async () => expect(await isShown(modal)).toBe(true));
  expect(await run(`[preprocessLayer1.value, preprocessLayer1.closest('[inert]')]`)).toEqual(['Print', null]);
  await application.press('Escape');
});

it('shows a settings window with its saved values when the language changes, too', async () => {
  rmSync(inSettings('preprocess_options.json'));
  const record = heldRecord('preprocess_options');
  const isOpen = () => isShown('#preprocessSettingsModal');
  const answer = async (layer1: string) => {
    await record.write({ layer1 });
    await vi.waitFor(async () => expect(await run('preprocessLayer1.value')).toBe(layer1));
  };
  await run('settingsBtn.click()');
  for (const [language, save] of Object.entries({ ja: '保存', en: 'Save' })) {
    await run(`qk.invoke('i18n:changeLanguage', '${language}')`);
    await shows('#preprocessSave', save);
    await answer(language);
    expect(await isOpen()).toBe(false);
    for (let read = 1; !(await isOpen()); read += 1) await answer(`${language} ${read}`);
  }
  record.remove();
  await application.press('Escape');
});

it('lets the language be changed as soon as the saved one is shown', async () => {
  rmSync(inSettings('language.json'));
  const language = heldRecord('language');
  await application.reload();
  await language.write({ lang: 'en' });
  await vi.waitFor(async () => expect(await run('sidebarLangSelect.disabled')).toBe(true));
  await language.write({ lang: 'ja' });
  await vi.waitFor(async () => expect(await run('sidebarLangSelect.disabled')).toBe(false));
  expect(await run('sidebarLangSelect.value')).toBe('ja');
  language.remove();
});

it('shows the links in the header, the account menu, and a login that cannot start', async () => {
  await run(`qk.notify('ILLUSTRATOR.STATUS_CHANGED', { connected: true })`);
  await shows('#illuStatus', 'Illustrator Connected');

  await click('#moxtrelStatus');
  expect([await text('#accountMenuEmail'), await isShown('#accountMenu')]).toEqual(['Studio <b>', true]);
  await run(`document.dispatchEvent(new KeyboardEvent('keydown', { key: 'Escape' }))`);
  expect(await isShown('#accountMenu')).toBe(false);

  await click('#moxtrelStatus');
  await click('#accountMenuLogout');
  await shows('#moxtrelStatus', 'Moxtrel Not Connected');
  // No link to the web service in this run.
  await click('#moxtrelStatus');
  await shows('.toast', "Couldn't start sign-in. Please try again in a moment.");
});

it('tells of an update from its discovery to the restart', async () => {
  await run(`qk.notify('UPDATE.AVAILABLE', { version: '<i>2</i>', currentVersion: '1' })`);
  await shows('#updateChip .cut', 'New version <i>2</i> is available (current: 1)');
  await run(`qk.invoke('i18n:changeLanguage', 'ja')`);
  await shows('#updateChip .cut', '新しいバージョン <i>2</i> があります（現在：1）');
  await run(`qk.invoke('i18n:changeLanguage', 'en')`);
  await run(`qk.notify('UPDATE.PROGRESS', { percent: 42.6 })`);
  await vi.waitFor(async () =>
    expect(await run(`document.querySelector('#updateChip .bar i').style.width`)).toBe('43%'),
  );
  await run(`qk.notify('UPDATE.ERROR', { error: 'no net' })`);
  await shows('#updateActionBtn', 'Download');

  await click('#updateCloseBtn');
  await run(`qk.notify('UPDATE.PROGRESS', { percent: 90 })`);
  await run(`qk.notify('UPDATE.DOWNLOADED', { version: '2' })`);
  await shows('#updateActionBtn', 'Restart');
  expect(await isShown('#updateChip')).toBe(true);
});
