import type { DirectAddResult, DirectBatchDetail, DirectBatchRow } from '../intake/directIntake.ts';
import type { IntakeJobSnapshot } from '../intake/intakeJobs.ts';
import type { IntakeResultDetail } from '../intake/intakeResults.ts';
import type { IntakeRowRef, ReacceptFields } from '../intake/orderRow.ts';
import type { OutlineStatus } from '../intake/outlineCopies.ts';
import type { DirectRemoteRow, IntakeRemoteRow } from '../intake/remoteRows.ts';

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

/** The folders as they stand in the settings window, saved or not. */
export type OutlineFolders = Record<'dir' | 'savePath' | 'printCopyPath' | 'imposePath', string>;

export type OutlinePathStatus = CopyDestStatus | ({ status: 'conflict' } & OutlinePathConflict);

export interface OutlinePathConflict {
  /** The folder that stands in the way; the last two are those that imposition watches. */
  key: Exclude<keyof OutlineFolders, 'dir'> | 'imposeWatch' | 'imposeSingle';
  /** Where the chosen folder lies to it. */
  relation: 'same' | 'inside' | 'above';
}

/** Where the results of a file can be opened: those of a submission, or of a batch put in by hand. */
export type OutlineRow = IntakeRowRef | { direct_id: string };

export interface IntakeChannels {
  /** Where customers' files go when the user names no folder. */
  'intake:suggestedFolder': () => string;
  'intake:jobs:snapshot': () => IntakeJobSnapshot | null;
  'intake:outline:status': () => OutlineStatus | null;
  /** By the `submitKey` of the status. */
  'intake:outline:row': (key: string) => OutlineRow | null;
  'intake:outline:supported': () => boolean;
  /** After the settings were saved. `cleared`: how many waiting files are forgotten. */
  'intake:outline:apply': () => { on: true } | { on: false; cleared: number } | null;
  'intake:outlinePath:check': (paths: Partial<OutlineFolders>) => OutlinePathStatus;
  'intake:printCopyPath:check': (path: string) => CopyDestStatus;
  'intake:printCopyPath:create': (path: string) => CopyDestStatus;
  /** How many waiting copies were handled. */
  'intake:printCopy:retryNow': () => number;
  'intake:imposeSend:retryNow': () => number;
  'intake:results:detail': (row: IntakeRowRef) => IntakeResultDetail | null;
}

export interface DirectIntakeChannels {
  'intake:direct:gate': () => { blocked: 'login' | 'sender' | null };
  'intake:direct:add': (paths: (string | null)[]) => DirectAddResult;
  'intake:direct:pick': () => DirectAddResult;
  'intake:direct:confirm': (token: string, yes: boolean) => DirectAddResult;
  'intake:direct:list': () => DirectBatchRow[];
  'intake:direct:detail': (id: string) => DirectBatchDetail | null;
  'intake:direct:openFolder': (id: string) => OpenedFolder;
}

export type OpenedFolder = { ok: true } | { ok: false; reason?: 'missing' | 'open_failed' };

/** What the web service's manager page asks about customers' submissions; the window may ask for their folders too. */
export interface SubmissionChannels {
  'qk:intake:open-folder': (row: IntakeRowRef) => FolderAnswer;
  'qk:intake:result-summaries': (rows: IntakeRowRef[]) => IntakeRemoteRow[];
  'qk:intake:open-result': (row: IntakeRowRef) => { ok: boolean };
}

/** The batches of the direct intake on the manager page. */
export interface DirectRemoteChannels {
  'qk:direct:list': () => DirectRemoteRow[];
  'qk:direct:open-folder': (id: string) => OpenedFolder;
  'qk:direct:open-result': (id: string) => { ok: boolean };
  'qk:direct:delete': (keys: string[]) => DirectDeleteAnswer;
  /** The window asks whether the manager page shows the batches itself. */
  'intake:direct:tab': () => { on: boolean };
}

export type DirectDeleteAnswer =
  | { ok: true; deleted: number; busy: number; missing: number; invalid: number }
  | { ok: false; deleted: 0; error: 'sender' | 'invalid' | 'too_many' | 'unavailable' | 'failed'; max?: number };

export interface IntakePushes {
  /** To the manager page: a customer has sent files. */
  'qk:intake:submit': IntakeSubmission;
  'qk:intake:result-changed': { submit_id: string };
  'qk:direct:changed': { direct_id: string; new?: true; removed?: true };
}
