/** Whether the web service is to ask a customer for new files, and for which. */
import { isDirectIntake } from '../../../shared/intake/directIntake.ts';
import { type InspectResult, inspectLevel } from '../../../shared/intake/inspection.ts';
import { submissionMoment } from '../../../shared/intake/localTime.ts';
import { mainJobs } from '../jobs/resultEntries.ts';
import type { IntakeResultRecord, ResultFile } from '../jobs/resultRecord.ts';
import type { InspectRecord } from '../records/inspectRecord.ts';
import { type Fields, fields, list } from '../summary/shapes.ts';
import { isWorthRepeating } from '../webRequest.ts';
import { isFinal } from './AutoReuploadStatus.ts';
import type { ReuploadAnswer } from './postReuploadApi.ts';

/** A customer who sent his files so long ago has been spoken to. */
export const STALE_MS = 48 * 3_600_000;
/** Of one request; the web service refuses more. */
const MAX_CODES = 20;

type Result = Readonly<IntakeResultRecord>;

/** Whether there is something to decide: all files of a submission are done, and nothing was decided yet. */
export function isToJudge(result: Result): boolean {
  const files = filesOf(result);
  return Boolean(
    !isDirectIntake(result.intake) &&
      result.submit_id &&
      !isFinal(result.autoReupload) &&
      files.length > 0 &&
      files.every(isComplete),
  );
}

/** In ms since 1970. Outline copies, which may be made hours later, are no step here. */
export function lastStepEnded(result: Result): number {
  const ends = filesOf(result).flatMap(({ jobs }) => mainJobs(jobs).map(({ endedAt }) => endedAt ?? 0));
  return ends.reduce((last, end) => Math.max(last, end), 0);
}

export type LocalDecision =
  | { action: 'none' }
  | { action: 'stale' }
  /** The web service does not know yet what is wrong with these files: paths of their inspections. */
  | { action: 'defer'; pending: string[] }
  | { action: 'ask'; candidates: string[] };

export interface Findings {
  /** The inspections of the submission's files, by their paths. */
  records: ReadonlyMap<string, InspectRecord | null>;
  /** Whether the web service is being told of that inspection just now. */
  isSending(recordPath: string): boolean;
}

/** What this computer knows by itself of a submission whose files are done. */
export function evaluateLocal(result: Result, { records, isSending }: Findings, now: number): LocalDecision {
  const candidates = new Set<string>();
  const pending = new Set<string>();
  for (const { content_code, record: path } of filesOf(result)) {
    const record = path && records.get(path);
    if (!content_code || !record || !isCustomersFault(record)) continue;
    const summary = isSending(path) ? 'pending' : summaryStatus(record);
    if (summary === 'refused') continue;
    if (summary === 'pending') pending.add(path);
    candidates.add(content_code);
  }
  if (candidates.size === 0) return { action: 'none' };
  if (isStale(result.intake.submitted_at, now)) return { action: 'stale' };
  if (pending.size > 0) return { action: 'defer', pending: [...pending] };
  return { action: 'ask', candidates: [...candidates] };
}

export type ServerDecision =
  | { action: 'stale' }
  | { action: 'none' }
  | { action: 'wait'; missing: number }
  | { action: 'send'; targets: string[] };

/** The same with what the web service says the submission consists of. */
export function decideWithServer(
  result: Result,
  answer: Fields,
  candidates: readonly string[],
  now: number,
): ServerDecision {
  if (isStale(answer['submitted_at'], now)) return { action: 'stale' };
  const codes = list(answer['content_codes']).map(String);
  const files = filesOf(result);
  const missing = codes.filter((code) => !files.some(({ content_code }) => content_code === code)).length;
  const isUnderWay = files.some((file) => codes.includes(file.content_code ?? '') && !isComplete(file));
  if (codes.length === 0 || missing > 0 || isUnderWay) return { action: 'wait', missing };
  const targets = codes.filter((code) => candidates.includes(code)).slice(0, MAX_CODES);
  return targets.length > 0 ? { action: 'send', targets } : { action: 'none' };
}

/** "network": the same question may be answered later. */
export function classifyResponse({ http, json }: ReuploadAnswer): 'ok' | 'unsupported' | 'network' | 'http' {
  if (http === 200 && json) return 'ok';
  if (http === 400 && json?.['error'] === 'Invalid action') return 'unsupported';
  return isWorthRepeating(http) ? 'network' : 'http';
}

export function filesOf({ files, pending }: Result): ResultFile[] {
  return [...Object.values(files), ...Object.values(pending)];
}

/** A job that an earlier run left in the middle has not ended. */
function isComplete({ processed, jobs }: ResultFile): boolean {
  return processed === true && mainJobs(jobs).every(({ state }) => ['done', 'failed', 'skipped'].includes(state));
}

/** Only what a new file from him would mend. */
function isCustomersFault({ source, result }: InspectRecord): boolean {
  const inspected = result as InspectResult | null;
  if (source?.channel !== 'order' || !inspected?.ok || inspectLevel(inspected) !== 'danger') return false;
  const { findings = [] } = inspected;
  const isMissingHere = findings.some((finding) => finding.code === 'open_failed' && finding.error === '파일 없음');
  const dangers = findings.filter(({ level }) => level === 'danger');
  // Damage within pages may not show in print: the shop looks at it first.
  const isDamageWithin = ({ code, cause }: { code: string; cause?: string }) =>
    code === 'page_load_failed' && cause === 'content';
  return !isMissingHere && !(dangers.length > 0 && dangers.every(isDamageWithin));
}

function summaryStatus(record: InspectRecord): 'sent' | 'pending' | 'refused' {
  const server = fields(record['server']);
  if (server?.['sent_at']) return 'sent';
  const status = /^http_(\d+)$/.exec(String(server?.['last_error'] ?? ''))?.[1];
  return isWorthRepeating(status ? Number(status) : null) ? 'pending' : 'refused';
}

/** Of a time that the web service tells; one that can't be read is none. */
function isStale(submittedAt: unknown, now: number): boolean {
  return now - (submissionMoment(submittedAt) ?? now) > STALE_MS;
}
