import { existsSync, readdirSync, readFileSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import type { ChromiumPage } from './host/chromium/page/ChromiumPage.ts';
import { TestHost } from './host/chromium/testHost.ts';
import type { HostPage } from './host/index.ts';
import { MemoryProtection } from './host/memory/desktop.ts';
import { runtime } from './node/runtime.ts';
import type { ServiceTable } from './shell/services.ts';
import { LOGIN_COOKIE, WebServiceStandIn } from './testing/WebServiceStandIn.ts';

const web = await new WebServiceStandIn().open();
// The addresses are read once, when their module loads.
process.env['QK_WEB_SERVICE'] = web.setting;
const { ServiceMediator } = await import('./service/base/ServiceMediator.ts');
const { QKIdentityService } = await import('./service/link/QKIdentityService.ts');
const { SocketService } = await import('./service/link/SocketService.ts');
const { createShell } = await import('./shell/createShell.ts');
const { loadTranslation } = await import('./shell/translation.ts');
const { createViews } = await import('./shell/views/index.ts');

const { appDir } = runtime();
const home = new TestHost({});
const backupFile = join(home.userDataDir, 'admin_cookies_backup.json');

async function startApplication() {
  const host = await home.start({ appDir, pageScriptsDir: join(appDir, 'page') });
  // A test machine may have no store for secrets.
  Object.defineProperty(host, 'protection', { value: new MemoryProtection() });
  const services: Partial<ServiceTable> = {};
  const shell = createShell({
    host,
    engine: { getDaemon: () => null, spawnPython: () => ({ promise: Promise.resolve(1) }) },
    bus: new ServiceMediator(),
    services: { get: (key) => services[key] },
    runtime: { ...runtime(), userDataDir: home.userDataDir },
    translation: await loadTranslation(appDir),
  });
  const views = createViews(shell);
  shell.desk.answer(views.answers);
  await views.openMainWindow();
  const window = shell.stage.mainWindow!;
  return { host, shell, views, services, window, run: (script: string) => window.page.runScript(script) };
}

let application: Awaited<ReturnType<typeof startApplication>>;
beforeAll(async () => {
  application = await startApplication();
});
afterAll(async () => {
  await home.remove();
  await web.close();
});

test('the manager page stands inside the window, works with the application, and can be hidden', async () => {
  const { shell, services, window, run } = application;
  const batch = { id: '0b8f1c52-3c4d-4e5f-8a9b-0c1d2e3f4a5b', at: 0, files: 3, folder: '/secret' };
  services.r2 = {
    listDirectIntakes: async () => [batch],
    getIntakeResultSummaries: async () => [],
  } as unknown as ServiceTable['r2'];

  // The window's first screen closes the page as long as nobody is signed in.
  await vi.waitFor(async () => expect(await run('intakeLoginPrompt.className')).toContain('show'));
  await run('qk.send("qk:manager:open", { x: 300, y: 100, bottom: 50 })');
  const page = await vi.waitFor(() => shell.stage.managerView?.page ?? Promise.reject(new Error('No view')));
  await vi.waitFor(async () => expect(await page.runScript('window.heard')).toMatchObject({ source: 'qk-bridge' }));
  expect(await page.runScript('window.__QK_HANDOFF__')).toEqual({
    source: 'qk-bridge',
    companyId: '',
    qkId: null,
    lang: 'ko',
  });
  const { width, height } = window.contentSize;
  expect(await page.runScript('[innerWidth, innerHeight]')).toEqual([width - 300, height - 150]);
  expect(await page.runScript('qkManager.version')).toBe(runtime().version);
  expect(await page.runScript('qkManager.getDirectIntakeList()')).toMatchObject([{ direct_id: batch.id, files: 3 }]);
  expect(await page.runScript('typeof hostPage + typeof qk')).toBe('undefinedundefined');

  // Whoever is on top gets the click, from the browser's next picture on.
  const isClicked = async (one: HostPage) => {
    await one.runScript('window.clicks = 0; onpointerdown = () => { window.clicks += 1; }; undefined');
    const spot = { x: 700, y: 400, button: 'left', clickCount: 1 } as const;
    const { target } = (window.page as ChromiumPage).frame.window;
    for (const type of ['mousePressed', 'mouseReleased'] as const) {
      await target.send('Input.dispatchMouseEvent', { type, ...spot });
    }
    return (await one.runScript('window.clicks')) === 1;
  };
  await vi.waitFor(async () => expect(await isClicked(page)).toBe(true));
  await run('qk.send("qk:manager:hide")');
  await vi.waitFor(async () => expect(await isClicked(window.page)).toBe(true));
  await run('qk.send("qk:manager:show")');
  await vi.waitFor(async () => expect(await isClicked(page)).toBe(true));

  // On another site the same page interface gets nothing.
  await page.load(`${web.origin.replace('127.0.0.1', 'localhost')}/`);
  expect(await page.runScript('qkManager.getDirectIntakeList()')).toEqual([]);
  expect(await page.runScript('typeof __QK_HANDOFF__')).toBe('undefined');
});

test('a login goes out to the browser and comes back to the page', async () => {
  const { host, shell, services, views, run } = application;
  const context = { serviceMediator: shell.bus };
  const link = { identity: new QKIdentityService(context), socket: new SocketService(context) };
  shell.bus.setServices(link);
  Object.assign(services, link);
  link.identity.onAuthComplete = views.completeAdminLogin;
  link.identity.onAuthInitAck = views.resolveAuthInitAck;
  await link.socket.start();
  await vi.waitFor(() => expect(link.socket.connected).toBe(true));
  const openAddress = vi.spyOn(host.desktop, 'openAddress').mockResolvedValue();

  await run('qk.on("qk:auth:complete", (login) => { window.login = login; }), undefined');
  const { state } = (await run('qk.invoke("qk:auth:loginAdmin")')) as { state: string };
  expect(openAddress).toHaveBeenCalledWith(`${web.origin}/login?state=${state}&source=desktop&lang=ko`);
  const redirectUrl = `${web.origin}/welcome`;
  web.completeLogin({ name: 'Print shop' });
  await vi.waitFor(async () =>
    expect(await run('window.login')).toEqual({ user: { name: 'Print shop' }, redirectUrl, sessionSaved: true }),
  );
  await vi.waitFor(() => expect(host.windows().map(({ page }) => page.url)).toContain(redirectUrl));
  await link.socket.stop();
});

test('a page of the web service in a window of its own is refused what is not for it', async () => {
  const { host, run } = application;
  const address = `${web.origin}/shop/`;
  await run(`window.open(${JSON.stringify(address)}), undefined`);
  const page = await vi.waitFor(() => {
    const opened = host.windows().find((window) => window.page.url === address);
    return opened?.page ?? Promise.reject(new Error('No window'));
  });
  const question = 'qk.invoke("qk:auth:getCached").catch(({ message }) => message)';
  await vi.waitFor(async () => expect(await page.runScript(question)).toBe('This page may not use qk:auth:getCached'));
  expect(await run(question)).toEqual({ user: { name: 'Print shop' } });
  expect(await page.runScript('qk.invoke("intake:direct:list")')).toEqual([]);
});

test('the login of the admin pages comes back after a restart, and lies nowhere in clear', async () => {
  const { host, shell, run } = application;
  await run('qk.send("qk:admin:toggle")');
  await vi.waitFor(() => expect(existsSync(backupFile)).toBe(true));
  expect(shell.stage.adminView?.page.url).toBe(`${web.origin}/login/?qk_app=1`);
  await host.close();
  // Only the browser's own store may know it.
  for (const name of readdirSync(home.userDataDir, { recursive: true }).map(String)) {
    const file = join(home.userDataDir, name);
    if (name.startsWith('browser') || !statSync(file).isFile()) continue;
    expect(readFileSync(file, 'latin1')).not.toContain('very-secret');
  }

  application = await startApplication();
  // The browser can lose its store, with an update for instance.
  const store = application.host.session('persist:admin');
  for (const { name } of await store.cookies()) await store.removeCookie(web.origin, name);
  await application.run('qk.send("qk:admin:toggle")');
  await vi.waitFor(() =>
    expect(web.pages.at(-1)).toEqual({ url: '/login/?qk_app=1', cookie: expect.stringContaining(LOGIN_COOKIE) }),
  );
});
