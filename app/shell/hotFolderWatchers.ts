import { type WatchedSetting, watchedSettings } from '../service/hotfolder/watcherKinds.ts';
import type { ShellContext } from './context.ts';
import { attempt } from './outcome.ts';

/** Starts the watchers that the user has switched on. One that fails does not keep the others from starting. */
export async function startEnabledWatchers(shell: ShellContext): Promise<void> {
  for (const key of watchedSettings) await watchAsSet(shell, key);
}

export function isWatchedSetting(key: string): key is WatchedSetting {
  return (watchedSettings as readonly string[]).includes(key);
}

export async function watchAsSet({ services, stage, ...shell }: ShellContext, key: WatchedSetting): Promise<void> {
  await attempt(`Hot folder ${key}`, async () => {
    const settings = await shell.waitForSettingsService();
    await services.get('hotfolder')?.follow(stage.mainWindow, key, () => settings.loadSettings(key));
  });
}
