import { realpath, stat } from 'node:fs/promises';
import { resolve } from 'node:path';
import { askFolder } from '../node/askFolder.ts';
import { type WatchedSetting, watchedSettings } from '../service/hotfolder/watcherKinds.ts';
import type { SettingsService } from '../service/settings/SettingsService.ts';
import { hotFolderOf } from '../shared/hotFolder.ts';
import { TimeLimitExceeded } from '../shared/timeLimit.ts';
import type { ShellContext } from './context.ts';
import { attempt } from './outcome.ts';

/** Starts the watchers that the user has switched on. One that fails does not keep the others from starting. */
export async function startEnabledWatchers(shell: ShellContext): Promise<void> {
  for (const key of watchedSettings) await watchAsSet(shell, key);
}

export function isWatchedSetting(key: string): key is WatchedSetting {
  return (watchedSettings as readonly string[]).includes(key);
}

/** Whoever does something in such a folder, or only makes it, waits until its share is back. */
export function isSilent(folder: string): Promise<boolean> {
  return askFolder(folder, () => stat(folder)).then(
    () => false,
    (error) => error instanceof TimeLimitExceeded,
  );
}

/** The product that takes its parts from the same folder: of two, each file would go to whichever looks first. */
export async function rivalOf(
  settings: SettingsService,
  key: WatchedSetting,
  folder: string,
): Promise<WatchedSetting | undefined> {
  const place = await placeOf(folder);
  for (const other of watchedSettings) {
    if (other === key) continue;
    const record = await settings.loadSettings(other).catch(() => null); // A damaged one is told of by its watcher.
    if (record?.enabled && hotFolderOf(record) && (await placeOf(hotFolderOf(record))) === place) return other;
  }
  return undefined;
}

/** The same however the folder is reached and, where the system does not mind, spelled. */
async function placeOf(folder: string): Promise<string> {
  const path = await askFolder(folder, () => realpath(folder)).catch(() => resolve(folder));
  return process.platform === 'linux' ? path : path.toLowerCase();
}

export async function watchAsSet({ services, stage, ...shell }: ShellContext, key: WatchedSetting): Promise<void> {
  await attempt(`Hot folder ${key}`, async () => {
    const settings = await shell.waitForSettingsService();
    await services.get('hotfolder')?.follow(stage.mainWindow, key, () => settings.loadSettings(key));
  });
}
