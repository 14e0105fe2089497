import type { ShellContext } from '../context.ts';
import { isWatchedSetting, watchAsSet } from '../hotFolderWatchers.ts';

/** Settings records by key. Early requests wait until the settings service is there. */
export function registerSettingsChannels(shell: ShellContext): void {
  shell.desk.answer('settings:load', async (key) => (await shell.waitForSettingsService()).loadSettings(key));
  shell.desk.answer('settings:save', async (key, record) => {
    const answer = await (await shell.waitForSettingsService()).saveSettings(key, record);
    if (isWatchedSetting(key)) await watchAsSet(shell, key);
    return answer;
  });
}
