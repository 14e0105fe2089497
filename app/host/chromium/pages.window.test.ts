import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, describe, expect, test, vi } from 'vitest';
import { APP_ORIGIN, localFileAddress } from '../../shared/address.ts';
import type { Cookie, Download, HostPage, HostView } from '../index.ts';
import type { ChromiumHost } from './ChromiumHost.ts';
import type { ChromiumView } from './ChromiumView.ts';
import type { ChromiumWindow } from './ChromiumWindow.ts';
import { shellManifestId } from './shell/Shell.ts';
import { openSite, TestHost } from './testHost.ts';

const START = `${APP_ORIGIN}/renderer/index.html`;
const home = new TestHost({
  'renderer/index.html': '<!doctype html><title>Test</title>',
  'renderer/other.html': '<!doctype html><title>Other</title>',
  'page/main.js': 'globalThis.tell = (value) => hostPage.invoke("who", value);',
  'page/manager.js': 'globalThis.tell = (value) => hostPage.invoke("who", value);',
});
let site: Awaited<ReturnType<typeof openSite>>;
/** What the site was asked for, as "path cookie". */
const visits: string[] = [];
/** Then nobody there answers. */
let isSiteAway = false;
let host: ChromiumHost;
let window: ChromiumWindow;
let view: ChromiumView;

async function open(): Promise<void> {
  host = await home.start();
  await openWindow();
}

async function openWindow(): Promise<void> {
  window = await host.openMainWindow({ title: 'Test', width: 1000, height: 700, theme: 'dark', script: 'main' });
  await window.page.load(START);
}

beforeAll(async () => {
  site = await openSite((request, response) => {
    if (isSiteAway) return void request.socket.destroy();
    visits.push(`${request.url} ${request.headers.cookie ?? ''}`.trim());
    if (request.url === '/file') {
      response.setHeader('content-disposition', 'attachment; filename="plan 1.pdf"');
      response.end('x');
    } else if (request.url === '/slow') {
      response.setHeader('content-type', 'text/html');
      setTimeout(() => response.write('<!doctype html><title>Slow</title>'), 200);
      setTimeout(() => response.end('<p>All of it'), 500);
    } else if (request.url === '/refused') {
      response.writeHead(403).end('Please log in');
    } else if (request.url === '/login') {
      response.setHeader('set-cookie', ['login=1; Path=/; SameSite=Lax', 'other=2; Path=/']);
      response.end();
    } else {
      response.setHeader('content-type', 'text/html');
      response.end(`<!doctype html><title>${request.url}</title><p>${request.headers['user-agent']}`);
    }
  });
  await open();
  view = await host.createView({ partition: 'persist:manager', script: 'manager' });
});

afterAll(async () => {
  await home.remove();
  site.close();
});

describe('cookie stores', () => {
  const cookie = { value: '1', path: '/', secure: false, httpOnly: true, sameSite: 'lax' } as const;
  const later = Math.round(Date.now() / 1000) + 5000;

  test('are apart, usable without a view, and outlive a restart', async () => {
    const manager = host.session('persist:manager');
    const admin = host.session('persist:admin');
    await manager.setCookie(site.origin, { ...cookie, name: 'shop', value: 'manager', expirationDate: later });
    await admin.setCookie(site.origin, { ...cookie, name: 'shop', value: 'admin', expirationDate: later });
    const other = await host.createView({ partition: 'persist:admin' });
    await view.page.load(`${site.origin}/from-manager`);
    await other.page.load(`${site.origin}/from-admin`);
    expect(visits).toEqual(expect.arrayContaining(['/from-manager shop=manager', '/from-admin shop=admin']));

    await host.close();
    await open();
    view = await host.createView({ partition: 'persist:manager', script: 'manager' });
    await view.page.load(`${site.origin}/again`);
    expect(visits).toContain('/again shop=manager');
    expect(await host.session('persist:admin').cookies(site.origin)).toEqual([
      { ...cookie, name: 'shop', value: 'admin', domain: '127.0.0.1', expirationDate: later },
    ]);
    expect(await host.session().cookies()).toEqual([]);
  });

  test('tell of changes, also those that a page makes, and forget what is removed', async () => {
    const session = host.session('persist:manager');
    const changes: string[] = [];
    const stop = session.onCookieChanged(({ name, value }: Cookie, removed) => {
      changes.push(`${removed ? '-' : '+'}${name}=${value}`);
    });
    await session.cookies(); // What is there by then is no change.
    await view.page.runScript('document.cookie = "page=1; max-age=1000"');
    await vi.waitFor(() => expect(changes).toEqual(['+page=1']));
    await session.removeCookie(site.origin, 'page');
    expect(changes).toEqual(['+page=1', '-page=1']);
    await session.flush();
    expect((await session.cookies()).map(({ name }) => name)).toEqual(['shop']);
    expect(changes).toHaveLength(2);
    stop();
  });

  test('take response headers as the application rewrites them', async () => {
    const session = host.session('persist:manager');
    session.setResponseRewrite(
      (address) => address.startsWith(site.origin),
      (headers) =>
        headers.map(({ name, value }) => ({
          name,
          value:
            name.toLowerCase() === 'set-cookie' ? value.replace('SameSite=Lax', 'SameSite=Strict; Max-Age=50') : value,
        })),
    );
    await view.page.runScript('fetch("/login").then((answer) => answer.text())');
    const cookies = await session.cookies(site.origin);
    expect(cookies.find(({ name }) => name === 'login')).toMatchObject({ sameSite: 'strict' });
    expect(cookies.find(({ name }) => name === 'other')).toMatchObject({ sameSite: 'unspecified' });
  });
});

describe('pages', () => {
  test('go where the application lets them, and open only the windows it allows', async () => {
    const { page } = window;
    const asked: string[] = [];
    page.setNavigationRule((target) => target === START);
    page.setWindowOpenRule((address) => {
      asked.push(address.slice(site.origin.length));
      return address.endsWith('/child') ? { action: 'child', script: 'main' } : { action: 'deny' };
    });
    const senders: unknown[] = [];
    host.channels.handle('who', (sender, value) => senders.push([sender.page, sender.origin, value]));

    for (const address of [
      `${site.origin}/away`,
      `${APP_ORIGIN}/renderer/other.html`,
      'about:blank',
      'data:text/html,x',
    ]) {
      await page.runScript(`void (location.href = ${JSON.stringify(address)})`);
    }
    await page.runScript(`{
      document.body.innerHTML = '<a target="_blank"></a><a target="name" rel="opener"></a><form target="_blank"></form>';
      const [blank, named] = document.links.length ? document.links : document.querySelectorAll('a');
      blank.href = '${site.origin}/blank'; blank.click();
      named.href = '${site.origin}/named'; named.click();
      document.forms[0].action = '${site.origin}/form'; document.forms[0].submit();
      open('${site.origin}/child');
      0;
    }`);
    await vi.waitFor(() => expect(asked.sort()).toEqual(['/blank', '/child', '/form?', '/named']));
    await vi.waitFor(() => expect(host.windows()).toHaveLength(2));
    const child = host.windows()[1]!;
    await vi.waitFor(() => expect(child.page.url).toBe(`${site.origin}/child`));
    await child.page.runScript('tell("child")');
    await page.runScript('tell("main")');
    expect(senders).toEqual([
      [child.page, site.origin, 'child'],
      [page, APP_ORIGIN, 'main'],
    ]);
    expect(page.url).toBe(START);
    expect(visits).not.toContain('/away');

    const closed = vi.fn();
    child.onClosed(closed);
    await child.close();
    expect(closed).toHaveBeenCalled();
    expect(host.windows()).toEqual([window]);
  });

  test('of the network never see the application’s own files', async () => {
    const attempts = `Promise.allSettled([fetch('${START}', { mode: 'no-cors' }), new Promise((resolve, reject) => {
      const frame = document.createElement('iframe');
      frame.onload = () => (frame.contentDocument ? reject() : resolve('loaded'));
      frame.src = '${START}';
      document.body.append(frame);
      setTimeout(reject, 300);
    })]).then((results) => results.map(({ status }) => status))`;
    expect(await view.page.runScript(attempts)).toEqual(['rejected', 'rejected']);
    const before = view.page.url;
    // Nor do they start a program.
    for (const address of [START, 'tel:1']) await view.page.runScript(`void (location.href = '${address}')`);
    await new Promise((resolve) => setTimeout(resolve, 200));
    expect(view.page.url).toBe(before);
    expect(await view.page.runScript('location.origin')).toBe(site.origin);
  });

  test('tell of their loading, and take styles, scripts and another user agent', async () => {
    const { page } = view;
    const events: string[] = [];
    page.onNavigating((target) => events.push(`to ${target.slice(site.origin.length)}`));
    page.onLoaded(() => events.push('loaded'));
    page.onStoppedLoading(() => events.push('stopped'));
    host.session('persist:manager').setUserAgent('Tester/1.0');
    await page.load(`${site.origin}/page`);
    // On a busy machine the page before may stop only now.
    await vi.waitFor(() => expect(events.slice(events.indexOf('to /page'))).toEqual(['to /page', 'loaded', 'stopped']));
    events.length = 0;
    await page.load(`${site.origin}/page#part`);
    expect(events.filter((event) => event !== 'stopped')).toEqual([]);
    await page.insertStyle('p { color: rgb(1, 2, 3); }');
    expect(
      await page.runScript(
        '[document.querySelector("p").textContent, getComputedStyle(document.querySelector("p")).color]',
      ),
    ).toEqual(['Tester/1.0', 'rgb(1, 2, 3)']);
    await page.reload();
    expect(await page.runScript('getComputedStyle(document.querySelector("p")).color')).toBe('rgb(0, 0, 0)');
    await expect(page.load('http://127.0.0.1:1/')).rejects.toThrow('127.0.0.1:1');
    // Not to be taken for the browser's words on the address before, which may come only now.
    await page.load(`${site.origin}/slow`);
    expect(await page.runScript('document.body.innerText')).toBe('All of it');
    await expect(page.runScript('throw new Error("No ink")')).rejects.toThrow('No ink');
  });

  test('show the application’s words while the network does not bring them, and come back by themselves', async () => {
    const { page } = await host.createView({ partition: 'persist:manager' });
    host.setUnreachablePage(() => '<meta http-equiv="refresh" content="1"><p>No line');
    isSiteAway = true;
    await page.load(`${site.origin}/orders`);
    const shown = () => page.runScript('document.body.innerText + document.title');
    expect(await shown()).toBe('No line');
    isSiteAway = false;
    await vi.waitFor(async () => expect(await shown()).toContain('/orders'));
    await page.destroy();
  });

  test('come back after a crash, and after a reload of the window they are still there', async () => {
    const { page } = window;
    await page.runScript('globalThis.before = true');
    await page.frame.window.target.send('Page.reload');
    await new Promise((resolve) => setTimeout(resolve, 300));
    expect(await page.runScript('globalThis.before')).toBe(true);
    page.target.send('Page.crash').catch(() => undefined);
    await vi.waitFor(async () => expect(await page.runScript('typeof before + typeof tell')).toBe('undefinedfunction'));
    expect(home.said.join()).toContain('crashed');
  });

  test('leave their downloads to the application, which gets only complete files', async () => {
    const downloads: unknown[] = [];
    const take = async ({ address, fileName, file }: Download) => {
      const content = await file.then((path) => readFileSync(path, 'utf8'), String);
      downloads.push([address.replace(site.origin, ''), fileName, content]);
    };
    host.session().onDownload(take);
    host.session('persist:manager').onDownload(take);
    const click = (page: HostPage, address: string, name = '') =>
      page.runScript(`{
        const link = document.createElement('a');
        link.download = '${name}';
        link.href = ${address};
        link.click();
      }`);
    const own = localFileAddress(home.write('job/original.pdf', 'x'));
    await click(window.page, JSON.stringify(own), 'order.pdf');
    await vi.waitFor(() => expect(downloads).toEqual([[own, 'order.pdf', expect.any(String)]]));
    await view.page.load(site.origin);
    await click(view.page, '"/file"');
    await click(view.page, 'URL.createObjectURL(new Blob(["made here"]))', 'list.csv');
    await click(view.page, '"/refused"');
    // Files of this computer are for the application's own pages.
    await click(view.page, JSON.stringify(own));
    await vi.waitFor(() => expect(downloads).toHaveLength(4));
    expect(downloads).toEqual(
      expect.arrayContaining([
        ['/file', 'plan 1.pdf', 'x'],
        [expect.stringContaining('blob:'), 'list.csv', 'made here'],
        ['/refused', expect.any(String), expect.stringContaining('Error')],
      ]),
    );
    await vi.waitFor(() => expect(readdirSync(join(home.userDataDir, 'browser-parcels'))).toEqual([]));
  });
});

describe('views in the window', () => {
  /** The page at a point of the window, asked by a click there. */
  test('show over the page at their place, one at a time', async () => {
    const other = await host.createView({ partition: 'persist:manager' });
    const size = (one: HostView) => one.page.runScript('[innerWidth, innerHeight]');
    window.attachView(view);
    view.setBounds({ x: 260, y: 64, width: 300, height: 200 });
    await vi.waitFor(async () => expect(await size(view)).toEqual([300, 200]));
    window.attachView(other);
    other.setBounds({ x: 0, y: 0, width: 120, height: 90 });
    await vi.waitFor(async () => expect(await size(other)).toEqual([120, 90]));
    await other.page.destroy();
    expect(other.page.destroyed).toBe(true);
  });

  test('follow the size of the window', async () => {
    const resized = vi.fn();
    window.onResize(resized);
    const { width, height } = window.contentSize;
    await view.page.frame.window.setBounds({ width: 800, height: 600 });
    await vi.waitFor(() => expect(resized).toHaveBeenCalled());
    expect(window.contentSize.width).toBeLessThan(width);
    expect(window.contentSize.height).toBeLessThan(height);
  });

  test('know that the user works in one of them', async () => {
    await vi.waitFor(async () => expect(await window.isFocused()).toBe(true));
  });

  test('come to the front with it when it was minimised', async () => {
    const shell = view.page.frame.window;
    window.minimize();
    await vi.waitFor(async () => expect((await shell.bounds()).windowState).toBe('minimized'));
    window.bringToFront();
    await vi.waitFor(async () => expect((await shell.bounds()).windowState).toBe('normal'));
  });

  test('speak only while they can be seen, by their name, and not beyond their end', async () => {
    const shell = window.page.frame.window.target;
    const inShell = async (expression: string) =>
      (await shell.send('Runtime.evaluate', { expression, returnByValue: true })).result.value;
    const said = () => inShell(`[...document.querySelectorAll('dialog')].map((box) => box.innerText.split(/\\n+/))`);
    const asks = (page: HostPage) => page.runScript('confirm("Sure?")').catch(() => 'gone');
    const speaker = await host.createView({ partition: 'persist:manager' });
    await speaker.page.load(`${site.origin}/speaker`);
    expect(await asks(speaker.page)).toBe(false);

    window.attachView(speaker);
    const answered = asks(speaker.page);
    await vi.waitFor(async () => expect(await said()).toEqual([[new URL(site.origin).host, 'Sure?', 'OK', 'Cancel']]));
    await inShell(`document.querySelector('dialog button').click()`);
    expect(await answered).toBe(true);

    const ends: [speaker: HostPage, end: () => unknown][] = [
      [speaker.page, () => window.detachView(speaker)],
      [window.page, () => window.page.load(START)],
      [speaker.page, () => speaker.page.destroy()],
    ];
    for (const [page, end] of ends) {
      window.attachView(speaker);
      const unanswered = asks(page);
      await vi.waitFor(async () => expect(await said()).toHaveLength(1));
      await end();
      expect(await unanswered).not.toBe(true);
      await vi.waitFor(async () => expect(await said()).toEqual([]));
    }
  });

  test('can work unseen', async () => {
    const hidden = await host.createHiddenPage({});
    await hidden.load(START);
    expect(await hidden.runScript('new Promise((resolve) => requestAnimationFrame(() => resolve("painted")))')).toBe(
      'painted',
    );
    await hidden.destroy();
  });
});

test('a main window that a crash has taken can be opened again, be it the window alone or the whole browser', async () => {
  const lost = vi.fn();
  host.life.onMainWindowLost(lost);
  const closed = vi.fn();
  host.life.onAllWindowsClosed(closed);
  const crashes = [
    () => void window.page.frame.window.target.send('Page.crash').catch(() => undefined),
    () => process.kill(Number(readFileSync(join(home.userDataDir, 'browser/browser-process'), 'utf8')), 'SIGKILL'),
  ];
  for (const [index, crash] of crashes.entries()) {
    // Soon after it has opened it would only be lost again.
    const now = vi.spyOn(performance, 'now').mockReturnValue(performance.now() + 60_000);
    crash();
    await vi.waitFor(() => expect(lost).toHaveBeenCalledTimes(index + 1));
    now.mockRestore();
    await openWindow();
    expect(await window.page.runScript('typeof tell')).toBe('function');
  }
  expect(closed).not.toHaveBeenCalled();
});

test('while the application quits, after its last window, cookies can still be read and are kept', async () => {
  const closed = vi.fn();
  host.life.onAllWindowsClosed(closed);
  const session = host.session('persist:admin');
  const before = await session.cookies(site.origin);
  expect(before).toHaveLength(1);
  await window.close();
  expect(closed).toHaveBeenCalledOnce();
  await session.flush();
  expect(await session.cookies(site.origin)).toEqual(before);
});

test('the window opens also when its menu was used to uninstall its frame', async () => {
  await open();
  const manifestId = await shellManifestId(join(home.userDataDir, 'browser'));
  await window.page.frame.window.target['connection'].browser.send('PWA.uninstall', { manifestId });
  await vi.waitFor(() => expect(window.destroyed).toBe(true));
  await host.close();
  await open();
  expect(await window.page.runScript('typeof tell')).toBe('function');
});
