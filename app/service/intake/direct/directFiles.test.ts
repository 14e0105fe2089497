import { mkdirSync, symlinkSync, truncateSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { isInsideDir } from '../../../node/paths.ts';
import { runtime } from '../../../node/runtime.ts';
import { checkDirectFiles } from './directFiles.ts';

const folder = join(runtime().userDataDir, 'user');
const managed = join(runtime().userDataDir, 'managed');
const path = (name: string) => join(folder, name);

// Windows lets users make no such links.
test.skipIf(process.platform === 'win32')(
  'files are taken once, and none that the application itself moves or deletes',
  async () => {
    for (const each of [folder, managed, path('folder.pdf')]) mkdirSync(each);
    for (const name of ['Report.PDF', 'a.txt', 'large.zip']) writeFileSync(path(name), 'text');
    truncateSync(path('large.zip'), 101);
    writeFileSync(join(managed, '..own.pdf'), '');
    symlinkSync(path('Report.PDF'), path('link.pdf'));
    symlinkSync(path('gone.pdf'), path('broken.pdf'));
    symlinkSync(managed, path('shortcut'), 'junction');

    const names = ['link.pdf', 'Report.PDF', 'folder.pdf', 'a.txt', 'large.zip', 'gone.pdf', 'broken.pdf'];
    const given = [...names, 'shortcut/..own.pdf'].map(path);
    const check = await checkDirectFiles(
      [...given, ' ', null, 'a\0.pdf', join(managed, '..own.pdf')],
      [` ${managed}`],
      100,
    );
    expect(check).toEqual({
      accepted: [expect.objectContaining({ path: path('link.pdf'), name: 'link.pdf', ext: '.pdf', size: 4 })],
      rejected: { folder: 1, format: 1, too_large: 1, missing: 2, invalid: 3, managed_folder: 2 },
      foldersOnly: false,
    });
    expect((await checkDirectFiles([path('Report.PDF')], [path('shortcut'), folder])).rejected).toEqual({
      managed_folder: 1,
    });
    expect(await checkDirectFiles([folder, managed])).toMatchObject({ accepted: [], foldersOnly: true });
    expect(await checkDirectFiles('none')).toMatchObject({ accepted: [], foldersOnly: false });
  },
);

test('a folder holds itself and what is below it', () => {
  expect(isInsideDir('/a/b', '/a/b/')).toBe(true);
  expect(isInsideDir('/a/bc', '/a/b')).toBe(false);
  expect(isInsideDir('/a/B/c', '/a/b', true)).toBe(true);
  expect(isInsideDir('/a/B/c', '/a/b', false)).toBe(process.platform === 'win32');
  expect(isInsideDir('/a', '')).toBe(false);
});
