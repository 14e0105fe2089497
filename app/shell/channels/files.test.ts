import { mkdirSync, mkdtempSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { beforeEach, expect, it, vi } from 'vitest';
import { FacilityUnavailable } from '../../host/index.ts';
import { runtime } from '../../node/runtime.ts';
import { createMemoryShell } from '../memoryShell.ts';
import { fileAnswers, suggestedName } from './files.ts';

const memory = await createMemoryShell();
const { ask, host } = memory;
memory.shell.desk.answer(fileAnswers(memory.shell));

let folder: string;
beforeEach(() => {
  folder = mkdtempSync(join(runtime().userDataDir, 'files-'));
});

it('reads a file in every form a screen asks for', async () => {
  const path = join(folder, 'part.txt');
  const bytes = Buffer.from('컷 é');
  writeFileSync(path, bytes);

  expect(await ask('fs:readFile', path)).toBe('컷 é');
  expect(await ask('fs:readFile', path, 'base64')).toBe(bytes.toString('base64'));
  expect(await ask('fs:readFile', { path: '', filePath: path, encoding: 'base64' })).toBe(bytes.toString('base64'));
  expect(await ask('fs:readFile', '')).toBeUndefined();
  expect(await ask('fs:readFileBase64', { filename: path })).toBe(bytes.toString('base64'));
  expect(await ask('fs:readFileBinary', { dir: path })).toBe(bytes.toString('latin1'));
  expect(await ask('fs:fileStat', path)).toMatchObject({ size: bytes.length });
  expect([await ask('fs:fileExists', path), await ask('fs:fileExists', `${path}x`)]).toEqual([true, false]);
});

it('lists folders, and says which folder it could not read', async () => {
  mkdirSync(join(folder, 'jobs'));
  writeFileSync(join(folder, 'a.pdf'), 'abc');

  expect(await ask('fs:readDir', folder)).toEqual(['a.pdf', 'jobs']);
  expect(await ask('fs:readDirectory', folder)).toMatchObject([
    { name: 'a.pdf', path: join(folder, 'a.pdf'), isDirectory: false, size: 3 },
    { name: 'jobs', isDirectory: true },
  ]);
  await expect(ask('fs:readDirectory', join(folder, 'gone'))).rejects.toThrow(/^Failed to read directory: .*ENOENT/);
});

it('writes files whole, also from a data address', async () => {
  const picture = join(folder, 'derived/thumbs/1.png');
  await ask('fs:saveFileBase64', picture, 'data:image/png;base64,AAEC');
  expect([...readFileSync(picture)]).toEqual([0, 1, 2]);
  await ask('fs:saveFileBase64', picture, 'Aw==');
  expect([...readFileSync(picture)]).toEqual([3]);
  await expect(ask('fs:saveFileBase64', '', 'AAEC')).rejects.toThrow('filePath required');

  const text = join(folder, 'note.txt');
  expect(await ask('fs:writeFile', text, '시트')).toEqual({ success: true, path: text });
  expect(readFileSync(text, 'utf8')).toBe('시트');
  await expect(ask('fs:writeFile', join(text, 'x'), '')).rejects.toThrow('Failed to write file: ');

  await ask('fs:rmDir', join(folder, 'derived'));
  await ask('fs:rmDir', join(folder, 'derived'));
  expect(readdirSync(folder)).toEqual(['note.txt']);
});

it.each([
  ['photo.jpg', 'rembg', 'photo_removed.jpg'],
  ['photo', 'rembg', 'photo_removed.png'],
  ['scan.PDF', 'pdf', 'scan.PDF'],
  ['scan.ai', 'pdf', 'scan.pdf'],
  ['scan.ai', undefined, 'scan.ai'],
])('offers %s of kind %s as %s', (name, kind, offered) => {
  expect(suggestedName(name, kind)).toBe(offered);
});

it('saves a copy where the user says, and nothing when the dialog is cancelled', async () => {
  const source = join(folder, 'original.pdf');
  writeFileSync(source, 'new');
  expect(await ask('fs:downloadFile', source, 'order.ai', 'pdf')).toEqual({ ok: false });

  host.dialogs.savePath = join(folder, 'saved.pdf');
  writeFileSync(host.dialogs.savePath, 'an older and longer file');
  expect(await ask('fs:downloadFile', source, 'order.ai', 'pdf')).toEqual({
    ok: true,
    savedPath: host.dialogs.savePath,
  });
  expect(readFileSync(host.dialogs.savePath, 'utf8')).toBe('new');
  expect(host.dialogs.shown.at(-1)).toMatchObject({
    defaultPath: join(host.desktop.downloadsDir, 'order.pdf'),
    filters: [{ name: 'PDF 파일', extensions: ['pdf'] }],
  });
  await expect(ask('fs:downloadFile', join(folder, 'gone.pdf'))).rejects.toThrow('ENOENT');
  expect(readFileSync(host.dialogs.savePath, 'utf8')).toBe('new');
});

it('says in the user’s language what to do when no dialog can be shown', async () => {
  const lacking = new FacilityUnavailable('A dialog', 'install one');
  for (const [dialog, channel] of [
    ['openFolder', 'fs:openDialog'],
    ['openFiles', 'fs:openPdfDialog'],
    ['saveFile', 'fs:downloadFile'],
  ] as const) {
    vi.spyOn(host.dialogs, dialog).mockRejectedValueOnce(lacking).mockRejectedValueOnce(new Error('code 255'));
    await expect(ask(channel, '/a.pdf')).rejects.toThrow('zenity 또는 kdialog를 설치');
    await expect(ask(channel, '/a.pdf')).rejects.toThrow('code 255');
  }
});

it('answers nobody but the main window’s own page', async () => {
  const shop = await host.openWindow({ title: '', width: 1, height: 1, script: 'main' });
  await shop.page.load('https://www.moxtrel.invalid/shop/');
  const foreign = [
    shop.page.sender(),
    memory.window.page.sender('https://www.moxtrel.invalid'),
    memory.window.page.sender(undefined, false),
  ];
  for (const sender of foreign) {
    await expect(host.channels.request(sender, 'fs:rmDir', folder)).rejects.toThrow('may not use fs:rmDir');
  }
  expect(readdirSync(folder)).toEqual([]);
});
