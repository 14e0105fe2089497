import type { FinalCopy } from './fixStages.ts';
import type { IntakeRowRef } from './orderRow.ts';

/** What is done to one received file, step by step. */
export const JOB_KINDS = [
  'download',
  'unzip',
  'doubira',
  'inspect',
  'structfix',
  'fontfix',
  'spot2cmyk',
  'printcopy',
  'outline',
] as const;

export type IntakeJobKind = (typeof JOB_KINDS)[number];
export type EndedState = 'done' | 'failed' | 'skipped';
export type IntakeJobState = 'queued' | 'running' | EndedState;

/** The submission that a file belongs to, or the batch in which the user put it in. */
export interface IntakeRef extends IntakeRowRef {
  order_product_option: string;
  /** Only with files put in by hand. */
  source?: 'direct';
  direct_id?: string;
}

export interface IntakeJob {
  /** Numbered anew in every run: 'j1', 'j2', … */
  readonly id: string;
  readonly batchId: string;
  /** Jobs with the same key work on one file: it is the id of the job that received it. */
  readonly fileKey: string;
  readonly kind: IntakeJobKind;
  /** The file's name as it is shown. */
  file: string;
  folder: string;
  path: string;
  intake: IntakeRef | null;
  contentCode: string | null;
  /** As the customer named it; only jobs that receive a file have it. */
  origName?: string;
  state: IntakeJobState;
  /** Of the engine's work. */
  phase: string | null;
  progress: { done: number; total: number } | null;
  /** Times in milliseconds since 1970. */
  queuedAt: number;
  startedAt: number | null;
  endedAt: number | null;
  summary: JobSummary | null;
}

/** What came out of a job, where its kind doesn't matter; `JobSummaries` has the fields of each kind. */
export interface JobSummary {
  /** Of an inspected file or an archive. */
  level?: string;
  /** How a fix ended, and why not otherwise. */
  status?: string;
  code?: string | null;
  /** The one copy that holds all fixes of a file. */
  final?: Partial<FinalCopy> | null;
  /** Whether a fix went into that copy, and under which name. */
  inFinal?: boolean;
  finalName?: string | null;
  /** Copies that hold one fix each. */
  outPath?: string;
  fixedPath?: string;
  [field: string]: unknown;
}

export interface IntakeBatchSummary {
  /** Files, whatever the number of their jobs. */
  total: number;
  done: number;
  failed: number;
  danger: number;
  caution: number;
  /** Paths of the copies that were made. */
  fixedFiles: string[];
  spotFiles: string[];
  structFiles: string[];
  folders: string[];
}

export interface OpenBatch extends IntakeBatchSummary {
  id: string;
  startedAt: number;
}

export interface EndedBatch extends OpenBatch {
  endedAt: number;
}

/** Everything that customer intake is doing; a later one has a higher number. */
export interface IntakeJobSnapshot {
  seq: number;
  at: number;
  active: boolean;
  batch: OpenBatch | null;
  lastBatch: EndedBatch | null;
  jobs: IntakeJob[];
  /** Only on the one that is sent when a batch ends. */
  batchEnded?: EndedBatch;
}
