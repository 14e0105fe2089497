import type { NestingSheetRow } from '../../channels/index.ts';
import type { JobRow, VerifyStatus, WatcherJobEvent } from '../../jobs.ts';
import type { TroubleSpot } from '../../troubles.ts';

/** What is recorded of parts, sheets and web orders. */
export interface DatabaseEvents {
  /** One that could not be opened at the start: whoever needed it then goes on now. */
  DatabaseOpened: { spot: TroubleSpot };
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
  /** An announced order has been dealt with, also when it was none for this shop. */
  R2DownloadKeyReceived: { key: string; raw: unknown };
  /** The orders that the web service has for us at the start, as it lists them. */
  R2DownloadListReceived: { qk_id: string; data: unknown };
  /** Their files are being fetched. */
  R2DownloadProgress: { current: number; total: number; status: 'start' | 'downloading' | 'complete' };
  /** A confirmed nesting is in the database: its parts leave the lists, or stay with the copies that are left. */
  NestingRecordSaved: ConfirmedNesting;

  InsertSheetJob: { payload: NewSheetJob };
  UpdateSheetJobDims: { job_id: string; width_mm: number; height_mm: number; page_count?: number };
}

export interface DatabaseRequests {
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
  /** Only an order with both is recorded. */
  qk_id: string | null;
  orderCode: string | null;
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
