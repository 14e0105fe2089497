import { existsSync, mkdtempSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { beforeEach, expect, test, vi } from 'vitest';
import type { Cookie } from '../../host/index.ts';
import { MemoryHost } from '../../host/memory/MemoryHost.ts';
import { runtime } from '../../node/runtime.ts';
import { AdminCookies } from './AdminCookies.ts';

const inAnHour = Math.round(Date.now() / 1000) + 3600;
const login: Cookie = {
  name: 'wordpress_logged_in_1',
  value: 'very-secret',
  domain: 'www.moxtrel.invalid',
  path: '/',
  secure: true,
  httpOnly: true,
  expirationDate: inAnHour,
  sameSite: 'no_restriction',
};
const admin: Cookie = { ...login, name: 'wordpress_sec_1', domain: '.moxtrel.invalid', path: '/admin' };
const other: Cookie = { ...login, name: 'colour' };
const foreign: Cookie = { ...login, domain: 'other.moxtrel.invalid' };

let file: string;
beforeEach(() => (file = join(mkdtempSync(join(runtime().userDataDir, 'cookies-')), 'admin_cookies_backup.json')));

/** One run of the application; the browser's own store starts with these cookies. */
function start(...jar: Cookie[]) {
  const host = new MemoryHost();
  const session = host.session('persist:admin');
  session.jar.push(...jar);
  return { host, session, cookies: new AdminCookies(host, file) };
}

test('the login comes back after a restart and is never readable on the disk', async () => {
  expect(await start(login, admin, other, foreign).cookies.save()).toBe(true);
  expect(readFileSync(file, 'latin1')).not.toMatch(/wordpress|very-secret/);

  const next = start();
  expect(await next.cookies.restore()).toBe(true);
  expect(next.session.jar).toEqual([login, admin]);
});

test('only cookies that still hold come back', async () => {
  expect(await start().cookies.restore()).toBe(false);
  await start({ ...login, expirationDate: 1000 }).cookies.save();
  expect(await start().cookies.restore()).toBe(false);
  writeFileSync(file, 'copied from another computer');
  expect(await start().cookies.restore()).toBe(false);
});

test('without protection nothing is written and an earlier copy goes', async () => {
  await start(login).cookies.save();
  const { host, cookies } = start(login);
  host.protection.isAvailable = false;
  expect(await cookies.save()).toBe(false);
  expect(existsSync(file)).toBe(false);
});

test('a copy that was left readable is taken over and protected', async () => {
  writeFileSync(file, JSON.stringify([login]));
  expect(await start().cookies.restore()).toBe(true);
  expect(readFileSync(file, 'latin1')).not.toContain('very-secret');
  expect(await start().cookies.restore()).toBe(true);

  writeFileSync(file, JSON.stringify([{ ...login, expirationDate: 1000 }]));
  expect(await start().cookies.restore()).toBe(false);
  expect(existsSync(file)).toBe(false);
});

test('the copy follows the login while the admin pages are on show', async () => {
  const { session, cookies } = start();
  const stop = cookies.watch();
  const address = 'https://www.moxtrel.invalid/';
  await session.setCookie(address, login);
  await vi.waitFor(() => expect(existsSync(file)).toBe(true));
  await session.removeCookie(address, login.name);
  await vi.waitFor(() => expect(existsSync(file)).toBe(false));
  stop();
});

test('a logout wins over a copy that is just being written', async () => {
  const { session, cookies } = start(login, admin, other, foreign);
  cookies.watch();
  await Promise.all([cookies.save(), cookies.clear()]);
  await cookies.save();
  expect(existsSync(file)).toBe(false);
  expect(session.jar).toEqual([foreign]);
});
