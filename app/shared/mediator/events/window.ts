import type { IntakeRowRef } from '../../intake/orderRow.ts';
import type { SheetNestingResult } from '../../nest/sheetNesting.ts';
import type { SettingsKey } from '../../settingsRecords.ts';

/** These stay inside the window. */
export interface WindowEvents extends IntakeWindowEvents {
  LanguageChanged: { lang: string };
  LoggedOut: undefined;
  MenuChangedToCustomerIntake: undefined;
  MenuChangedToImpose: undefined;
  MenuChangedToKeyring: undefined;
  MenuChangedToSticker: undefined;
  MenuChangedToPreprocess: undefined;
  MenuChangedToAdmin: undefined;
  HotfolderSettingsSaved: { key: SettingsKey } | undefined;
  IntakeSettingsSaved: undefined;
  ThumbnailClicked: { pdfPath: string; originalName: string };
  PartsDeleted: { uuids: readonly string[] };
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

/** The application sends these to the window alone. */
interface IntakeWindowEvents {
  /** Files are being dragged over the manager page. */
  IntakeDirectDragHint: Record<string, never>;
  /** Whether the manager page lists the files that were put in by hand. */
  IntakeDirectTabState: { on: boolean };
  IntakeJobsOpenList: Record<string, never>;
  IntakeJobsOpenDirect: { id: string };
  IntakeJobsOpenSubmission: { row: IntakeRowRef };
}
