import type { ShellContext } from './context.ts';
import { attempt } from './outcome.ts';

const KEYS = ['hotfolder', 'hotfolder-sticker', 'hotfolder-sheet'] as const;
type Key = (typeof KEYS)[number];

/** Starts the watchers that the user has switched on. One that fails does not keep the others from starting. */
export async function startEnabledWatchers(shell: ShellContext): Promise<void> {
  for (const key of KEYS) await watchAsSet(shell, key);
}

export function isWatchedSetting(key: string): key is Key {
  return (KEYS as readonly string[]).includes(key);
}

/** Has the folder of a settings record watched from now on, or none when it is switched off. */
export async function watchAsSet(shell: ShellContext, key: Key): Promise<void> {
  const hotFolders = shell.services.get('hotfolder');
  if (!hotFolders) return;
  const { mainWindow } = shell.stage;
  const watchers = {
    hotfolder: {
      start: (folder: string) => hotFolders.startHotFolderWatcher(mainWindow, folder),
      stop: () => hotFolders.stopHotFolderWatcher(),
    },
    'hotfolder-sticker': {
      start: (folder: string) => hotFolders.startStickerHotFolderWatcher(mainWindow, folder),
      stop: () => hotFolders.stopStickerHotFolderWatcher(),
    },
    'hotfolder-sheet': {
      start: (folder: string) => hotFolders.startSheetHotFolderWatcher(mainWindow, folder),
      stop: () => hotFolders.stopSheetHotFolderWatcher(),
    },
  };
  await attempt(`Hot folder ${key}`, async () => {
    const record = await (await shell.waitForSettingsService()).loadSettings(key);
    if (record?.enabled === true && record.hotFolderPath) await watchers[key].start(record.hotFolderPath);
    else await watchers[key].stop();
  });
}
