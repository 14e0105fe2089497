import { expect, it, vi } from 'vitest';
import { ACCESS_TIMEOUT_MS } from '../node/askFolder.ts';
import type { SettingsService } from '../service/settings/SettingsService.ts';
import { isSilent, rivalOf } from './hotFolderWatchers.ts';

const answer = (path: string) => (path.startsWith('/silent') ? new Promise(() => {}) : Promise.resolve(path));
vi.mock('node:fs/promises', async (original) => ({
  ...(await original<object>()),
  realpath: (path: string) => answer(path),
  stat: (path: string) => answer(path),
}));

it('tells folders of a share that does not answer from others', async () => {
  vi.useFakeTimers();
  const silent = Promise.all(['/silent share', '/here'].map(isSilent));
  await vi.advanceTimersByTimeAsync(ACCESS_TIMEOUT_MS);
  vi.useRealTimers();
  expect(await silent).toEqual([true, false]);
});

it('finds the product that watches a folder, also while the share of another one does not answer', async () => {
  const folders: Record<string, string> = { hotfolder: '/silent', 'hotfolder-sticker': '/taken' };
  const loadSettings = async (key: string) => ({ hotFolderPath: folders[key], enabled: true });
  vi.useFakeTimers();
  const rival = rivalOf({ loadSettings } as unknown as SettingsService, 'hotfolder-sheet', '/taken');
  await vi.advanceTimersByTimeAsync(ACCESS_TIMEOUT_MS);
  vi.useRealTimers();
  expect(await rival).toBe('hotfolder-sticker');
});
