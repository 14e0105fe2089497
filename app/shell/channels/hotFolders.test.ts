import { mkdtempSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, it, vi } from 'vitest';
import { runtime } from '../../service/base/runtime.ts';
import { HotFolderService } from '../../service/hotfolder/HotFolderService.ts';
import { SettingsService } from '../../service/settings/SettingsService.ts';
import { createMemoryShell } from '../memoryShell.ts';
import { registerHotFolderChannels } from './hotFolders.ts';

const { ask, services, shell, window } = await createMemoryShell();
registerHotFolderChannels(shell);
const desk = mkdtempSync(join(runtime().userDataDir, 'desk-'));

function onTheDesk(name: string, content = name): string {
  const path = join(desk, name);
  writeFileSync(path, content);
  return path;
}

it('copies dropped files into the hot folder of the product, and never over another', async () => {
  services.settings = new SettingsService({ serviceMediator: shell.bus });
  expect(await ask('hotfolder:dropFiles', [])).toEqual({ success: false, error: '핫폴더 경로가 설정되지 않았습니다.' });

  const hotFolder = join(runtime().userDataDir, 'keyrings');
  await services.settings.saveSettings('hotfolder', { hotFolderPath: hotFolder });
  const files = [onTheDesk('a.pdf', 'first'), onTheDesk('photo.png'), join(desk, 'gone.PDF')];
  expect(await ask('hotfolder:dropFiles', files)).toEqual({
    success: true,
    results: [
      { file: 'a.pdf', success: true },
      { file: 'photo.png', success: false, error: 'PDF 파일만 지원됩니다.' },
      { file: 'gone.PDF', success: false, error: 'ENOENT' },
    ],
  });

  onTheDesk('a.pdf', 'second');
  const drops = await Promise.all([
    ask('hotfolder:dropFiles', files.slice(0, 1)),
    ask('hotfolder:dropFiles', files.slice(0, 1)),
  ]);
  const names = drops.map((drop) => (drop as { results: { file: string }[] }).results[0]?.file ?? '');
  expect(names).toEqual([
    expect.stringMatching(/^a_[0-9a-z]{9,}\.pdf$/),
    expect.stringMatching(/^a_[0-9a-z]{9,}\.pdf$/),
  ]);
  expect(readdirSync(hotFolder).sort()).toEqual(['a.pdf', ...names].sort());
  expect(readFileSync(join(hotFolder, 'a.pdf'), 'utf8')).toBe('first');
});

it('takes pictures for stickers only', async () => {
  services.settings = new SettingsService({ serviceMediator: shell.bus });
  const hotFolder = join(runtime().userDataDir, 'stickers');
  await services.settings.saveSettings('hotfolder-sticker', { hotFolderPath: hotFolder });
  expect(
    await ask('hotfolder:dropFiles', [onTheDesk('photo.JPG'), onTheDesk('notes.txt')], { productType: 'sticker' }),
  ).toMatchObject({
    results: [
      { file: 'photo.JPG', success: true },
      { file: 'notes.txt', error: '지원되지 않는 파일 형식입니다.' },
    ],
  });
});

it('starts and stops the watcher of a folder', async () => {
  const hotFolderPath = mkdtempSync(join(runtime().userDataDir, 'hot-'));
  expect(await ask('hotfolder:start', { hotFolderPath })).toEqual({ success: false, error: expect.any(String) });

  services.hotfolder = new HotFolderService({ serviceMediator: shell.bus });
  expect(await ask('hotfolder:start', { hotFolderPath })).toEqual({ success: true });
  expect(await ask('hotfolder:start', { hotFolderPath })).toEqual({ success: false, error: 'Already running' });
  writeFileSync(join(hotFolderPath, 'part.pdf'), '%PDF %%EOF');
  await vi.waitFor(() => expect(window.page.sent.map(({ channel }) => channel)).toContain('hotfolder:event'), 10_000);
  expect(await ask('hotfolder:stop')).toEqual({ success: true });
  expect(await ask('hotfolder:stop')).toEqual({ success: false, error: 'Not running' });
});
