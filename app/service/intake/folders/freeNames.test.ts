import { mkdirSync, mkdtempSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { expect, test } from 'vitest';
import { runtime } from '../../../node/runtime.ts';
import { uniqueFileName, uniqueIntakeName } from './freeNames.ts';

function folderWith(...files: string[]): string {
  const folder = mkdtempSync(join(runtime().userDataDir, 'names-'));
  for (const file of files) {
    mkdirSync(dirname(join(folder, file)), { recursive: true });
    writeFileSync(join(folder, file), '');
  }
  return folder;
}

test.each([
  ['it is there', 'a.pdf'],
  ['it is there in other letters', 'A.PDF'],
  ['its Illustrator twin is there', 'a.ai'],
  ['its fixed copy is there', 'a_보정.pdf'],
  ['an outlined copy is there', 'a_보정_아웃라인_일부.pdf'],
  ['it was moved aside', 'Originals/a.pdf'],
  ['it was moved aside under another language', '要確認/a.pdf'],
])('a received name is taken when %s', async (_, file) => {
  expect(await uniqueIntakeName(folderWith(file), 'a.pdf')).toBe('a (1).pdf');
});

test('a free name stays as it is, a taken one gets the first free number', async () => {
  const folder = folderWith('a.pdf', 'a (1).pdf', 'a (2)_보정.pdf', 'other/b.pdf', 'b.txt');
  expect(await uniqueFileName(folder, 'a.pdf')).toBe('a (2).pdf');
  expect(await uniqueIntakeName(folder, 'a.pdf')).toBe('a (3).pdf');
  expect(await uniqueIntakeName(folder, 'b.pdf')).toBe('b.pdf');
  expect(await uniqueIntakeName(join(folder, 'not yet'), 'a.pdf')).toBe('a.pdf');
  await expect(uniqueFileName(join(folder, 'b.txt'), 'a.pdf')).rejects.toThrow('ENOTDIR');
});
