/*
 * Types the requests about imposition: its presets, its jobs from adding to export, previews and
 * the automatic folders. Every answer can be null, so a caller checks for that before it reads
 * `ok` or any other field. Refusals come as values, with a reason or a list of preset errors, and
 * `ok` tells the cases apart.
 */
import type { AutoFolder } from '../impose/autoLink.ts';
import type { AutoSettings } from '../impose/autoRules.ts';
import type { ImposeOverrides } from '../impose/enginePreset.ts';
import type {
  ExportMode,
  ImposeAutoState,
  ImposeJob,
  ImposeJobDetail,
  ImposePreviewResult,
  ImposeState,
} from '../impose/imposeJobs.ts';
import type { ImposePreset } from '../impose/preset.ts';
import type { PresetError } from '../impose/presetErrors.ts';
import type { CopyDestStatus } from './intake.ts';

/** One `impose:jobs:add` takes so many. */
export const MOST_FILES_ADDED = 200;

/** Imposition. Paths of customers' files travel here: only the main window is answered, everybody else gets null. */
export interface ImposeChannels {
  'impose:state': () => ImposeState | null;

  /** The presets travel as the form holds them. */
  'impose:presets:save': (preset: unknown) => SavedPreset | null;
  'impose:presets:duplicate': (id: string) => SavedPreset | null;
  'impose:presets:delete': (id: string) => Refusable<{ presets: ImposePreset[]; defaultId: string }> | null;

  'impose:jobs:add': (files: {
    /**
     * At most `MOST_FILES_ADDED` for one request, so a longer list has to be split: 450 paths take
     * three requests, of 200, 200 and 50.
     */
    paths: string[];
    presetId?: string | null;
  }) => { ok: true; ids: string[]; skipped: number } | null;
  'impose:jobs:detail': (id: string) => ImposeJobDetail | null;
  'impose:jobs:update': (id: string, patch: JobPatch) => JobAnswer | null;
  'impose:jobs:rerun': (id: string) => JobAnswer | null;
  'impose:jobs:ack': (id: string) => { ok: boolean; reason?: 'needs_choice' } | null;
  'impose:jobs:hold': (id: string) => { ok: boolean } | null;
  'impose:jobs:remove': (id: string) => { ok: boolean } | null;
  'impose:jobs:export': (id: string, options: { mode: ExportMode; ack?: boolean }) => ExportAnswer | null;
  'impose:jobs:showExported': (id: string) => { ok: boolean } | null;

  'impose:sample': (preset: unknown) => ImposePreviewResult | null;
  'impose:previewFile': (preset: unknown, path: string) => ImposePreviewResult | null;
  /** Null as long as the engine has not answered. */
  'impose:engine': () => { creep: boolean | null } | null;

  'impose:auto:state': () => ImposeAutoState | null;
  'impose:auto:save': (
    settings: Partial<AutoSettings>,
  ) => ({ ok: true } & ImposeAutoState) | { ok: false; reason: 'no_settings' } | null;
  'impose:auto:checkFolder': (path: string) => CopyDestStatus | null;
  'impose:auto:createFolder': (path: string) => CopyDestStatus | null;
  'impose:auto:openFolder': (kind: Exclude<AutoFolder, 'done'>) => { ok: boolean } | null;
}

/**
 * Checking `ok` narrows the answer to either its own fields or the errors: a deletion gives
 * `presets` and `defaultId`, or `errors`, never a mix.
 */
type Refusable<Answer> = ({ ok: true } & Answer) | { ok: false; errors: PresetError[] };
export type SavedPreset = Refusable<{ preset: ImposePreset; presets: ImposePreset[] }>;

/**
 * Every field is optional, so a patch can name just what changes. In `overrides` a null and a
 * missing key are different things: only the null asks for a removal.
 */
export interface JobPatch {
  presetId?: string;
  /** Null takes an override back. */
  overrides?: { [Name in keyof ImposeOverrides]?: ImposeOverrides[Name] | null };
  choices?: Record<string, string>;
}

export type JobAnswer = { ok: true; job: ImposeJob } | { ok: false; reason: 'not_found' | 'copy_job' };

/**
 * `code` can be missing or null, so test it for both before showing it.
 */
export type ExportAnswer = { ok: true; path: string } | { ok: false; reason: ExportFailure; code?: string | null };

/**
 * A closed list: an exhaustive switch or a `Record` over it stops compiling when a reason is
 * added, until that reason is handled too.
 */
export type ExportFailure =
  | 'not_found'
  | 'no_output'
  | 'needs_choice'
  | 'needs_ack'
  | 'no_path'
  | 'no_folder'
  | 'folder_missing'
  | 'folder_create_failed'
  | 'copy_failed'
  | 'presets_renewed'
  | 'unfinished'
  | 'canceled';
