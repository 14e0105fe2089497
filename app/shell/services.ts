/**
 * The services by key, each with what the shell asks of it and no more. The classes themselves fit in
 * here; a service that is not part of this build is simply absent from the registry.
 */
export interface ServiceTable {
  settings: Service & {
    loadSettings(key: string): Promise<unknown>;
    saveSettings(key: string, record: unknown): Promise<{ success: boolean }>;
  };
  hotfolder: Service & HotFolders;
  db: Service & JobDatabase;
  sheetdb: Service & SheetDatabase;
  svg: Service;
  polygon: Service;
  nfp: Service & {
    respondToCalculateNFP(request: unknown): unknown;
    respondToBatchCalculateNFP(request: unknown): unknown;
  };
  nesting: Service;
  image: Service;
  identity: Service & {
    ensureIdentity(): Promise<IdentityRecord>;
    /** The current identity; its token is empty until the web service has confirmed it. */
    readonly identity?: IdentityRecord | null;
    onAuthComplete?: ((completion: LoginCompletion) => void) | null;
    onAuthInitAck?: ((acknowledgement: LoginAcknowledgement) => void) | null;
  };
  socket: Service & {
    readonly connected: boolean;
    /** The service's own copy of the identity. */
    readonly identity?: { readonly token?: string } | null;
    send(message: Readonly<Record<string, unknown>>): void;
  };
  podAdmin: Service;
  r2: Service & CustomerIntake;
  illustrator: Service & { readonly connected: boolean };
  update: Service & {
    respondToUpdateDownload(): unknown;
    respondToUpdateInstall(): unknown;
    respondToUpdateCheck(): unknown;
  };
  impose: Service;
  startInit: Service & { init(): Promise<void> };
}

export type ServiceKey = keyof ServiceTable;

export interface Service {
  start(): unknown;
}

/** The main process's event bus. */
export interface MainBus {
  notification(key: string, data?: unknown): void;
  request(key: string, data?: unknown): Promise<unknown>;
  addObserver(key: string, observer: object | null, callBack: (data: never) => unknown, options?: unknown): () => void;
  /** The event name behind a dotted key; nothing when the key is unknown. */
  resolveEventName(key: string): string | null | undefined;
  setServices(services: Record<string, object>): void;
}

export interface HotFolders {
  startHotFolderWatcher(window: unknown, folder: string): Promise<WatcherAnswer>;
  startStickerHotFolderWatcher(window: unknown, folder: string): Promise<WatcherAnswer>;
  startSheetHotFolderWatcher(window: unknown, folder: string): Promise<WatcherAnswer>;
  stopHotFolderWatcher(): Promise<WatcherAnswer>;
  stopStickerHotFolderWatcher(): Promise<WatcherAnswer>;
  stopSheetHotFolderWatcher(): Promise<WatcherAnswer>;
}

export interface WatcherAnswer {
  success: boolean;
  error?: string;
}

export interface JobDatabase {
  addJob(job: never): { ok: boolean };
  pickQueued(): { job_id: string; folder_path: string } | null;
  respondToSaveNestingSheetInfo(info: never): unknown;
  respondToGetR2DownloadByFileName(query: { file_name: string }): unknown;
  respondToGetNestingSheetInfoByDate(range: { startDate: string; endDate: string }): unknown;
}

export interface SheetDatabase {
  getQueuedJobs(): unknown[];
  deleteJobs(jobIds: string[]): { ok: boolean };
  completeJobs(jobIds: string[]): { ok: boolean };
  updateQuantity(jobId: string, quantity: number): { ok: boolean };
  updateDims(jobId: string, widthMm: number, heightMm: number, pageCount: number): { ok: boolean };
}

export interface IdentityRecord {
  readonly qk_id: string;
  readonly hostname?: string;
  readonly token?: string;
}

/** The web service says that a login started here has been completed in the browser. */
export interface LoginCompletion {
  readonly state?: unknown;
  readonly user?: Readonly<Record<string, unknown>> | null;
  readonly redirectUrl?: string | null;
  readonly companyId?: string;
  readonly qkId?: string | null;
}

/** The web service knows the state value of a login that is about to start. */
export interface LoginAcknowledgement {
  readonly qkId: string | null;
  readonly ok: boolean;
}

/** The customer-intake service. */
export interface CustomerIntake {
  shutdownOutlineQueue(): void;
  flushIntakeResults(): Promise<void>;
  resolveIntakeFolderLadder(
    clientLabel: string,
    submittedAt: string,
    order: Readonly<Record<string, unknown>>,
    options: { submitId: string | null },
  ): Promise<string[] | null>;
  addDirectIntake(paths: readonly (string | null)[], options: { confirmed: boolean }): Promise<DirectIntakeAnswer>;
  listDirectIntakes(): Promise<unknown[]>;
  getDirectIntakeDetail(id: string): Promise<unknown>;
  directIntakeFolder(id: string): Promise<string | null>;
  intakeJobSnapshot(): unknown;
  intakeOutlineStatus(): unknown;
  intakeOutlineRow(key: string): unknown;
  getIntakeResultSummaries(rows: readonly unknown[]): Promise<unknown[]>;
  getIntakeResultDetail(row: unknown): Promise<unknown>;
  retryPrintCopyNow(): Promise<number>;
  retryImposeSendNow(): Promise<number>;
  outlineEngineSupported(): Promise<boolean>;
  checkOutlinePath(paths: Readonly<Record<string, string>>): Promise<unknown>;
  applyOutlineSettings(): Promise<unknown>;
}

export interface DirectIntakeAnswer {
  accepted: number;
  rejected: Readonly<Record<string, number>>;
  id?: string;
  needConfirm?: boolean;
  [field: string]: unknown;
}
