import type { ReuploadQuestion } from './postReuploadApi.ts';

/** How far a submission's request for new files is. What the web service decided stands in its own words. */
export type AutoReuploadStatus =
  /** What the web service has to know first has not arrived there. */
  | { state: 'waiting'; code: 'summary_pending' }
  /** Files of the submission are not here yet, or still being worked on. */
  | { state: 'waiting'; code: 'incomplete'; missing: number }
  | { state: 'skipped'; code: 'stale' | 'no_target' | (string & {}) }
  /** The web service does not know this question. */
  | { state: 'unsupported'; code: ReuploadQuestion['action'] }
  | FailedRequest
  | {
      state: 'done';
      code: string;
      requested: string[];
      sent: string[];
      skipped: { content_code: string; reason: string }[];
      sent_at?: string;
    };

export interface FailedRequest {
  /** What is to be tried again waits for the next start. */
  state: 'retry' | 'error';
  /** "network", or "http_" and the status. */
  code: string;
  action: ReuploadQuestion['action'];
  attempts?: number;
  requested?: string[];
}

const FINAL_STATES: readonly string[] = ['done', 'skipped', 'unsupported', 'error'];

/** Nothing is asked for that submission any more. */
export function isFinal(status: AutoReuploadStatus | undefined): boolean {
  return status !== undefined && FINAL_STATES.includes(status.state);
}
