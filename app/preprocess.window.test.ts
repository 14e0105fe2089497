import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, it, vi } from 'vitest';
import { TestApplication } from './testApplication.ts';
import { PluginStandIn } from './testing/PluginStandIn.ts';
import { pageOf } from './testPage.ts';

const plugin = await new PluginStandIn().open();
const application = new TestApplication();
const { run, text, click, shows } = pageOf(application);

const files = Object.fromEntries(
  ['logo.AI', 'badge.eps', 'card.pdf', 'poster.ai', 'notes.txt'].map((name) => [
    name.split('.')[0]!,
    join(application.userDataDir, name),
  ]),
) as Record<'logo' | 'badge' | 'card' | 'poster' | 'notes', string>;
const drop = (...dropped: (keyof typeof files)[]) =>
  application.drop(
    dropped.map((name) => files[name]),
    '#preprocessFiles',
  );
const rows = () =>
  run(`[...document.querySelectorAll('#preprocessList .file')]
    .map((row) => [...row.querySelectorAll('.cut, .tag')].map(({ textContent }) => textContent).join(' '))`);
const isCovered = () => run(`document.getElementById('preprocessSpinnerOverlay').checkVisibility()`);
const lastOrder = () => plugin.heard('QK_PREPROCESS').at(-1);

beforeAll(async () => {
  application.saveSettings({ language: { lang: 'en' }, nesting_options: { cutline1: 'Knife' } });
  for (const path of Object.values(files)) writeFileSync(path, '');
  process.env['QK_CEP_URL'] = plugin.setting;
  await application.startForTools();
  await click('[data-menu=preprocess]');
  await shows('#illuStatus', 'Illustrator Connected');
});
afterAll(async () => {
  await application.remove();
  await plugin.close();
});

it('asks for the folder of the results until the settings name one', async () => {
  await shows('#hotfolderGuideTitle', 'Set an output folder to start preprocessing');
  await click('#hotfolderGuideOpen');
  await click('#preprocessOutputLayers [value=White] + button');
  await run(`document.getElementById('preprocessOutputPath').value = '/done'`);
  await run(`document.getElementById('preprocessLayer1').value = ' Design '`);
  await click('#preprocessSave');
  await vi.waitFor(async () => expect(await run(`document.getElementById('hotfolderGuide').hidden`)).toBe(true));
});

it('lets the user out when Illustrator falls silent, and still takes its late answers for the right file', async () => {
  await drop('notes');
  await shows('.toast', 'Unsupported file format. (Only .ai, .eps, .pdf are supported)');
  await drop('logo', 'badge', 'notes');
  await shows('#preprocessCount', '(2)');
  await drop('logo');
  await shows('.toast', 'File has already been added.');

  // Two minutes pass at once.
  await run(`{ const wait = setTimeout; window.setTimeout = (then, ms) => wait(then, ms === 120000 ? 300 : ms); }`);
  plugin.openFiles.add(files.logo);
  plugin.silentFrom = 1;
  await click('#preprocessStart');
  await shows('.toast span', '"logo.AI" is already open in Illustrator.');
  await vi.waitFor(async () => expect(await rows()).toEqual(['logo.AI 2 items', 'badge.eps']));
  expect(lastOrder()).toMatchObject({
    filePaths: [files.logo, files.badge],
    options: {
      outputPath: '/done',
      layer1: 'Design',
      layer2: '',
      layers: [{ name: 'Knife', fixed: true }, { name: 'Front' }, { name: 'Back' }],
    },
  });
  expect(await text('#preprocessSpinnerOverlay small')).toBe('logo.AI (1/2)');
  await vi.waitFor(async () => expect(await run(`document.querySelector('.silent').checkVisibility()`)).toBe(true));
  await click('.silent button');
  expect(await isCovered()).toBe(false);

  await click('#preprocessList .file button');
  plugin.send({ type: 'QK_PREPROCESS_GROUP_PROGRESS', fileIndex: 1, groupCount: 3, groupTotal: 3 });
  await vi.waitFor(async () => expect(await rows()).toEqual(['badge.eps 3 items']));
  await click('#preprocessStart');
  await shows('.toast', 'All files have already been completed.');
});

it('sends only what is not done, and marks a file without the layers', async () => {
  plugin.silentFrom = Number.POSITIVE_INFINITY;
  plugin.filesWithoutLayer.add(files.card);
  await drop('card', 'poster');
  await shows('#preprocessCount', '(3)');
  await click('#preprocessStart');
  await shows('.toast', 'Preprocessing Complete (2 files)');
  expect(lastOrder()?.['filePaths']).toEqual([files.card, files.poster]);
  expect(await rows()).toEqual(['badge.eps 3 items', 'card.pdf No target layer', 'poster.ai 2 items']);
  expect(await isCovered()).toBe(false);
});

it('uncovers the window when the link to Illustrator drops, and says that nothing can start without it', async () => {
  plugin.send({ type: 'QK_PREPROCESS_START', fileName: 'card.pdf', fileIndex: 0, fileTotal: 2 });
  await vi.waitFor(async () => expect(await isCovered()).toBe(true));
  plugin.unplug();
  await vi.waitFor(async () => expect(await isCovered()).toBe(false));
  expect(await text('.toast')).toMatch(/^The connection to Illustrator was lost/);
  await click('#preprocessStart');
  await shows('.toast span', 'Illustrator is not connected. Open it, then start again.');
});
