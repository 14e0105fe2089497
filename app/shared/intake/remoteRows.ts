/**
 * What the web service's manager page may learn about received files: numbers, states, ids and fixed codes.
 * Rows are built field by field, so that no file name or path of this computer can slip through.
 */
import { isDirectId } from './directIntake.ts';
import { localParts } from './localTime.ts';

/**
 * One submission's results. A plain number that is missing or unusable is 0 here, whereas
 * `doubira` and `outline` are null when the summary has no such object.
 */
export interface IntakeRemoteRow {
  submit_id: string;
  key: string | null;
  status: ResultStatus;
  files: number;
  finished: number;
  danger: number;
  caution: number;
  failed: number;
  fixed: number;
  doubira: { done: number; total: number } | null;
  outline: OutlineRemoteSummary | null;
}

/**
 * Borrows its fields from the submission row because `directIntakeForRemote` fills them through
 * `intakeResultForRemote`; `submit_id`, `key` and `doubira` stay out.
 */
export interface DirectRemoteRow
  extends Pick<
    IntakeRemoteRow,
    'files' | 'status' | 'finished' | 'danger' | 'caution' | 'failed' | 'fixed' | 'outline'
  > {
  direct_id: string;
  /** Local time as "YYYY-MM-DD HH:MM:SS", the same shape as the submission times on the page. */
  created_at: string;
}

/**
 * Null in a number means that no proper count was given, which keeps "unknown" apart from a real
 * 0.
 */
export interface OutlineRemoteSummary {
  state: OutlineState;
  files: number | null;
  finished: number | null;
  not_created: number | null;
  phase: OutlinePhase | null;
  pages_done: number | null;
  pages_total: number | null;
  round: number | null;
  partial: number | null;
  partial_pages: number | null;
}

/**
 * This list gives both the type and the values that `oneOf` accepts at run time, so a status that
 * is added here passes through, and one that is not shows as 'none'.
 */
const RESULT_STATUSES = ['none', 'running', 'done', 'interrupted'] as const;
type ResultStatus = (typeof RESULT_STATUSES)[number];

const OUTLINE_STATES = ['queued', 'running', 'ended'] as const;
type OutlineState = (typeof OUTLINE_STATES)[number];

export const OUTLINE_PHASES = [
  'scan',
  'outline',
  'substitute',
  'gate',
  'gate_hires',
  'gate_glyph',
  'save',
  'verify',
] as const;
type OutlinePhase = (typeof OUTLINE_PHASES)[number];

const MOST_DIRECT_ROWS = 100;

/**
 * A value that is no object still gives a row: empty id, null key, status 'none' and zeros. Ids
 * become text, so 5 is sent as '5'.
 */
export function intakeResultForRemote(value: unknown): IntakeRemoteRow {
  const summary = record(value) ?? {};
  const doubira = record(summary['doubira']);
  return {
    submit_id: String(summary['submit_id'] ?? ''),
    key: summary['key'] == null ? null : String(summary['key']),
    status: oneOf(RESULT_STATUSES, summary['status']) ?? 'none',
    files: finite(summary['files']),
    finished: finite(summary['finished']),
    danger: finite(summary['danger']),
    caution: finite(summary['caution']),
    failed: finite(summary['failed']),
    fixed: finite(summary['fixed']),
    doubira: doubira && { done: finite(doubira['done']), total: finite(doubira['total']) },
    outline: intakeOutlineForRemote(summary['outline']),
  };
}

/**
 * Without a known state there is no outline at all; any other unusable field only becomes null by
 * itself.
 */
export function intakeOutlineForRemote(value: unknown): OutlineRemoteSummary | null {
  const outline = record(value);
  const state = oneOf(OUTLINE_STATES, outline?.['state']);
  if (!outline || !state) return null;
  return {
    state,
    files: count(outline['files']),
    finished: count(outline['finished']),
    not_created: count(outline['not_created']),
    phase: oneOf(OUTLINE_PHASES, outline['phase']),
    pages_done: count(outline['pages_done']),
    pages_total: count(outline['pages_total']),
    round: count(outline['round']),
    partial: count(outline['partial']),
    partial_pages: count(outline['partial_pages']),
  };
}

/**
 * Filtering comes before the cut, so rows without a proper id take up none of the 100 places. The
 * given order is kept, and rows past the hundredth are dropped.
 */
export function directListForRemote(rows: unknown): DirectRemoteRow[] {
  if (!Array.isArray(rows)) return [];
  return rows
    .map(directIntakeForRemote)
    .filter((row) => row !== null)
    .slice(0, MOST_DIRECT_ROWS);
}

/**
 * The batch goes through `intakeResultForRemote`, so both kinds of rows follow the same rules for
 * numbers and states. Picking the fields by name leaves everything else in the batch behind.
 */
function directIntakeForRemote(value: unknown): DirectRemoteRow | null {
  const batch = record(value);
  if (!batch || !isDirectId(batch['id'])) return null;
  const { files, status, finished, danger, caution, failed, fixed, outline } = intakeResultForRemote(batch);
  return {
    direct_id: batch['id'],
    created_at: localStamp(batch['at']),
    files,
    status,
    finished,
    danger,
    caution,
    failed,
    fixed,
    outline,
  };
}

/** Local time of a moment in ms since 1970; the empty text when it is none. */
export function localStamp(ms: unknown): string {
  // Written as `!(ms > 0)` because NaN fails every comparison: `ms <= 0` would let it through.
  if (typeof ms !== 'number' || !(ms > 0)) return '';
  const time = new Date(ms);
  // A positive number can still lie beyond the range of a Date: 1e300 gives an invalid one, whose
  // parts would be NaN.
  if (Number.isNaN(time.getTime())) return '';
  const { y, mo, d, hh, mi, ss } = localParts(time);
  return `${y}-${mo}-${d} ${hh}:${mi}:${ss}`;
}

/**
 * Arrays and null are objects to `typeof` as well, so both are turned away by name.
 */
function record(value: unknown): Readonly<Record<string, unknown>> | null {
  return typeof value === 'object' && value !== null && !Array.isArray(value)
    ? (value as Record<string, unknown>)
    : null;
}

/**
 * Compares strictly and returns the entry of the list, so nothing but a fixed code can come out: a
 * path given as a phase yields null.
 */
function oneOf<T extends string>(known: readonly T[], value: unknown): T | null {
  return known.find((code) => code === value) ?? null;
}

/**
 * `Number.isFinite` converts nothing, so the text '3' gives 0 and not 3. Fractions and negative
 * numbers pass, unlike in `count`.
 */
function finite(value: unknown): number {
  return Number.isFinite(value) ? (value as number) : 0;
}

/**
 * 0 is a count and stays; 2.5, -1 and '3' give null.
 */
function count(value: unknown): number | null {
  return Number.isInteger(value) && (value as number) >= 0 ? (value as number) : null;
}
