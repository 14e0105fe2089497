import type { WatchedSetting } from '../../service/hotfolder/watcherKinds.ts';
import type { SettingsChannels } from '../../shared/channels/settings.ts';
import { hotFolderOf } from '../../shared/hotFolder.ts';
import type { TextKey } from '../../shared/i18n/i18n.ts';
import type { HotFolderSetting } from '../../shared/settingsRecords.ts';
import type { Answers } from '../ChannelDesk.ts';
import type { ShellContext } from '../context.ts';
import { isWatchedSetting, rivalOf, watchAsSet } from '../hotFolderWatchers.ts';

const PRODUCTS: Readonly<Record<WatchedSetting, TextKey>> = {
  hotfolder: 'menu.freeformNesting',
  'hotfolder-sticker': 'menu.stickers',
  'hotfolder-sheet': 'menu.sheetNesting',
};

/** Settings records by key. Early requests wait until the settings service is there. */
export function settingsAnswers(shell: ShellContext): Answers<SettingsChannels> {
  return {
    'settings:load': async (key) => (await shell.waitForSettingsService()).loadSettings(key),
    'settings:save': async (key, record) => {
      const settings = await shell.waitForSettingsService();
      const rival = isWatchedSetting(key) && (await rivalOf(settings, key, hotFolderOf(record as HotFolderSetting)));
      if (rival) {
        const { t } = shell.translation;
        return { success: false, reason: t('main.hotfolderTaken', { product: t(PRODUCTS[rival]) }) };
      }
      const answer = await settings.saveSettings(key, record);
      if (isWatchedSetting(key)) await watchAsSet(shell, key);
      return answer;
    },
  };
}
