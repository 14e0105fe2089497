import type { NestingResult } from '../../../../shared/nest/nestingResult.ts';
import { loadRecord, saveRecord } from '../common/settingsWindow.ts';

type Sheet = Pick<NestingResult, 'productType'>;

/** Whether finished sheets of this product are produced without a question. */
export async function loadSkipConfirm(sheet: Sheet): Promise<boolean> {
  try {
    return Boolean((await loadRecord(optionsKey(sheet)))?.skipNestingConfirm);
  } catch (error) {
    console.warn('[Nesting] The settings could not be read, so the result is shown:', error);
    return false;
  }
}

export async function saveSkipConfirm(sheet: Sheet, skipNestingConfirm: boolean): Promise<void> {
  const key = optionsKey(sheet);
  try {
    await saveRecord(key, { ...(await loadRecord(key)), skipNestingConfirm });
  } catch (error) {
    console.warn('[Nesting] The choice was not saved:', error);
  }
}

const optionsKey = ({ productType }: Sheet) =>
  productType === 'sticker' ? 'sticker_nesting_options' : 'nesting_options';
