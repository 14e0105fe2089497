import type { RequestName } from '../mediator/events.ts';
import type { SettingsKey } from '../settingsRecords.ts';

/** A queue into which an order of the web service can go. */
export interface OrderQueue {
  /** For log lines. */
  readonly label: string;
  /** Asks for the hot folder that gets the order's file. */
  readonly hotfolderEvent: Extract<RequestName, `Get${string}HotFolder`>;
  /** Tells the items of the two sticker queues apart, which share a hot folder. */
  readonly nestUnit: '' | 'shape' | 'sheet';
  /** The record whose `autoDownloadPdf` switches the queue on. */
  readonly settingsKey: Extract<SettingsKey, `${string}nesting_options`>;
}

/** By the name that the web service sends with an order, which is also that of the queue's page. */
export const QK_QUEUES: Readonly<Record<string, OrderQueue>> = Object.freeze({
  'keyring-irregular': {
    label: '자유형 네스팅',
    hotfolderEvent: 'GetHotFolder',
    nestUnit: '',
    settingsKey: 'nesting_options',
  },
  'keyring-sheet': {
    label: '시트 네스팅',
    hotfolderEvent: 'GetSheetHotFolder',
    nestUnit: '',
    settingsKey: 'sheet_nesting_options',
  },
  'sticker-diecut': {
    label: '프리컷',
    hotfolderEvent: 'GetStickerHotFolder',
    nestUnit: 'shape',
    settingsKey: 'sticker_nesting_options',
  },
  'sticker-sheet': {
    label: '판스티커',
    hotfolderEvent: 'GetStickerHotFolder',
    nestUnit: 'sheet',
    settingsKey: 'sticker_sheet_nesting_options',
  },
});

/** The empty text for a name that is no queue. */
export function nestUnitOfQueue(queue?: unknown): OrderQueue['nestUnit'] {
  const name = String(queue ?? '').trim();
  return Object.hasOwn(QK_QUEUES, name) ? QK_QUEUES[name]!.nestUnit : '';
}
