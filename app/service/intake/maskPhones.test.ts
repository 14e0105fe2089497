import { expect, test } from 'vitest';
import { maskPhones } from './maskPhones.ts';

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
