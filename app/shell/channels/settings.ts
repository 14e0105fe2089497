import type { WatchedSetting } from '../../service/hotfolder/watcherKinds.ts';
import type { SettingsChannels } from '../../shared/channels/settings.ts';
import { hotFolderOf } from '../../shared/hotFolder.ts';
import type { TextKey } from '../../shared/i18n/i18n.ts';
import type { HotFolderSetting } from '../../shared/settingsRecords.ts';
import type { Answers } from '../ChannelDesk.ts';
import type { ShellContext } from '../context.ts';
import { isSilent, isWatchedSetting, rivalOf, watchAsSet } from '../hotFolderWatchers.ts';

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
      const { t } = shell.translation;
      const hotFolder = isWatchedSetting(key) && hotFolderOf(record as HotFolderSetting);
      if (hotFolder && (await isSilent(hotFolder))) return { success: false, reason: t('folderFault.away') };
      const rival = hotFolder && (await rivalOf(settings, key, hotFolder));
      if (rival) return { success: false, reason: t('main.hotfolderTaken', { product: t(PRODUCTS[rival]) }) };
      const answer = await settings.saveSettings(key, record);
      if (isWatchedSetting(key)) await watchAsSet(shell, key);
      return answer;
    },
  };
}
