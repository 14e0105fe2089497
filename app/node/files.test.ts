import { mkdirSync, mkdtempSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, expect, test, vi } from 'vitest';
import { makeFolder, readFolder } from './files.ts';

vi.mock('node:fs/promises', async (load) => {
  const real = await load<typeof import('node:fs/promises')>();
  return {
    ...real,
    /** As Windows answers for `D:\`, whether it is there or not. */
    mkdir: () => Promise.reject(Object.assign(new Error('operation not permitted'), { code: 'EPERM' })),
    /** As Node.js describes what a cloud drive has stored away. */
    readdir: async (folder: string) =>
      (await real.readdir(folder)).map((name) => ({
        name,
        isSymbolicLink: () => true,
        isFile: () => false,
        isDirectory: () => false,
      })),
  };
});

const folder = mkdtempSync(join(tmpdir(), 'moxtrel-files-'));
afterAll(() => rmSync(folder, { recursive: true }));

test('A whole drive can be chosen as folder', async () => {
  await makeFolder(folder);
  await expect(makeFolder(join(folder, 'missing'))).rejects.toThrow('not permitted');
});

// Wine knows no links.
test.skipIf(process.platform === 'win32')('Files and folders of a cloud drive are no links', async () => {
  mkdirSync(join(folder, 'orders'));
  writeFileSync(join(folder, 'part.pdf'), '');
  symlinkSync(join(folder, 'orders'), join(folder, 'shortcut'));
  const found = (await readFolder(folder)).map((entry) => [entry.name, entry.isFile(), entry.isDirectory()]);
  expect(found.sort()).toEqual([
    ['orders', false, true],
    ['part.pdf', true, false],
    ['shortcut', false, false],
  ]);
});
