import { expect, it, vi } from 'vitest';
import { ACCESS_TIMEOUT_MS } from '../node/askFolder.ts';
import type { SettingsService } from '../service/settings/SettingsService.ts';
import { rivalOf } from './hotFolderWatchers.ts';

vi.mock('node:fs/promises', async (original) => ({
  ...(await original<object>()),
  realpath: (path: string) => (path === '/silent' ? new Promise(() => {}) : Promise.resolve(path)),
}));

it('finds the product that watches a folder, also while the share of another one does not answer', async () => {
  const folders: Record<string, string> = { hotfolder: '/silent', 'hotfolder-sticker': '/taken' };
  const loadSettings = async (key: string) => ({ hotFolderPath: folders[key], enabled: true });
  vi.useFakeTimers();
  const rival = rivalOf({ loadSettings } as unknown as SettingsService, 'hotfolder-sheet', '/taken');
  await vi.advanceTimersByTimeAsync(ACCESS_TIMEOUT_MS);
  vi.useRealTimers();
  expect(await rival).toBe('hotfolder-sticker');
});
