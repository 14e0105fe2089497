import type { SheetNestingResult } from '../../nest/sheetNesting.ts';
import type { SettingsKey } from '../../settingsRecords.ts';

/** These stay inside the window. */
export interface WindowEvents {
  LanguageChanged: { lang: string };
  MenuChangedToCustomerIntake: undefined;
  MenuChangedToImpose: undefined;
  MenuChangedToKeyring: undefined;
  MenuChangedToSticker: undefined;
  MenuChangedToPreprocess: undefined;
  MenuChangedToAdmin: undefined;
  HotfolderSettingsSaved: { key: SettingsKey } | undefined;
  ThumbnailClicked: { pdfPath: string; originalName: string };
  StartSheetNesting: undefined;
  SheetNestingComplete: SheetNestingResult;
  StickerImagePreview: { imagePath: string; originalName: string; label?: string };
  StickerNestSingle: StickerForSheet;
}

/** A sticker whose copies shall fill a sheet. */
export interface StickerForSheet {
  uuid: string;
  folderPath: string;
  fileName: string;
  /** Of a web order, whose PDF is finished. */
  nestUnit?: string | null;
  origin?: string;
}
