import { existsSync, mkdirSync, readdirSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, it, vi } from 'vitest';
import { makePdf } from '../engine/testing/makePdf.ts';
import { TestApplication } from './testApplication.ts';
import { PluginStandIn } from './testing/PluginStandIn.ts';
import { LOGIN_ID, WebServiceStandIn } from './testing/WebServiceStandIn.ts';
import { pageOf } from './testPage.ts';

const web = await new WebServiceStandIn().open();
const plugin = await new PluginStandIn().open();
const application = new TestApplication();
const inUserData = (...names: string[]) => join(application.userDataDir, ...names);
const { run, text, click, shows } = pageOf(application);

const layers = [{ name: 'Knife', fixed: true }];

beforeAll(async () => {
  application.saveSettings({
    language: { lang: 'en' },
    hotfolder: { hotFolderPath: inUserData('drop'), enabled: true },
    nesting_options: { outputPath: inUserData('out'), width: 300, height: 200, layers, skipNestingConfirm: true },
  });
  mkdirSync(inUserData('drop'));
  makePdf(inUserData('drop', 'a.pdf'), { size: [80, 80], content: '0 0 60 60 re f' });
  // The browser in which the user logs in is played by `completeLogin`.
  Object.assign(process.env, {
    QK_WEB_SERVICE: web.setting,
    QK_CEP_URL: plugin.setting,
    QK_TEST_OPEN_EXTERNAL: 'skip',
  });
  await application.startForTools();
});
afterAll(async () => {
  await application.remove();
  await Promise.all([web.close(), plugin.close()]);
});

it('logs the user in', async () => {
  await vi.waitFor(() => expect(web.heard('QK.IDENTITY')).toHaveLength(1));
  await shows('#moxtrelStatus', 'Moxtrel Not Connected');
  // A double click: the second login takes the place of the first, and no failure is shown.
  await run(`for (const _ of [1, 2]) document.querySelector('#moxtrelStatus').click()`);
  await vi.waitFor(() => expect(application.log()).toContain('login_result code=ok'));
  web.completeLogin();
  await shows('#moxtrelStatus', 'shop@print.example');
  expect(await text('.toast')).toBeUndefined();
});

it('leads who logs in on the admin pages to the own shop', async () => {
  await run(`qk.send('qk:admin:toggle')`);
  await vi.waitFor(() => expect(web.pages.map(({ url }) => url)).toContain(`/shop/?t=100&id=${LOGIN_ID}`));
  await vi.waitFor(() => expect(web.heard('login')).toMatchObject([{ login_id: LOGIN_ID, token: web.token }]));
  await run(`qk.send('qk:admin:close')`);
});

it('delivers what is handed over while the web service is away', async () => {
  const hand = (feature_key: string) =>
    run(
      `qk.notify('SocketClientToServer', ${JSON.stringify({ type: 'QK.COMMON', action: 'feature_log', feature_key })})`,
    );
  const arrived = () => web.heard('feature_log').map(({ feature_key, token }) => [feature_key, token]);
  web.received.length = 0;
  await run(
    `qk.on('mediator:event', ({ event }) => { window.isOffline ||= event === 'SocketDisconnect'; }), undefined`,
  );
  web.unplug();
  await vi.waitFor(async () => expect(await run('window.isOffline')).toBe(true));
  for (const feature of ['a', 'b', 'c']) await hand(feature);
  web.plugIn();
  await vi.waitFor(() => expect(web.heard('QK.IDENTITY')).toHaveLength(1));
  await hand('d');
  await vi.waitFor(() => expect(arrived()).toEqual(['a', 'b', 'c', 'd'].map((feature) => [feature, web.token])));
  expect(application.log()).toContain('reconnect=true');
  expect(application.log()).not.toContain(web.token);
});

it('opens a confirmed sheet in the design application, whose light follows the link', async () => {
  await click('[data-menu=keyring-irregular]');
  await shows('#illuStatus', 'Illustrator Connected');
  plugin.unplug();
  await shows('#illuStatus', 'Illustrator Not Connected');
  plugin.plugIn();
  await shows('#illuStatus', 'Illustrator Connected');
  expect(plugin.accessKeys).toContain(web.token);

  await shows('#nestThumbsCount', 'Waiting: 1');
  const prepared = () => readdirSync(inUserData('hotfolder', 'queued'), { recursive: true }).map(String);
  await vi.waitFor(() => expect(prepared()).toContainEqual(expect.stringMatching(/_flattened\.svg$/)));
  await click('#startNesting');
  await vi.waitFor(() => expect(plugin.heard('QK_NEST_RESULT')).toHaveLength(1));
  const [opened] = plugin.heard('QK_NEST_RESULT');
  expect(opened).toMatchObject({ layers, spotColorOption: { spotName: 'CutContour', tint: 1 } });
  expect(existsSync(String(opened?.['filePath']))).toBe(true);
});
