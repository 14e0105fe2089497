import { config } from '../../../../shared/mediator/Config.ts';
import { loadRecord, saveRecord } from '../common/settingsWindow.ts';

/** Whether finished sheets of the current product are produced without a question. */
export async function loadSkipConfirm(): Promise<boolean> {
  try {
    return Boolean((await loadRecord(optionsKey()))?.skipNestingConfirm);
  } catch (error) {
    console.warn('[Nesting] The settings could not be read, so the result is shown:', error);
    return false;
  }
}

export async function saveSkipConfirm(skipNestingConfirm: boolean): Promise<void> {
  const key = optionsKey();
  try {
    await saveRecord(key, { ...(await loadRecord(key)), skipNestingConfirm });
  } catch (error) {
    console.warn('[Nesting] The choice was not saved:', error);
  }
}

const optionsKey = () => (config.menuType === 'sticker' ? 'sticker_nesting_options' : 'nesting_options');
