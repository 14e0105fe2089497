import { chmodSync, existsSync, mkdirSync, mkdtempSync, rmSync, statSync, utimesSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, it } from 'vitest';
import { clearUnfinishedFiles, openDataFolder } from './dataFolder.ts';

let folder: string;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'moxtrel-data-'));
});
afterEach(() => rmSync(folder, { recursive: true }));

it.skipIf(process.platform === 'win32')('opens the data folder to its owner alone, and says when it can not', () => {
  const permissions = (path: string) => (statSync(path).mode & 0o7777).toString(8);
  const existing = join(folder, 'existing');
  mkdirSync(existing);
  chmodSync(existing, 0o755);
  for (const path of [existing, join(folder, 'new/one')]) {
    openDataFolder(path);
    expect(permissions(path)).toBe('700');
  }

  const everybodys = join(folder, 'tmp');
  mkdirSync(everybodys);
  chmodSync(everybodys, 0o1777);
  openDataFolder(everybodys);
  expect(permissions(everybodys)).toBe('1777');

  writeFileSync(join(folder, 'file'), '');
  expect(() => openDataFolder(join(folder, 'file/data'))).toThrow(/file\/data can't be written \(E(ACCES|NOTDIR)/);
});

it.runIf(process.platform === 'win32')('says when the drive of the data folder is gone', () => {
  expect(() => openDataFolder('Q:\\Moxtrel Bridge')).toThrow(/can't be written \(ENOENT/);
});

it('clears what interrupted saves have left, and nothing else', async () => {
  const written = (name: string, hoursAgo: number) => {
    const path = join(folder, name);
    mkdirSync(join(path, '..'), { recursive: true });
    writeFileSync(path, '');
    const time = Date.now() / 1000 - hoursAgo * 3600;
    utimesSync(path, time, time);
    return path;
  };
  const abandoned = ['session.json.0a1b2c3d.tmp', 'hotfolder/queued/1/nested.pdf.4711.tmp'];
  const others = ['settings/a.json', 'hotfolder/queued/1/my.tmp', 'browser/Default/a.0a1b2c3d.tmp'];
  const kept = [...others.map((name) => written(name, 48)), written('settings/a.json.0a1b2c3d.tmp', 0)];
  const cleared = abandoned.map((name) => written(name, 2));
  const going = Array.from({ length: 50 }, (_, index) => written(`${index}.4711.tmp`, 2));
  const clearing = clearUnfinishedFiles(folder);
  while (going.every((path) => existsSync(path))) await new Promise(setImmediate);
  for (const path of going) rmSync(path, { force: true }); // It has seen them all.
  await clearing;
  expect(cleared.filter((path) => existsSync(path))).toEqual([]);
  expect(kept.filter((path) => !existsSync(path))).toEqual([]);
});
