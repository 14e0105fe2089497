/**
 * What travels with each bus event. Both buses, the application's and the window's, take their types from here:
 * an event without a row can be neither raised nor answered, and a wrong payload does not compile.
 */
import type { NestingSheetRow } from '../channels/index.ts';
import type { EngineMessage, EnginePayload, WhiteUnder } from '../engineCommands.ts';
import type { GridPlacementAnswer, GridPlacementOrder, NfpPair, NoFit, NoFitAnswer } from '../geometry/nofit.ts';
import type { JobsProgress } from '../intake/jobsProgress.ts';
import type { JobRow, QueuedList, SheetJobRow, VerifyStatus, WatcherJobEvent } from '../jobs.ts';
import type { GroupedItems, NestItem } from '../nest/groupedItems.ts';
import type { DeliveredNesting, NestingConfirmation, NestingResult } from '../nest/nestingResult.ts';
import type { SheetNestingResult } from '../nest/sheetNesting.ts';
import type { HotFolderSetting, SettingsKey } from '../settingsRecords.ts';
import type { Trouble, TroubleSpot } from '../troubles.ts';
import type { NestOptions } from './defaultOptions.ts';
import type { EventKey, NamesByKey } from './eventNames.ts';

export { EVENTS, type EventKey } from './eventNames.ts';

/** Events that are told: name and payload, `undefined` for none. */
export interface Notifications extends ApplicationEvents, WindowEvents {}

/** Everybody hears these: what the application raises reaches its windows too. */
export interface ApplicationEvents {
  // Settings
  NestSettingsChanged: undefined;
  SwitchNestingConfig: { productType?: string } | undefined;

  // Nesting jobs
  StartNesting: NestingOrder;
  /** The running job ends before its next group. */
  StopNesting: undefined;
  NestingProgress: NestingProgress;
  NestingComplete: NestingResult;
  /** A start that was refused, a job that failed, or a confirmation without files. */
  NestingError: { jobId: string; error: string; userMessage?: string };
  /** A page that has just been loaded may have missed the running job's progress, or a result that waits for its answer. */
  TellNestingAgain: undefined;
  KillThumbProcess: Record<string, never> | undefined;
  NestingCompleteConfirmed: NestingConfirmation;
  NestingStickerCompleteConfirmed: NestingConfirmation;
  NestingConfirmed: DeliveredNesting;
  NestingStickerConfirmed: DeliveredNesting;

  // Lists of waiting parts
  GetQueuedList: QueuedListRequest<'HOTFOLDER.RECEIVE_QUEUED_LIST'>;
  ReceiveQueuedList: QueuedList;
  GetStickerQueuedList: QueuedListRequest<'HOTFOLDER.RECEIVE_STICKER_QUEUED_LIST'>;
  ReceiveStickerQueuedList: QueuedList;
  GetSheetQueuedList: { receive: 'HOTFOLDER.RECEIVE_SHEET_QUEUED_LIST' };
  ReceiveSheetQueuedList: { queuedJobs: SheetJobRow[] };

  /** Something is wrong at this spot; null: no longer, or the user has read it. */
  TroubleChanged: { spot: TroubleSpot; trouble: Trouble | null };
  /** A page that has just been loaded knows of none. */
  TellTroublesAgain: undefined;

  // Preparing parts
  GetQueued: WatcherJobEvent;
  PdfToSvg: PartsToPrepare;
  SimplifyPath: PartsToPrepare;
  RemoveBackgroundImage: PartsToPrepare;
  PdfToSvgError: { productType: string; error: string };
  GeneratePdfThumb: PageThumbnailOrder;
  CheckMissingThumbs: undefined;

  // Job database
  InsertAddJobToDB: WatcherJobEvent;
  InsertAddJob: unknown;
  CompletePdfToPng: { job_id: string };
  CompletePdfToSvg: { job_id: string };
  CompleteSvgToFlatten: { job_id: string };
  CompleteImageRembg: { job_id: string };
  UpdateJobOutputPath: { job_id: string; output_path: string };
  UpdateJobVerifyStatus: { job_id: string; verify_status?: VerifyStatus; options_json?: string };
  SaveNestingSheetInfo: NestingSheetInfo;
  SaveNestingRecord: NestingRecord;
  R2DownloadComplete: CompletedDownload;
  /** Files of web orders that are fetched again at the start. */
  R2DownloadProgress: { current: number; total: number; status: 'start' | 'downloading' | 'complete' };
  /** A confirmed nesting is in the database: its parts leave the lists, or stay with the copies that are left. */
  NestingRecordSaved: ConfirmedNesting;

  // Admin pages of the web service
  AdminPostMessage: { origin: string; data: { type: string; [field: string]: unknown } };
  AdminLoginStatus: { loggedIn: boolean; loginId: string | null; ts: number };
  AdminNavigate: { url: string };
  AdminLogout: { ts: number };

  // Web service
  /** A message for the web service; it waits while the link is down. */
  SocketClientToServer: { type: string; [field: string]: unknown };

  // Customer intake
  IntakeJobStatus: JobsProgress;

  // Illustrator
  IllustratorConnect: Record<string, never> | undefined;
  IllustratorStatusChanged: { connected: boolean };
  IllustratorOpenFile: { filePath: string };
  IllustratorOpenSheetFile: { filePath: string; whiteUnderOption: WhiteUnder };

  // Updates
  UpdateCheck: undefined;
  UpdateDownload: undefined;
  UpdateInstall: undefined;
  UpdateAvailable: { version: string; releaseDate: string; currentVersion: string };
  UpdateNotAvailable: { currentVersion: string };
  UpdateProgress: { percent: number; bytesPerSecond: number; transferred: number; total: number };
  UpdateDownloaded: { version: string; releaseDate: string };
  UpdateError: { error: string };

  // Sheet database
  InsertSheetJob: { payload: NewSheetJob };
  UpdateSheetJobDims: { job_id: string; width_mm: number; height_mm: number; page_count?: number };
}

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
}

/** Events that are asked: the first observer answers. */
export interface Requests {
  CalculateNFP: (pair: NfpPair) => NoFit;
  CalculateIFP: (pair: NfpPair) => NoFit;
  BatchCalculateNFP: (question: { pairs: NfpPair[] }) => NoFitAnswer[];
  CalculateGridPlacement: (order: GridPlacementOrder) => GridPlacementAnswer;
  SvgToPolygon: (order: EnginePayload) => EngineMessage;

  GetNestingStatus: () => NestingStatus;
  SimulateRotations: (question: RotationTrialOrder) => RotationTrial;

  GetHotFolder: () => HotFolderSetting | null;
  GetStickerHotFolder: () => HotFolderSetting | null;
  GetSheetHotFolder: () => HotFolderSetting | null;
  SettingNest: () => NestOptions;

  GetJobData: (question: { job_id: string }) => JobRow | null;
  GetRembgDoneJobIds: () => string[];
  /** Of all parts, or among these; a list of waiting parts must not wait for years of nesting history. */
  GetNestedUuids: (question?: { among: string[] }) => string[];
  /** By part, the copies that its sheets have left over; only parts that have been nested and have some left. */
  GetRemainingCopies: (question: { among: string[] }) => Record<string, number>;
  /** Which rows of a sheet there are since then, an ISO time. */
  GetSavedSheetRows: (question: SheetRowsQuestion) => { sheet: boolean; parts: boolean };
  GetNestingSheetInfoByDate: (range: { startDate: string; endDate: string }) => NestingSheetRow[];
  GetR2DownloadByFileName: (question: { file_name?: string; fileName?: string }) => OrderFacts | null;
  GetNestingData: () => Pick<JobRow, 'job_id' | 'folder_path' | 'file_name'>[];
  GetImageJobsForRembg: () => Pick<JobRow, 'job_id' | 'folder_path' | 'file_name'>[];
}

// ---- Payloads ---------------------------------------------------------------------------------

/** The parts that wait in a work folder. */
export interface PartsToPrepare {
  workPath?: string;
  productType?: 'keyring' | 'sticker';
}

/** Has the window draw a part's list picture from its PDF. */
export interface PageThumbnailOrder {
  job_id: string;
  pdfPath: string | null;
  /** The folder that receives the picture. */
  targetPngPath?: string;
  productType?: string;
}

/** Asks for a list; the answer is raised as the event that `receive` names. */
export interface QueuedListRequest<Answer extends EventKey> {
  receive?: Answer;
  /** Every part of the list has its cut line, or its thumbnail: passed on with the answer. */
  svgConvertComplete?: boolean;
  thumbsComplete?: boolean;
}

export interface NestingOrder {
  groupedItems: GroupedItems;
  productType?: string;
  /** By default "nest_" and the time. */
  jobId?: string;
  /** Replaces single settings for this job. */
  config?: Record<string, unknown>;
  itemQuantity?: unknown;
  target?: string;
}

export interface NestingProgress {
  jobId: string;
  /** From 0. */
  groupIndex: number;
  stage:
    | 'simulating_rotations'
    | 'remnant_placement'
    | 'three_phase_placement'
    | 'small_bin_placement'
    | 'loading_polygons'
    | 'optimizing_placement'
    | 'extracting_remnant';
  totalGroups?: number;
  groupKey?: string;
  itemCount?: number;
}

export interface NestingStatus {
  isNesting: boolean;
  currentJob: { jobId: string; config: object } | null;
  currentGroupIndex: number;
  totalGroups: number;
  groupResults: { groupIndex: number; groupKey: string }[];
}

/** Asks which turns place the most copies on a sheet, without nesting them. */
export interface RotationTrialOrder {
  items: NestItem[];
  /** Sheet sizes in nesting units. */
  binConfig?: { sheetWidth?: number; sheetHeight?: number; [option: string]: unknown };
  /** Each a list of degrees that are dealt out in turn. */
  rotationOptions?: number[][];
}

export interface RotationTrial {
  bestRotations: number[];
  /** Best first. */
  results: RotationTrialResult[];
  duration: number;
}

export interface RotationTrialResult {
  rotations: number[];
  placedCount: number;
  totalCount: number;
  placementRatio: number;
  placedArea?: number;
  binArea?: number;
  efficiency: number;
  maxY: number;
  fitness?: number;
  score: number;
  error?: string;
}

/** The summary of one confirmed sheet. */
export interface NestingSheetInfo {
  processId: string;
  sheetNumber: string;
  totalParts?: number;
  totalGroups?: number;
  durationMs?: number;
  outputPath?: string;
  binWidth?: number;
  binHeight?: number;
  productType?: string;
}

export interface SheetRowsQuestion extends Pick<NestingSheetInfo, 'processId' | 'sheetNumber'> {
  since: string;
}

/** The copies of each part that a confirmed sheet holds. */
export interface NestingRecord {
  processId: string;
  sheetNumber: string;
  parts: { uuid: string; count: number; requestedCount?: number; originalName?: string; enqueuedAt?: string }[];
}

export interface ConfirmedNesting {
  processId: string;
  sheetNumber: string;
  fullyNested: NestedPartCount[];
  partiallyNested: NestedPartCount[];
}

export interface NestedPartCount {
  uuid: string;
  /** Copies on the sheet. */
  count: number;
  requestedCount: number;
  /** Copies that still have to be nested. */
  remaining: number;
  originalName: string;
  enqueuedAt: string;
}

/** An order file that was saved into a hot folder. */
export interface CompletedDownload {
  qk_id: string;
  orderCode: string;
  file_name: string;
  file_path: string;
  product_type?: string;
  cut_type?: string;
  sheet_cut_line?: number | string;
  nest_unit?: string;
}

export interface OrderFacts {
  order_code: string;
  product_type: string;
  cut_type: string;
  sheet_cut_line: number;
  nest_unit: string;
  downloaded_at: string;
}

export interface NewSheetJob {
  job_id: string;
  original_name?: string;
  file_name?: string;
  queued_dir?: string;
  folder_path?: string;
  ticket?: string;
  width_mm?: number;
  height_mm?: number;
  page_count?: number;
  quantity?: number;
}

// ---- Types of the bus -------------------------------------------------------------------------

export type NotificationName = keyof Notifications;
export type ApplicationEvent = keyof ApplicationEvents;
export type RequestName = keyof Requests;

/** An event goes by its name or by its dotted key. */
export type Key<Name extends string> = Name | { [K in EventKey]: NamesByKey[K] extends Name ? K : never }[EventKey];
export type NameOf<K extends string> = K extends EventKey ? NamesByKey[K] : K;

export type Payload<K extends string> =
  NameOf<K> extends infer Name extends NotificationName ? Notifications[Name] : never;
/** The data argument, to be left out where the event takes none. */
export type PayloadArgument<K extends string> = undefined extends Payload<K> ? [data?: Payload<K>] : [data: Payload<K>];

export type Question<K extends string> =
  NameOf<K> extends infer Name extends RequestName ? Parameters<Requests[Name]> : never;
export type Answer<K extends string> =
  NameOf<K> extends infer Name extends RequestName ? ReturnType<Requests[Name]> : never;

/** A function that may observe the event. */
export type Handler<K extends string> =
  NameOf<K> extends infer Name
    ? Name extends RequestName
      ? (...question: Parameters<Requests[Name]>) => ReturnType<Requests[Name]> | Promise<ReturnType<Requests[Name]>>
      : Name extends NotificationName
        ? (data: Notifications[Name]) => unknown
        : never
    : never;

/** The handler methods of these events: a service that `implements Responds<'StartNesting'>` cannot miss or misspell one. */
export type Responds<Name extends NotificationName | RequestName> = {
  [N in Name as `respondTo${N}`]: Handler<N>;
};

/** Checks every `respondTo…` method of an object against the tables above. */
export type HandlersOf<Observer> = {
  [Method in keyof Observer as Method extends `respondTo${string}`
    ? Method
    : never]: Method extends `respondTo${infer Name}` ? Handler<Name> : never;
};
