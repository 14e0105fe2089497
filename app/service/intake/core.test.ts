import { setTimeout as wait } from 'node:timers/promises';
import { expect, test } from 'vitest';
import { maskPhones } from './maskPhones.ts';
import { Semaphore } from './Semaphore.ts';

test('only the last digits of customers’ numbers reach the log', () => {
  const path = (text: string) => `/intake/Park (${text})/a.pdf`;
  const denied = Object.assign(new Error(`EACCES: ${path('010-1234-5678')}`), {
    code: 'EACCES',
    path: path('010-1234-5678'),
  });

  expect(maskPhones(path('+82-10-1234-5678'))).toBe('/intake/Park (…5678)/a.pdf');
  expect(maskPhones('010-1234-5678 (1234)')).toBe('010-1234-5678 (1234)');
  expect(maskPhones({ files: [path('01012345678')], size: 3 })).toEqual({
    files: ['/intake/Park (…5678)/a.pdf'],
    size: 3,
  });
  expect(String((maskPhones(denied) as Error).stack)).not.toContain('1234');
  expect(maskPhones(denied)).toMatchObject({ code: 'EACCES', path: '/intake/Park (…5678)/a.pdf' });
});

test('a slot goes to whoever waited longest, also after a failure', async () => {
  const slots = new Semaphore(2);
  const began: string[] = [];
  const task = (name: string, fails = false) =>
    slots.run(async () => {
      began.push(name);
      await wait(5);
      if (fails) throw new Error(name);
    });
  const all = Promise.allSettled([task('a', true), task('b'), task('c'), task('d')]);
  expect(began).toEqual(['a', 'b']);

  await all;
  expect(began).toEqual(['a', 'b', 'c', 'd']);
});
