import type { MarkPosition } from './engineCommands.ts';
import type { AutoSettings } from './impose/autoRules.ts';
import type { ImposePresets } from './impose/preset.ts';
import type { CustomerIntakeSettings } from './settings/customerIntake.ts';
import type { FreeformOptions } from './settings/freeformNesting.ts';
import type { SheetOptions } from './settings/sheetNesting.ts';
import type { DieCutOptions, StickerSheetOptions } from './settings/stickers.ts';

/**
 * The settings: what each key of the settings folder holds. A record is always saved whole.
 * The screen or service that writes a record owns its fields and describes them here.
 */
export interface SettingsRecords {
  nesting_options: NestingOptionsRecord;
  sticker_nesting_options: DieCutOptionsRecord;
  sheet_nesting_options: SheetNestingOptionsRecord;
  sticker_sheet_nesting_options: StickerSheetOptionsRecord;
  jig_placement_options: SavedRecord;
  preprocess_options: PreprocessOptionsRecord;
  custom_sizes: CustomSizesRecord;
  sticker_custom_sizes: CustomSizesRecord;
  sticker_sheet_custom_sizes: CustomSizesRecord;
  hotfolder: HotFolderSetting;
  'hotfolder-sticker': HotFolderSetting;
  'hotfolder-sheet': HotFolderSetting;
  'hotfolder-jig': HotFolderSetting;
  'hotfolder-sticker-sheet': HotFolderSetting;
  customer_intake: CustomerIntakeRecord;
  impose_presets: ImposePresets;
  impose_auto: Partial<AutoSettings> & { savedAt?: string };
  language: { lang: string };
}

export type SettingsKey = keyof SettingsRecords;

export interface SavedRecord {
  /** The record's key. */
  type?: string;
  /** ISO time of the save. */
  savedAt?: string;
  /** Fields that nobody has described yet. */
  [field: string]: unknown;
}

/** Sheet sizes that the user typed in, such as '700x500' in millimetres. */
export interface CustomSizesRecord {
  type?: string;
  savedAt?: string;
  sizes: string[];
}

export interface HotFolderSetting {
  type?: string;
  savedAt?: string;
  /** The folder the user drops files into. Saving a record that names one makes its folders. */
  hotFolderPath?: string;
  /** The same in some older records; `hotFolderOf` reads both. */
  path?: string;
  /** The folder is watched from the start of the application on. */
  enabled?: boolean;
  autoStart?: boolean;
}

/** Options of keyring and sticker nesting; lengths in millimetres. */
export interface NestingOptionsRecord extends SavedRecord, Partial<FreeformOptions> {
  outputPath?: string;
  /** Degrees as text, separated by commas. */
  rotations?: string;
  registerMarkType?: string;
  regMarkLLength?: number;
  regMarkLLineWidth?: number;
  regMarkLMargin?: number;
  spotColorEnabled?: boolean;
  spotColorName?: string;
  /** Per cent. */
  spotC?: number;
  spotM?: number;
  spotY?: number;
  spotK?: number;
  cutlineRenderMode?: 'stroke' | 'fill';
  /** Names under which the cut-line layer is looked for; older records name up to three one by one. */
  cutlineNames?: string[];
  cutline1?: string;
  cutline2?: string;
  cutline3?: string;
  cutlineWidthMode?: string;
  cutlineWidth?: number;
  cutlineOffset?: number;
  maskOffset?: number;
  targetSizeMm?: number;
  cutRgb?: Rgb;
  cutPdfMarkRgb?: Rgb;
  /** The output profile; null: none, left out: the product's default. */
  iccPath?: string | null;
  iccSha256?: string | null;
  iccDescription?: string | null;
  /** The layers that Illustrator gives a confirmed nesting; the fixed one carries the cut lines. */
  layers?: OutputLayer[];
}

/** Options of the sticker products, beside those of their tables of fields. */
interface StickerOptions {
  outputPath?: string;
  /** Spot colour and layer at once; `resolveCutNames` knows older records too. */
  dieCutSpotName?: string;
  kissCutSpotName?: string;
  /** False: the cut lines are in CMYK and knock out what lies below them. */
  overPrint?: boolean;
  /** Register marks, die cut, kiss cut, picture. */
  layers?: OutputLayer[];
}

export type DieCutOptionsRecord = NestingOptionsRecord & StickerOptions & Partial<DieCutOptions>;

export type StickerSheetOptionsRecord = SavedRecord &
  StickerOptions &
  Partial<StickerSheetOptions> &
  Pick<NestingOptionsRecord, 'iccPath' | 'iccSha256' | 'iccDescription'>;

export type CustomerIntakeRecord = SavedRecord &
  Partial<CustomerIntakeSettings> &
  Pick<NestingOptionsRecord, 'iccPath' | 'iccSha256' | 'iccDescription'>;

/** What the plug-in in Illustrator does with the files that it prepares. */
export interface PreprocessOptionsRecord extends SavedRecord {
  outputPath?: string;
  /** The layers that are worked on. */
  layer1?: string;
  layer2?: string;
  /** Of the PDF that each group becomes; the fixed one carries the cut lines. */
  layers?: OutputLayer[];
  fileNaming?: 'group';
}

/** Options of sheet nesting; lengths in millimetres. */
export interface SheetNestingOptionsRecord extends SavedRecord, Partial<SheetOptions> {
  /** Sheets go into a folder of the day below it. */
  outputPath?: string;
  registerMarkPositions?: Partial<Record<MarkPosition, boolean>>;
}

/** Whole numbers from 0 to 255. */
export interface Rgb {
  r: number;
  g: number;
  b: number;
}

export interface OutputLayer {
  name: string;
  fixed: boolean;
}
