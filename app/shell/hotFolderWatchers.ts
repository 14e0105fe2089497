import type { ShellContext } from './context.ts';
import { attempt } from './outcome.ts';

/** Starts the watchers that the user has switched on. One that fails does not keep the others from starting. */
export async function startEnabledWatchers(shell: ShellContext): Promise<void> {
  const { services, stage } = shell;
  const hotFolders = services.get('hotfolder');
  if (!hotFolders) return;
  const settings = await shell.waitForSettingsService();

  const watchers = {
    hotfolder: (folder: string) => hotFolders.startHotFolderWatcher(stage.mainWindow, folder),
    'hotfolder-sticker': (folder: string) => hotFolders.startStickerHotFolderWatcher(stage.mainWindow, folder),
    'hotfolder-sheet': (folder: string) => hotFolders.startSheetHotFolderWatcher(stage.mainWindow, folder),
  };
  for (const key of ['hotfolder', 'hotfolder-sticker', 'hotfolder-sheet'] as const) {
    await attempt(`Hot folder ${key}`, async () => {
      const record = await settings.loadSettings(key);
      if (record?.enabled === true && record.hotFolderPath) await watchers[key](record.hotFolderPath);
    });
  }
}
