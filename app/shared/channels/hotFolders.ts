/*
 * Types the requests that start and stop hot-folder watchers or drop files into a hot folder, and
 * the pushes that carry a watcher's events, errors and end back to the page.
 */
import type { WatcherJobEvent } from '../jobs.ts';

export type HotFolderProduct = 'keyring' | 'sticker' | 'sheet';

export interface HotFolderChannels {
  'hotfolder:start': (options: { hotFolderPath: string }) => WatcherOutcome;
  'hotfolder:stop': () => WatcherOutcome;
  'hotfolder:startSticker': (options: { hotFolderPath: string }) => WatcherOutcome;
  'hotfolder:stopSticker': () => WatcherOutcome;
  'hotfolder:startSheet': (options: { hotFolderPath: string }) => WatcherOutcome;
  'hotfolder:stopSheet': () => WatcherOutcome;
  'hotfolder:dropFiles': (
    files: string[],
    options?: { productType?: HotFolderProduct },
  ) => { success: true; results: DroppedFile[] } | { success: false; error: string };
}

export interface WatcherOutcome {
  success: boolean;
  error?: string;
}

/**
 * The outcome of one file: `success: true` on the whole answer still allows entries here that
 * failed, so a caller must check each.
 */
export interface DroppedFile {
  file: string;
  success: boolean;
  error?: string;
}

/** The channels of each hot folder's watcher begin with its area. */
export type WatcherArea = 'hotfolder' | 'hotfolder:sticker' | 'hotfolder:sheet';
/**
 * The template keys expand over the three areas, giving names such as `hotfolder:sticker:stopped`.
 */
export type WatcherPushes = Record<`${WatcherArea}:event`, WatcherJobEvent> &
  Record<`${WatcherArea}:error`, { error: string; file?: string }> &
  Record<`${WatcherArea}:stopped`, { code: number | null }>;
