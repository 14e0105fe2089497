import type { WatcherArea } from '../../shared/channels/index.ts';
import type { WorkFolder } from '../settings/workFolders.ts';

/** The settings records whose folders are watched, in the order in which that begins. */
export const watchedSettings = ['hotfolder', 'hotfolder-sticker', 'hotfolder-sheet'] as const;
export type WatchedSetting = (typeof watchedSettings)[number];

/** What sets one hot folder's watcher apart from the others. */
export interface WatcherKind {
  /** The run's name in the engine's log, and in square brackets before the watcher's own lines. */
  readonly label: string;
  /** The settings record that names the folder. */
  readonly setting: WatchedSetting;
  readonly workFolder: WorkFolder;
  readonly allowedExts: readonly string[];
  readonly channels: WatcherArea;
  /** The window hears of files that could not be taken in. */
  readonly tellsOfLostFiles: boolean;
}

export const watcherKinds = {
  keyring: {
    label: 'HotFolder',
    setting: 'hotfolder',
    workFolder: 'hotfolder',
    allowedExts: ['.pdf'],
    channels: 'hotfolder',
    tellsOfLostFiles: true,
  },
  sticker: {
    label: 'HotFolder:Sticker',
    setting: 'hotfolder-sticker',
    workFolder: 'hotfolderSticker',
    allowedExts: ['.png', '.jpg', '.jpeg', '.webp', '.tif', '.tiff', '.bmp', '.pdf'],
    channels: 'hotfolder:sticker',
    tellsOfLostFiles: true,
  },
  sheet: {
    label: 'HotFolder:Sheet',
    setting: 'hotfolder-sheet',
    workFolder: 'hotfolderSheet',
    allowedExts: ['.pdf'],
    channels: 'hotfolder:sheet',
    tellsOfLostFiles: false,
  },
} as const satisfies Record<string, WatcherKind>;
