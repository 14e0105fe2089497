/*
 * Covers the parsing of a cookie header, the comparison of two readings, and the session's hiding
 * of the cookies that `flush` sets. The first two call plain functions; the last runs a real
 * session on a fake target that merely records what it is sent.
 */
import { expect, test } from 'vitest';
import type { Cookie } from '../../index.ts';
import type { Target } from '../protocol/Connection.ts';
import { ChromiumSession } from './ChromiumSession.ts';
import { changesBetween, cookieFromHeader } from './cookies.ts';

/**
 * What each parsed row has in common; rows add to it or override it.
 */
const plain = { url: 'https://shop.example/a', name: 'a', value: '1', secure: false, httpOnly: false };

test.each([
  ['a=1', plain],
  ['a=1=2; Path=/; Secure; HttpOnly', { ...plain, value: '1=2', path: '/', secure: true, httpOnly: true }],
  ['a=1; domain=.shop.example; SameSite=NONE', { ...plain, domain: '.shop.example', sameSite: 'None' }],
  ['a=1; Expires=Thu, 01 Jan 2099 00:00:00 GMT', { ...plain, expires: 4070908800 }],
  ['a=1; Max-Age=0; Expires=Thu, 01 Jan 2099 00:00:00 GMT', { ...plain, expires: 1 }],
  ['a=1; Expires=Thu, 01 Jan 1970 00:00:00 GMT; Path=relative', { ...plain, expires: 1 }],
  ['no cookie', null],
])('%s', (header, cookie) => {
  // `toEqual` ignores undefined properties, so a parser may leave them set.
  expect(cookieFromHeader('https://shop.example/a', header)).toEqual(cookie);
});

test('cookies that came, changed and went since the last reading', () => {
  const cookie = (name: string, value: string, path = '/'): Cookie => ({
    ...{ name, value, path, domain: 'shop.example' },
    ...{ secure: false, httpOnly: false, sameSite: 'lax' },
  });
  // The two named 'gone' differ in path, and just the one at '/' goes: the path is part of a
  // cookie's identity.
  const before = [cookie('kept', '1'), cookie('changed', '1'), cookie('gone', '1'), cookie('gone', '2', '/b')];
  const after = [cookie('kept', '1'), cookie('changed', '2'), cookie('gone', '2', '/b'), cookie('new', '1')];
  const told = changesBetween(before, after).map(({ cookie: { name, value }, removed }) => [name, value, removed]);
  // Removals come first, then the rest in the order of the later reading.
  expect(told).toEqual([
    ['gone', '1', true],
    ['changed', '2', false],
    ['new', '1', false],
  ]);
});

test('cookies that only make the browser write are no cookies of anybody', async () => {
  const stored: { name: string; domain: string }[] = [{ name: 'login', domain: 'shop.example' }];
  // Nothing expires or is replaced here, so the flush cookies are still stored when the session
  // reads.
  const send = async (method: string, { cookies = [] }: { cookies?: { name: string; url: string }[] } = {}) => {
    stored.push(...cookies.map(({ name, url }) => ({ name, domain: new URL(url).hostname })));
    return method === 'Network.getAllCookies' ? { cookies: stored } : {};
  };
  const keeper = { send } as unknown as Target;
  const session = new ChromiumSession(undefined, '', {
    openKeeper: async () => keeper,
    endBrowser: async () => undefined,
    log: () => undefined,
  });
  await session.flush();
  // `flush` sends 512 cookies twice, so 1025 are stored with the login.
  expect(stored.length).toBeGreaterThan(1);
  expect((await session.cookies()).map(({ name }) => name)).toEqual(['login']);
});
