import type { AutoKind } from './autoLink.ts';
import type { AutoSelect, AutoSettings } from './autoRules.ts';
import type { ImposeOverrides } from './enginePreset.ts';
import type {
  CreepSummary,
  ImposeDetect,
  ImposeLayout,
  ImposeStats,
  ImposeStop,
  ImposeWarning,
} from './imposeCommand.ts';
import type { ImposePreset } from './preset.ts';

/** A book on its way to press sheets. It is kept with its paths, which only the shop's own window may see. */
export interface ImposeJob {
  id: string;
  /** ISO times. */
  createdAt: string;
  updatedAt: string;
  source: ImposeSource;
  intakeRef: IntakeRef | null;
  srcPath: string;
  fileName: string;
  presetId: string;
  /** As it was called at the last run. */
  presetName: string;
  overrides: ImposeOverrides;
  /** By page number: how a page is placed that is unlike the others. */
  choices: Record<string, string>;
  status: ImposeStatus;
  /** The warnings of this result have been confirmed. */
  acked: boolean;
  result: ImposeJobResult | null;
  /** Why the last run failed. */
  error: string | null;
  exported: ImposeExportRecord | null;
  /** Set while the output is copied: the application may end before it has noted that it arrived. */
  sendingTo?: string;
  /** Of files that came through a watched folder. */
  auto?: ImposeAutoBlock;
}

/** Added from the window, sent by customer intake, or put into a watched folder by a person. */
export const IMPOSE_SOURCES = ['manual', 'intake', 'folder'] as const;
export type ImposeSource = (typeof IMPOSE_SOURCES)[number];

export type ImposeStatus = 'queued' | 'running' | 'review' | 'ready' | 'stopped' | 'done' | 'failed' | 'held';

export interface IntakeRef {
  contentCode: string | null;
  submitId: string | null;
  orderKey: string | null;
}

export interface ImposeJobResult {
  output: string | null;
  layoutPath: string | null;
  stats: Partial<ImposeStats>;
  warnings: ImposeWarning[];
  stops: ImposeStop[];
  detect: Partial<ImposeDetect>;
  elapsedMs: number | null;
  /** ISO time; it tells one output of the same path from the next. */
  at: string;
  creep?: CreepSummary;
  /** A single sheet is copied as it is, into this folder. */
  copy?: true;
  copyFolder?: string;
}

export interface ImposeExportRecord {
  path: string;
  at: string;
  mode: ExportMode;
}

export type ExportMode = 'folder' | 'save';

/** A file as it was when its job was made: another one under its path is a book of its own. */
export interface InputFile {
  /** SHA-256. */
  hash: string;
  size: number;
  mtimeMs: number;
  ctimeMs: number;
}

export interface ImposeAutoBlock {
  kind: AutoKind;
  /** It is copied, not imposed. */
  copy: boolean;
  /** Where the file that came in lies now, */
  inputPath: string;
  /** and the record beside it. */
  sidecarPath: string | null;
  product: string;
  receivedAt: string | null;
  /** Of what the customer sent. */
  hash: string | null;
  size: number | null;
  /** Until the first run has ended, the job goes its way by itself. */
  phase: 'auto' | 'manual';
  /** Its preset has been looked for; */
  selected: boolean;
  /** this came of it. */
  select: AutoSelect | null;
  /** Missing in jobs of earlier versions. */
  file?: InputFile;
  /** The input lies in the folder of what is done, or nobody has it any more. */
  moved: boolean;
  /** Another file has taken its place. */
  replaced?: true;
  exportedBy: 'auto' | 'manual' | null;
}

/** One row of the list that the window shows. It names no folder but that of the export. */
export interface ImposeJobSummary
  extends Pick<
    ImposeJob,
    | 'id'
    | 'createdAt'
    | 'updatedAt'
    | 'source'
    | 'fileName'
    | 'presetId'
    | 'presetName'
    | 'status'
    | 'acked'
    | 'overrides'
    | 'choices'
    | 'error'
    | 'exported'
  > {
  counts: { warnings: number; review: number; info: number; stops: number };
  stopCodes: string[];
  stats: Partial<ImposeStats> | null;
  needsChoice: boolean;
  auto?: { kind: AutoKind; copy: boolean; by: 'auto' | 'manual' | null };
}

export interface ImposeJobDetail {
  job: ImposeJob;
  /** Null when it can't be read. */
  layout: ImposeLayout | null;
  preset: ImposePreset | null;
}

export interface ImposeState {
  presets: ImposePreset[];
  defaultId: string;
  jobs: ImposeJobSummary[];
}

/** What came of a sample or of a file that the preset form is tried with. */
export type ImposePreviewResult =
  | {
      ok: true;
      output: string | null;
      /** The book that was imposed. */
      input: string;
      layout: ImposeLayout | null;
      warnings: ImposeWarning[];
      stops: ImposeStop[];
      stats: Partial<ImposeStats>;
    }
  | { ok: false; reason: string };

export interface ImposeAutoState {
  settings: AutoSettings;
  /** Into which customer intake sends. */
  intakeFolder: string;
  /** What is watched: the folder of the settings, else that of intake. */
  root: string;
  folder: { status: 'none' | 'ok' | 'missing' | 'not_dir' | 'not_absolute' | 'error'; error?: string };
  kinds: { kind: AutoKind | 'review'; dirs: string[]; waiting: number }[];
  singleFolder: string;
  watcher: { status: WatcherStatus; error: string | null; at: string | null };
}

export type WatcherStatus = 'off' | 'no_folder' | 'missing' | 'unreachable' | 'watching';
