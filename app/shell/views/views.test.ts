import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import type { Cookie } from '../../host/index.ts';
import type { MemoryPage } from '../../host/memory/pages.ts';
import { runtime } from '../../node/runtime.ts';
import { createMemoryShell } from '../memoryShell.ts';
import { createViews } from './index.ts';
import { PodAdminService } from './PodAdminService.ts';

const SITE = 'https://www.moxtrel.invalid';

async function createWindow() {
  const memory = await createMemoryShell();
  const views = createViews(memory.shell);
  memory.shell.desk.answer(views.answers);
  await views.openMainWindow();
  views.observeAdminEvents();
  const window = memory.host.windows().at(-1)!;
  const tell = (channel: string, payload?: unknown, page = window.page) =>
    memory.host.channels.message(page.sender(), channel, payload);
  /** The view that the window shows, as soon as it does. */
  const shownPage = () => vi.waitFor(() => (window.view?.page as MemoryPage) ?? Promise.reject());
  return { ...memory, window, views, tell, shownPage };
}

test('the main window stays on its page and sorts what its links open', async () => {
  const { window, host } = await createWindow();
  expect(window.title).toBe('Moxtrel Bridge v0.0.0-test');
  expect(await window.page.follow(`${window.page.url}#part`)).toBe(true);
  expect(await window.page.follow(SITE)).toBe(false);
  expect(window.page.openWindow(`${SITE}/shop/`)).toEqual({ action: 'child', script: 'main' });
  for (const other of [`${SITE}.evil.example/`, 'file:///etc/passwd', 'calc:run']) {
    expect(window.page.openWindow(other)).toEqual({ action: 'deny' });
  }
  expect(host.desktop.openedAddresses).toEqual([`${SITE}.evil.example/`]);
});

test('the manager view is laid out, hidden, shown and closed', async () => {
  const { window, host, shell, tell, shownPage } = await createWindow();
  tell('qk:manager:open', { x: 12.6, y: -3, bottom: 900 });
  const page = await shownPage();
  const [view] = host.views;
  expect(page.url).toBe(`${SITE}/bridge/manager/`);
  expect(view?.bounds).toEqual({ x: 13, y: 0, width: 1387, height: 480 });

  tell('qk:manager:inset', 80);
  window.resize(1000, 700);
  expect(view?.bounds).toEqual({ x: 13, y: 0, width: 987, height: 620 });
  tell('qk:manager:inset', 0, page);
  expect(view?.bounds?.height).toBe(620);

  tell('qk:manager:hide');
  await vi.waitFor(() => expect(window.view).toBeNull());
  tell('qk:manager:open');
  expect(await shownPage()).toBe(page);
  expect(view?.bounds?.x).toBe(13);

  tell('qk:manager:close');
  await vi.waitFor(() => expect(page.destroyed).toBe(true));
  expect(shell.stage.managerView).toBeNull();
  expect(host.views).toHaveLength(1);
});

test('the manager page is told who works here and keeps to its site', async () => {
  const { tell, shownPage, host, window } = await createWindow();
  tell('qk:manager:open');
  const page = await shownPage();
  await vi.waitFor(() =>
    expect(page.scripts[0]).toContain('{"source":"qk-bridge","companyId":"","qkId":null,"lang":"ko"}'),
  );
  expect(await page.follow('FILE:///etc/passwd')).toBe(false);
  page.openWindow(`${SITE}/bridge/help/`);
  expect(page.url).toBe(`${SITE}/bridge/help/`);
  page.openWindow('https://elsewhere.example/');
  expect(host.desktop.openedAddresses).toEqual(['https://elsewhere.example/']);

  const hints = () =>
    window.page.sent.filter(({ payload }) => JSON.stringify(payload).includes('IntakeDirectDragHint'));
  tell('qk:manager:file-drag', undefined, page);
  tell('qk:manager:file-drag', undefined, page);
  tell('qk:manager:file-drag');
  expect(hints()).toHaveLength(1);
  await page.load('https://elsewhere.example/');
  await new Promise((resolve) => setTimeout(resolve, 110));
  tell('qk:manager:file-drag', undefined, page);
  expect(hints()).toHaveLength(1);
});

function loginCookie(name: string, more: Partial<Cookie> = {}): Cookie {
  const expirationDate = Math.round(Date.now() / 1000) + 1000;
  const common = { domain: 'www.moxtrel.invalid', path: '/', secure: true, httpOnly: true, sameSite: 'no_restriction' };
  return { name, value: 'very-secret', expirationDate, ...common, ...more } as Cookie;
}

test('the admin view has a nonce of its own and is led back to the shop', async () => {
  const { shell, host, tell, shownPage, ask, window } = await createWindow();
  shell.bus.notification('AdminNavigate', { url: `${SITE}/shop/?t=100&id=7` });
  const page = await shownPage();
  expect(host.views[0]?.bounds).toEqual({ x: 260, y: 64, width: 1140, height: 1016 });
  const nonce = await host.channels.request(page.sender(), 'admin:getNonce');
  expect(nonce).toMatch(/^[0-9a-f]{32}$/);
  expect(page.options.arguments).toMatchObject({ 'qk-admin-nonce': nonce });
  expect(await ask('admin:getNonce')).toBeNull();

  expect(await page.follow(`${SITE}/login/?logout=1`)).toBe(true);
  expect(await page.follow(`${SITE}/login/`)).toBe(false);
  expect(page.url).toBe(`${SITE}/shop/?t=100&id=7`);
  shell.bus.notification('AdminNavigate', { url: `${SITE}/shop/other` });
  shell.bus.notification('AdminLogout', { ts: 1 });
  await vi.waitFor(async () => expect(await page.follow(`${SITE}/login/`)).toBe(true));

  const heard = vi.fn();
  shell.bus.addObserver('AdminPostMessage', null, heard);
  const message = { origin: SITE, data: { type: 'QK_OTHER' } };
  tell('admin:postMessage', message);
  tell('admin:postMessage', message, page);
  await vi.waitFor(() => expect(heard).toHaveBeenCalledTimes(1));
  // A page can make its interface script believe anything, but not the host.
  await page.load('https://elsewhere.example/');
  tell('admin:postMessage', message, page);
  expect(await host.channels.request(page.sender(), 'admin:getNonce')).toBeNull();
  expect(heard).toHaveBeenCalledTimes(1);

  tell('qk:admin:toggle');
  await vi.waitFor(() => expect(page.destroyed).toBe(true));
  expect(window.view).toBeNull();
});

test.each([
  [{ lang: 'en' }, `${SITE}/login/?qk_app=1&l=en`],
  [{ lang: 'ko' }, `${SITE}/login/?qk_app=1`],
  [null, `${SITE}/login/?qk_app=1`],
])('with the language %j the admin view opens %s', async (record, address) => {
  const { services, tell, shownPage } = await createWindow();
  services.settings = { loadSettings: async () => record } as never;
  tell('qk:admin:open');
  expect((await shownPage()).url).toBe(address);
});

test('an admin view that was closed does not come back to lead to the shop', async () => {
  const { shell, host, tell, shownPage } = await createWindow();
  shell.bus.setServices({ podAdmin: new PodAdminService({ serviceMediator: shell.bus }, async () => '7') });
  host.session('persist:admin').jar.push(loginCookie('moxtrel_login_id', { value: '7' }));
  tell('qk:admin:toggle');
  const page = await shownPage();
  await vi.waitFor(() => expect(page.url).toBe(`${SITE}/shop/?t=100&id=7`));
  tell('qk:admin:close');
  await vi.waitFor(() => expect(page.destroyed).toBe(true));
  await new Promise((resolve) => setTimeout(resolve, 900));
  expect(shell.stage.adminView).toBeNull();
});

test('the login status counts only cookies that last', async () => {
  const { shell, host, tell } = await createWindow();
  const statuses: unknown[] = [];
  shell.bus.addObserver('AdminLoginStatus', null, (status) => statuses.push(status));
  const { jar } = host.session('persist:admin');
  jar.push(loginCookie('wordpress_logged_in_1', { expirationDate: undefined }));
  tell('qk:admin:toggle');
  await vi.waitFor(() => expect(statuses[0]).toMatchObject({ loggedIn: false, loginId: null }));

  jar.push(loginCookie('moxtrel_login_id', { value: '7' }));
  tell('qk:admin:toggle');
  await vi.waitFor(() => expect(shell.stage.adminView).toBeNull());
  tell('qk:admin:toggle');
  await vi.waitFor(() => expect(statuses.at(-1)).toMatchObject({ loggedIn: true, loginId: '7' }));
  const notes = readFileSync(join(runtime().userDataDir, 'admin_cookie_snapshot.log'), 'utf8');
  expect(notes).toContain('wordpress_logged_in_1');
  expect(notes).not.toContain('very-secret');
});
