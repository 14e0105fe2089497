/**
 * Every channel between the pages and the application, with what travels on it.
 * Both sides take their types from here, so a misspelt channel or a wrong value does not compile.
 */

import type { RegisterMark, SheetItem, WhiteUnder } from './engineCommands.ts';
import type { NfpPair, NoFit, NoFitAnswer } from './geometry/nofit.ts';
import type { DirectAddResult } from './intake/directIntake.ts';
import type { IntakeRowRef, ReacceptFields } from './intake/orderRow.ts';
import type { DirectRemoteRow, IntakeRemoteRow } from './intake/remoteRows.ts';
import type { JobRow, SheetJobRow, WatcherJobEvent } from './jobs.ts';
import type { NestingSheetInfo, OrderFacts } from './mediator/events.ts';
import type { PathArgument } from './pathArgument.ts';

/** Requests: a page asks, the application answers. */
export interface RequestChannels
  extends ApplicationChannels,
    FileChannels,
    SettingsChannels,
    ProfileChannels,
    DatabaseChannels,
    SheetChannels,
    HotFolderChannels,
    EngineChannels,
    DeviceChannels,
    LoginChannels,
    AdminChannels,
    IntakeChannels,
    DirectIntakeChannels,
    ManagerPageChannels {}

/** One-way messages of a page to the application. */
export interface OneWayChannels {
  'qk:openExternal': string;
  'nest:progress': unknown;
  'nest:complete': unknown;
  'nest:error': unknown;
  'qk:manager:open': ManagerInsets | undefined;
  'qk:manager:close': undefined;
  'qk:manager:hide': undefined;
  'qk:manager:show': undefined;
  /** Space kept free below the manager view. */
  'qk:manager:inset': number;
  /** Files are being dragged over the manager page. */
  'qk:manager:file-drag': undefined;
  'qk:admin:open': undefined;
  'qk:admin:close': undefined;
  'qk:admin:toggle': undefined;
  /** A page message of the admin pages, checked by their page interface script. */
  'admin:postMessage': { origin: string; data: { type: string; [field: string]: unknown } };
  /** The manager page can show the direct-intake tab, or can't after all. */
  'qk:direct:announce': undefined;
  'qk:direct:withdraw': undefined;
}

/** The channels of each hot folder's watcher begin with its area. */
export type WatcherArea = 'hotfolder' | 'hotfolder:sticker' | 'hotfolder:sheet';
type WatcherPushes = Record<`${WatcherArea}:event`, WatcherJobEvent> &
  Record<`${WatcherArea}:error`, { error: string; file?: string }> &
  Record<`${WatcherArea}:stopped`, { code: number | null }>;

/** Pushes of the application to a page. */
export interface PushChannels extends WatcherPushes {
  /** An event of the main bus. */
  'mediator:event': { event: string; data: unknown };
  'i18n:languageChanged': string;
  /** The engine could not be started; it works all the same, one process a command. */
  'daemon:status': { ok: false; error: string; logPath: string };
  'nest:pdfToSvg:stdout': string;
  'nest:pdfToSvg:stderr': string;
  'nest:progress': unknown;
  'nest:complete': unknown;
  'nest:error': unknown;
  'sheet:dimsUpdated': unknown;
  'sheet:extractDimsRequest': { job_id: string; pdf_path: string };
  /** `sessionSaved` is null when the completion named no user, and false when the login holds for this run only. */
  'qk:auth:complete': { user: UserRecord | null; redirectUrl: string | null; sessionSaved: boolean | null };
  /** To the manager page: a customer has sent files. */
  'qk:intake:submit': IntakeSubmission;
  'qk:intake:result-changed': { submit_id: string };
  'qk:direct:changed': { direct_id: string; new?: true; removed?: true };
}

/** What a request answers that can fail without being refused. */
export type Outcome<T extends object = object> = ({ ok: true } & T) | { ok: false; error: string };

interface ApplicationChannels {
  'app:get-version': () => string;
  'i18n:changeLanguage': (language: string) => { ok: true };
  'update:download': () => { success: true };
  'update:install': () => { success: true };
  'update:check': () => { success: true };
  /** Raises an event on the main bus; every window gets it back as `mediator:event`. */
  'mediator:notify': (message: { eventKey: string; payload?: unknown }) => { result: 'notified' };
  'illustrator:getStatus': () => { connected: boolean };
}

export interface DirectoryEntry {
  name: string;
  path: string;
  isDirectory: boolean;
  size: number;
  /** ISO time. */
  modified: string;
}

interface FileChannels {
  'fs:readDirectory': (folder: string) => DirectoryEntry[];
  'fs:readDir': (folder: string) => string[];
  /** Without an encoding: UTF-8 text, and nothing for an empty path. */
  'fs:readFile': (file: PathArgument, encoding?: string) => string | undefined;
  /** One character for each byte. */
  'fs:readFileBinary': (file: PathArgument) => string;
  'fs:readFileBase64': (file: PathArgument) => string;
  /** The page interface lets the browser read it: a file can be larger than any message. */
  'fs:readFileArrayBuffer': (file: PathArgument) => ArrayBuffer;
  'fs:fileExists': (file: PathArgument) => boolean;
  'fs:fileStat': (file: PathArgument) => { size: number; mtimeMs: number };
  'fs:mkdir': (folder: string, options?: { recursive?: boolean }) => boolean;
  'fs:writeFile': (file: string, text: string) => { success: true; path: string };
  /** Base64 text, or a data address whose content counts. */
  'fs:saveFileBase64': (file: string, data: string) => boolean;
  'fs:rmDir': (folder: string) => boolean;
  'fs:getHomeDirectory': () => string;
  'fs:getUserDataPath': () => string;
  'fs:openDialog': () => string | null;
  'fs:openPdfDialog': () => string[];
  'fs:openFile': (file: string) => void;
  'fs:showInFolder': (file: string) => void;
  'fs:downloadFile': (source: string, name?: string, kind?: string) => { ok: true; savedPath: string } | { ok: false };
}

interface SettingsChannels {
  'settings:save': (key: string, record: unknown) => { success: boolean };
  /** The record, or null when there is none. */
  'settings:load': (key: string) => unknown;
}

interface ProfileChannels {
  'icc:list': (query?: { product?: string; scan?: boolean }) => {
    product: string;
    scannedAt: unknown;
    profiles: unknown;
    selection: unknown;
    resolved: unknown;
    resolvedStatus: { ok: boolean; reason?: string };
    userDir: string;
    guideLinks: unknown;
  };
  'icc:openFolder': () => Outcome<{ path: string }>;
  'icc:openGuide': (address: string) => Outcome;
}

/** One sheet that was confirmed, as the job database keeps it. */
export interface NestingSheetRow {
  id: number;
  process_id: string;
  sheet_number: string;
  total_parts: number;
  total_groups: number;
  duration_ms: number;
  output_path: string;
  bin_width: number;
  bin_height: number;
  product_type: string;
  created_at: string;
}

/** The same with what is still there of its files. */
export interface NestingSheetRecord extends NestingSheetRow {
  pdfExists: boolean;
  aiExists: boolean;
  /** The cut file that belongs to a print file, else the empty text. */
  cutPath: string;
  cutExists: boolean;
}

interface DatabaseChannels {
  'jobs:add': (job: JobRow) => { ok: true };
  'jobs:pickQueued': () => { job_id: string; folder_path: string } | null;
  'db:saveNestingSheetInfo': (info: NestingSheetInfo) => Outcome;
  'db:getR2DownloadByFileName': (question: { fileName: string }) => OrderFacts | null;
  'db:getNestingSheetInfo': (range: { startDate: string; endDate: string }) => NestingSheetRecord[];
  'sheetdb:getQueuedJobs': () => SheetJobRow[];
  'sheetdb:deleteJobs': (jobIds: string[]) => Outcome<{ deleted: number }>;
  'sheetdb:completeJobs': (jobIds: string[]) => Outcome<{ completed: number }>;
  'sheetdb:updateQuantity': (jobId: string, quantity: number) => Outcome;
  'sheetdb:updateDims': (jobId: string, widthMm: number, heightMm: number, pageCount?: number) => Outcome;
}

/** A rectangle to place on a sheet, in mm; further fields travel with it. */
export interface SheetBox {
  id: string;
  w: number;
  h: number;
  [field: string]: unknown;
}

export interface PlacedSheetBox extends SheetBox {
  x: number;
  y: number;
  rotated?: boolean;
}

export interface SheetLayout {
  pages: PlacedSheetBox[][];
  unplaced: SheetBox[];
  stats: {
    totalBoxes: number;
    placedCount: number;
    unplacedCount: number;
    pageCount: number;
    /** Used area of each sheet in per cent. */
    fillRates: number[];
  };
}

/** One sheet to write as a PDF. */
export interface SheetPdfOrder {
  items: SheetItem[];
  outputDir: string;
  /** Without a name the next free number of the folder is taken. */
  outputFileName?: string;
  sheetW: number;
  sheetH: number;
  registerMark?: RegisterMark | null;
  whiteUnder?: WhiteUnder | null;
  /** Product whose output profile goes into the PDF. */
  outputProfile?: string;
}

interface SheetChannels {
  'sheet:nestBoxes': (order: {
    boxes: SheetBox[];
    sheetW: number;
    sheetH: number;
    options?: { padding?: number; margin?: number; rotate?: boolean; sort?: boolean };
  }) => SheetLayout;
  'sheet:createNestPdf': (order: SheetPdfOrder) => Outcome<{ output: string; count: number }>;
}

export type HotFolderProduct = 'keyring' | 'sticker' | 'sheet';

interface HotFolderChannels {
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

export interface DroppedFile {
  file: string;
  success: boolean;
  error?: string;
}

interface EngineChannels {
  'pdf:preview': (order: {
    pdfPath: string;
    outputPath: string;
    width?: number;
  }) => Outcome<{ outputPath: string; widthMm: number | null; heightMm: number | null }>;
  'sticker:resizeDieCut': (order: {
    uuid: string;
    folderPath: string;
    dieCutWidthMm: number;
    dieCutHeightMm: number;
  }) => Outcome<{ outputPath: string }>;
  'nfp:calculate': (pair: NfpPair) => NoFit;
  /** One answer a pair; null for one that could not be computed. */
  'nfp:batch': (batch: { pairs: NfpPair[] }) => NoFitAnswer[];
  /** Runs an engine command of the page and pushes its output lines as they come. */
  'nest:pdfToSvg': (order: { jsonString: unknown }) => { code: number | null; stdout: string };
  'nest:relay': (message: { type: string; payload: unknown }) => { success: false; error: string };
  'nest:start': (payload?: unknown) => never;
  'nest:openWindow': (payload?: unknown) => never;
  'nest:closeWindow': () => { success: true };
}

interface DeviceChannels {
  /** Base64 of the Ed25519 signature of the text. */
  'device:signNonce': (nonce: string) => string;
  /** SPKI PEM text. */
  'device:getPublicKey': () => string;
}

/** Where the manager view starts and how much stays free below it, in px of the window's content. */
export interface ManagerInsets {
  x?: number;
  y?: number;
  bottom?: number;
}

/** The user as the web service describes them. */
export type UserRecord = Readonly<Record<string, unknown>>;

export type LoginFailure =
  | 'socket_not_connected'
  | 'qk_id_unavailable'
  | 'token_missing'
  | 'auth_init_failed'
  | 'auth_init_unconfirmed'
  | 'open_timeout'
  | 'open_failed';

interface LoginChannels {
  /** Answers when the login page is open in the browser; `qk:auth:complete` follows when the user has logged in. */
  'qk:auth:loginAdmin': () => { ok: true; state: string } | { ok: false; error: LoginFailure };
  'qk:auth:getCached': () => { user: UserRecord | null };
  'qk:auth:logout': () => Outcome;
  'qk:account:getInfo': () => { email: string | null; hostname: string | null; qkId: string | null };
}

/** A cookie without its value. */
export interface CookieFacts {
  name: string;
  domain: string;
  path: string;
  secure: boolean;
  httpOnly: boolean;
  expirationDate?: number;
  sameSite: string;
}

interface AdminChannels {
  'admin:getNonce': () => string | null;
  'admin:getCookies': () => CookieFacts[];
}

/** The values are passed on as the web service sent them. */
export interface IntakeSubmission extends ReacceptFields {
  submit_id: unknown;
  client_label: unknown;
  submitted_at: unknown;
  file_count: unknown;
  order_name: unknown;
  order_tel4: unknown;
  order_product_label: unknown;
  memo: unknown;
}

export type FolderAnswer =
  | { ok: true; opened: string; exact: boolean }
  | {
      ok: false;
      reason: 'sender' | 'r2_unavailable' | 'no_base_dir' | 'not_downloaded_yet' | 'open_failed';
      /** The folder that will hold the files once they are there. */
      expected?: string;
      detail?: string;
    };

export type CopyDestStatus =
  { status: 'ok' | 'missing' | 'not_dir' | 'not_absolute' } | { status: 'error'; error: string };

interface IntakeChannels {
  'intake:jobs:snapshot': () => unknown;
  'intake:outline:status': () => unknown;
  'intake:outline:row': (key: string) => unknown;
  'intake:outline:supported': () => boolean;
  'intake:outline:apply': () => unknown;
  'intake:outlinePath:check': (paths: {
    dir?: string;
    savePath?: string;
    printCopyPath?: string;
    imposePath?: string;
  }) => unknown;
  'intake:printCopyPath:check': (path: string) => CopyDestStatus;
  'intake:printCopyPath:create': (path: string) => CopyDestStatus;
  /** How many waiting copies were handled. */
  'intake:printCopy:retryNow': () => number;
  'intake:imposeSend:retryNow': () => number;
  'intake:results:detail': (row: IntakeRowRef) => unknown;
}

interface DirectIntakeChannels {
  'intake:direct:gate': () => { blocked: 'login' | 'sender' | null };
  'intake:direct:add': (paths: (string | null)[]) => DirectAddResult;
  'intake:direct:pick': () => DirectAddResult;
  'intake:direct:confirm': (token: string, yes: boolean) => DirectAddResult;
  'intake:direct:list': () => unknown[];
  'intake:direct:detail': (id: string) => unknown;
  'intake:direct:openFolder': (id: string) => OpenedFolder;
  /** Whether the manager page shows the batches itself. */
  'intake:direct:tab': () => { on: boolean };
}

export type OpenedFolder = { ok: true } | { ok: false; reason?: 'missing' | 'open_failed' };

/** What the web service's manager page may ask; `qk:intake:open-folder` is also open to the window. */
interface ManagerPageChannels {
  'qk:intake:open-folder': (row: IntakeRowRef) => FolderAnswer;
  'qk:intake:result-summaries': (rows: IntakeRowRef[]) => IntakeRemoteRow[];
  'qk:intake:open-result': (row: IntakeRowRef) => { ok: boolean };
  'qk:direct:list': () => DirectRemoteRow[];
  'qk:direct:open-folder': (id: string) => OpenedFolder;
  'qk:direct:open-result': (id: string) => { ok: boolean };
  'qk:direct:delete': (keys: string[]) => DirectDeleteAnswer;
}

export type DirectDeleteAnswer =
  | { ok: true; deleted: number; busy: number; missing: number; invalid: number }
  | { ok: false; deleted: 0; error: 'sender' | 'invalid' | 'too_many' | 'unavailable' | 'failed'; max?: number };
