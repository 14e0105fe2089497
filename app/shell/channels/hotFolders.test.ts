import { mkdtempSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, it, vi } from 'vitest';
import { runtime } from '../../node/runtime.ts';
import { HotFolderService } from '../../service/hotfolder/HotFolderService.ts';
import { SettingsService } from '../../service/settings/SettingsService.ts';
import type { WatcherJobEvent } from '../../shared/jobs.ts';
import { createMemoryShell } from '../memoryShell.ts';
import { hotFolderAnswers } from './hotFolders.ts';
import { settingsAnswers } from './settings.ts';

const { ask, services, shell, window } = await createMemoryShell();
shell.desk.answer(hotFolderAnswers(shell));
shell.desk.answer(settingsAnswers(shell));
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

  const longest = onTheDesk(`${'긴'.repeat(83)}.pdf`);
  for (const _ of ['once', 'again']) {
    expect(await ask('hotfolder:dropFiles', [longest])).toMatchObject({ results: [{ success: true }] });
  }
  const unseen = await ask('hotfolder:dropFiles', [onTheDesk('.menu.pdf')]);
  expect(unseen).toMatchObject({ results: [{ file: '_menu.pdf', success: true }] }); // Or its watcher would leave it there.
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

it('watches the folder of the settings: also after the watcher died, and another one when it changes', async () => {
  services.settings = new SettingsService({ serviceMediator: shell.bus });
  services.hotfolder = new HotFolderService({ serviceMediator: shell.bus });
  const [first, second] = ['first', 'second'].map((name) => join(runtime().userDataDir, name));
  const watch = (hotFolderPath = '', enabled = true) =>
    ask('settings:save', 'hotfolder', { type: 'hotfolder', hotFolderPath, enabled });
  const drop = (folder: string, name: string) => writeFileSync(join(folder, name), '%PDF %%EOF');
  const taken = () => {
    const events = window.page.sent.filter(({ channel }) => channel === 'hotfolder:event');
    return new Set(events.map(({ payload }) => (payload as WatcherJobEvent).payload.original_name));
  };
  const has = (names: string[]) => vi.waitFor(() => expect(taken()).toEqual(new Set(names)));

  await watch(first);
  drop(first!, 'a.pdf');
  await has(['a.pdf']);
  const [watcher] = readdirSync(join(runtime().userDataDir, 'engine-processes'));
  process.kill(Number(watcher), 'SIGKILL');
  drop(first!, 'b.pdf');
  await has(['a.pdf', 'b.pdf']);

  drop(first!, 'c.pdf'); // It waits there when the folder changes.
  await watch(second);
  drop(second!, 'd.pdf');
  await has(['a.pdf', 'b.pdf', 'c.pdf', 'd.pdf']);
  drop(first!, 'e.pdf');
  await new Promise((resolve) => setTimeout(resolve, 2000));
  expect(readdirSync(first!)).toEqual(['e.pdf']);

  // Two products would take the files from one another.
  const refused = await ask('settings:save', 'hotfolder-sheet', { hotFolderPath: join(second!, '.'), enabled: true });
  expect(refused).toEqual({ success: false, reason: expect.stringContaining('자유형 네스팅') });
  expect(await services.settings.loadSettings('hotfolder-sheet')).toBeNull();

  await watch(second, false);
  expect(await ask('hotfolder:stop')).toEqual({ success: false, error: 'Not running' });
});
