import { OUTLINE_PHASES, type OutlineRemoteSummary } from '../../../shared/intake/remoteRows.ts';
import type { IntakeResultEntry } from './resultEntries.ts';
import type { ResultJob } from './resultRecord.ts';

/** How far a submission's copies are whose text is outlines; null when there are none. */
export function summarizeOutline(entries: readonly IntakeResultEntry[]): OutlineRemoteSummary | null {
  const copies = entries.flatMap(({ jobs }) => jobs.outline ?? []);
  if (copies.length === 0) return null;
  const running = copies.find(({ state }) => state === 'running');
  const isQueued = copies.some(({ state }) => state === 'queued');
  const total = whole(running?.progress?.total);
  const partial = copies.map(outlinePartialPages).filter((pages) => pages !== null);
  return {
    state: running ? 'running' : isQueued ? 'queued' : 'ended',
    files: copies.length,
    finished: copies.filter(hasFinished).length,
    not_created: copies.filter(outlineNotCreated).length,
    phase: OUTLINE_PHASES.find((phase) => phase === running?.phase) ?? null,
    pages_done: total ? Math.min(total, whole(running?.progress?.done)) : null,
    pages_total: total || null,
    round: running ? whole(running.progress?.round) : null,
    partial: partial.length,
    partial_pages: partial.reduce((sum, pages) => sum + pages, 0),
  };
}

/** The finished copy could not be put where it belongs. */
const NOT_DELIVERED = ['deliver_retry', 'deliver_failed'];

/** Other copies are skipped because there is nothing to do. */
const SKIPPED_IN_VAIN = ['too_many_pages', 'queue_full', 'source_missing'];

/** Whether a copy was wanted and there is none. */
function outlineNotCreated(copy: ResultJob): boolean {
  if (!hasFinished(copy)) return false;
  const { status = '', code } = copy.summary ?? {};
  if (NOT_DELIVERED.includes(code ?? '')) return true;
  if (copy.state === 'skipped' || status === 'skipped') return SKIPPED_IN_VAIN.includes(code ?? '');
  return status !== 'created' && status !== 'partial';
}

/** How many pages of a copy kept their text, 0 when that isn't known; null when none did. */
export function outlinePartialPages({ state, summary }: Pick<ResultJob, 'state' | 'summary'>): number | null {
  if (state !== 'done' || summary?.status !== 'partial' || NOT_DELIVERED.includes(summary.code ?? '')) return null;
  return whole(summary['left'] ?? summary['keptPagesTotal']);
}

/** Interrupted ones may go on. */
function hasFinished({ state }: ResultJob): boolean {
  return state === 'done' || state === 'skipped' || state === 'failed';
}

function whole(value: unknown): number {
  return Number.isFinite(value) ? Math.max(0, Math.floor(value as number)) : 0;
}
