import type { HotFolderSetting } from '../../settingsRecords.ts';
import type { Trouble, TroubleSpot } from '../../troubles.ts';
import type { NestOptions } from '../defaultOptions.ts';

/** Settings, troubles and updates. */
export interface ApplicationWideEvents {
  NestSettingsChanged: undefined;
  SwitchNestingConfig: { productType?: string } | undefined;

  /** Something is wrong at this spot; null: no longer, or the user has read it. */
  TroubleChanged: { spot: TroubleSpot; trouble: Trouble | null };
  /** A page that has just been loaded knows of none. */
  TellTroublesAgain: undefined;

  UpdateCheck: undefined;
  UpdateDownload: undefined;
  UpdateInstall: undefined;
  UpdateAvailable: { version: string; releaseDate: string; currentVersion: string };
  UpdateNotAvailable: { currentVersion: string };
  UpdateProgress: { percent: number; bytesPerSecond: number; transferred: number; total: number };
  UpdateDownloaded: { version: string; releaseDate: string };
  UpdateError: { error: string };
}

export interface TroubleRequests {
  /**
   * Something has happened that nobody finds again: it is told until the user has read it, with what he has not read of the
   * same kind. Answered when it is on disk.
   */
  KeepUntilRead: (found: { spot: TroubleSpot; trouble: Trouble }) => void;
}

export interface SettingsRequests {
  GetHotFolder: () => HotFolderSetting | null;
  GetStickerHotFolder: () => HotFolderSetting | null;
  GetSheetHotFolder: () => HotFolderSetting | null;
  SettingNest: () => NestOptions;
}
