import { expect, test } from 'vitest';
import type { Cookie } from '../../index.ts';
import { changesBetween, cookieFromHeader } from './cookies.ts';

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
  expect(cookieFromHeader('https://shop.example/a', header)).toEqual(cookie);
});

test('cookies that came, changed and went since the last reading', () => {
  const cookie = (name: string, value: string, path = '/'): Cookie => ({
    ...{ name, value, path, domain: 'shop.example' },
    ...{ secure: false, httpOnly: false, sameSite: 'lax' },
  });
  const before = [cookie('kept', '1'), cookie('changed', '1'), cookie('gone', '1'), cookie('gone', '2', '/b')];
  const after = [cookie('kept', '1'), cookie('changed', '2'), cookie('gone', '2', '/b'), cookie('new', '1')];
  const told = changesBetween(before, after).map(({ cookie: { name, value }, removed }) => [name, value, removed]);
  expect(told).toEqual([
    ['gone', '1', true],
    ['changed', '2', false],
    ['new', '1', false],
  ]);
});
