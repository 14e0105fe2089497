import type { JobRow, SheetJobRow } from '../jobs.ts';
import type { NestingSheetInfo, OrderFacts } from '../mediator/events.ts';
import type { Outcome } from './outcome.ts';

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

export interface DatabaseChannels {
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
