import type { SettingsChannels } from '../../shared/channels/settings.ts';
import type { Answers } from '../ChannelDesk.ts';
import type { ShellContext } from '../context.ts';
import { isWatchedSetting, watchAsSet } from '../hotFolderWatchers.ts';

/** Settings records by key. Early requests wait until the settings service is there. */
export function settingsAnswers(shell: ShellContext): Answers<SettingsChannels> {
  return {
    'settings:load': async (key) => (await shell.waitForSettingsService()).loadSettings(key),
    'settings:save': async (key, record) => {
      const answer = await (await shell.waitForSettingsService()).saveSettings(key, record);
      if (isWatchedSetting(key)) await watchAsSet(shell, key);
      return answer;
    },
  };
}
