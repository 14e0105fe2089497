import { afterAll, beforeAll, expect, test } from 'vitest';
import { APP_ORIGIN } from '../../shared/address.ts';
import type { HostWindow, Sender } from '../index.ts';
import { TestHost } from './testHost.ts';

const home = new TestHost({
  'renderer/index.html': '<!doctype html><title>Test</title><p>Hello</p>',
  'page/main.js': `
    globalThis.app = {
      invoke: (channel, ...args) => hostPage.invoke(channel, ...args),
      send: (channel, payload) => hostPage.send(channel, payload),
      greeting: hostPage.argument('greeting'),
      heard: [],
    };
    hostPage.on('news', (payload) => app.heard.push(payload));
  `,
});
const host = home.create();
let window: HostWindow;

beforeAll(async () => {
  const t0 = performance.now();
  await host.start();
  console.log('start', performance.now() - t0);
  window = await host.openMainWindow({
    title: 'Test',
    width: 1000,
    height: 700,
    theme: 'dark',
    script: 'main',
    arguments: { greeting: 'hello' },
  });
  console.log('window', performance.now() - t0);
  await window.page.load(`${APP_ORIGIN}/renderer/index.html`);
  console.log('loaded', performance.now() - t0);
}, 20_000);

afterAll(async () => home.remove());

test('a page asks and is answered, and the host knows who asked', async () => {
  const senders: Sender[] = [];
  host.channels.handle('add', (sender, a, b) => {
    senders.push(sender);
    return (a as number) + (b as number);
  });
  host.channels.handle('fail', () => {
    throw new Error('No paper');
  });

  expect(await window.page.runScript('app.invoke("add", 2, 3)')).toBe(5);
  expect(senders).toEqual([{ page: window.page, origin: APP_ORIGIN, isMainFrame: true }]);
  expect(await window.page.runScript('app.invoke("fail").catch((error) => error.message)')).toBe('No paper');
  expect(await window.page.runScript('app.greeting')).toBe('hello');
});
