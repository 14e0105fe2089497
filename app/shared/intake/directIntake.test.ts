/*
 * Checks the pure helpers of direct intake that compare paths, name folders, read batch keys and
 * show sizes.
 */
import { expect, test } from 'vitest';
import { bytesText, directFolderNameFor, directIdFromKey, sameDriveRoot } from './directIntake.ts';

test('two paths lie on one drive unless both say otherwise', () => {
  expect(sameDriveRoot('C:\\a', 'c:/b')).toBe(true);
  expect(sameDriveRoot('C:\\a', 'D:\\b')).toBe(false);
  expect(sameDriveRoot('\\\\Shop\\Data\\a', '//shop/data')).toBe(true);
  expect(sameDriveRoot('\\\\shop\\data', '\\\\shop\\other')).toBe(false);
  // A relative path has no drive letter to compare, so the answer falls to true.
  expect(sameDriveRoot('a', 'D:\\b')).toBe(true);
});

test('the folder of a day gets a name of the user’s language', () => {
  expect(['ko-KR', 'ja', 'en-US', ''].map(directFolderNameFor)).toEqual([
    '직접 접수',
    '直接受付',
    'Direct intake',
    'Direct intake',
  ]);
});

test('only a whole key leads to a batch', () => {
  const id = '0B8F1C52-3C4D-4E5F-8A9B-0C1D2E3F4A5B';
  // The pattern is anchored at both ends, so one digit too many is refused; capital letters pass
  // and are kept.
  expect([`direct:${id}`, id, `direct:${id}0`, 'direct:../..'].map(directIdFromKey)).toEqual([id, null, null, null]);
});

// The unit is chosen before rounding: 1023.6 MiB is still below one GiB, so it shows as 1024MB.
test.each([
  [0, '1KB'],
  [1536, '2KB'],
  [1023.6 * 1024 ** 2, '1024MB'],
  [1024 ** 3, '1.0GB'],
])('%d bytes are shown as %s', (bytes, text) => expect(bytesText(bytes)).toBe(text));
