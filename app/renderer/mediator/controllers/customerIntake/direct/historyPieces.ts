/*
 * Turns a batch row into short labelled pieces for the history list. `historyParts` joins three
 * independent groups in a fixed order: the state or findings, the number fixed, and the outline
 * work. A group with nothing to say gives an empty array, so a row can end up without any piece.
 */
import type { DirectBatchRow } from '../../../../../shared/intake/directIntake.ts';
import type { OutlineRemoteSummary } from '../../../../../shared/intake/remoteRows.ts';
import { t } from '../../../../i18nRenderer.ts';

/** A part of what became of a batch. */
export interface HistoryPiece {
  readonly text: string;
  readonly tone: 'lv-info' | 'lv-danger' | 'lv-caution' | 'lv-done' | 'muted';
  readonly tip?: string;
  /**
   * Left out rather than set to false when the work is not going on.
   */
  readonly isRunning?: true;
}

export function historyParts(row: DirectBatchRow): HistoryPiece[] {
  const fixed: HistoryPiece[] =
    row.fixed > 0 ? [{ text: t('intakeDirect.history.fixed', { n: row.fixed }), tone: 'muted' }] : [];
  return [...statusParts(row), ...fixed, ...outlineParts(row.outline)];
}

/**
 * A running batch shows its progress alone; findings appear once it has stopped. An interrupted
 * one still lists what was found until then, with the interruption last.
 */
function statusParts({ status, finished, entries, files, ...found }: DirectBatchRow): HistoryPiece[] {
  if (status === 'none') return [];
  if (status === 'running') {
    // With `entries` at 0 the number of files serves as the total, so 3 finished of 10 files reads
    // 3/10 and not 3/0.
    const text = t('intakeDirect.res.running', { d: finished, n: entries || files });
    return [{ text, tone: 'lv-info', isRunning: true }];
  }
  const parts: HistoryPiece[] = [];
  if (found.danger > 0) parts.push({ text: t('intakeDirect.res.danger', { n: found.danger }), tone: 'lv-danger' });
  if (found.caution > 0) parts.push({ text: t('intakeDirect.res.caution', { n: found.caution }), tone: 'lv-caution' });
  if (found.failed > 0) parts.push({ text: t('intakeDirect.res.failed', { n: found.failed }), tone: 'lv-danger' });
  if (status === 'interrupted') {
    const tip = t('intakeDirect.res.interruptedTip');
    parts.push({ text: t('intakeDirect.res.interrupted'), tone: 'lv-caution', tip });
  }
  // "OK" needs a batch without danger, caution, failure or interruption.
  return parts.length > 0 ? parts : [{ text: t('intakeDirect.res.ok'), tone: 'lv-done' }];
}

/** Of the copies with outlined text, which are made when all else is done. */
function outlineParts(outline: OutlineRemoteSummary | null): HistoryPiece[] {
  if (outline?.state === 'queued') return [{ text: t('intakeDirect.res.outlineQueued'), tone: 'muted' }];
  if (outline?.state === 'running') return [{ text: runningOutline(outline), tone: 'lv-info', isRunning: true }];
  // Also ends here when there is no outline at all, since `undefined` differs from `'ended'`.
  if (outline?.state !== 'ended') return [];

  const { partial, partial_pages: pagesLeft, not_created: notCreated } = outline;
  const parts: HistoryPiece[] = [];
  // Both pieces can appear together. An outline that ended with neither gives no piece, so success
  // goes unmentioned.
  if (partial) {
    const text = pagesLeft
      ? t('intakeDirect.res.outlinePartial', { n: pagesLeft, count: pagesLeft })
      : t('intakeDirect.res.outlinePartialNoPages');
    parts.push({ text, tone: 'lv-caution', tip: t('intakeDirect.res.outlinePartialTip') });
  }
  if (notCreated) {
    const text = t('intakeDirect.res.outlineNotCreated', { n: notCreated });
    parts.push({ text, tone: 'lv-danger', tip: t('intakeDirect.res.outlineNotCreatedTip') });
  }
  return parts;
}

/**
 * Picks one of eight texts by three questions: is it a repeated round, are the pages known, is
 * there a phase. Round 1 with phase `gate` and 12 of 40 pages names all three; round 0 with
 * nothing known gives the plain text.
 */
function runningOutline({ phase, pages_done: d, pages_total: n, round }: OutlineRemoteSummary): string {
  const p = phase ? t(`intakeJobs.outlinePhase.${phase}`) : '';
  // 0 pages done is a known number and is shown, but a total of 0 or null is not.
  const hasPages = Boolean(n) && d !== null;
  if (round) {
    if (hasPages)
      return p ? t('intakeDirect.res.outlineAgainPhase', { p, d, n }) : t('intakeDirect.res.outlineAgain', { d, n });
    return p ? t('intakeDirect.res.outlineAgainPhaseOnly', { p }) : t('intakeDirect.res.outlineAgainNoPages');
  }
  if (hasPages)
    return p ? t('intakeDirect.res.outlineRunningPhase', { p, d, n }) : t('intakeDirect.res.outlineRunning', { d, n });
  return p ? t('intakeDirect.res.outlinePhaseOnly', { p }) : t('intakeDirect.res.outlineRunningNoPages');
}
