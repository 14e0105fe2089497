/** The title of the results window, and the line that sums its rows up. */
import type { IntakeBatchSummary, IntakeJobSnapshot } from '../../../../../shared/intake/intakeJobs.ts';
import { submissionMoment } from '../../../../../shared/intake/localTime.ts';
import type { IntakeRowRef } from '../../../../../shared/intake/orderRow.ts';
import { isUnderWay, madeFinalCopy } from '../../../../../shared/intake/outcomes.ts';
import { localStamp } from '../../../../../shared/intake/remoteRows.ts';
import { t } from '../../../../i18nRenderer.ts';
import { fixedCount } from '../progress/chipView.ts';
import { joined } from '../progress/jobTexts.ts';
import { type IntakeFileRow, jobsOf, rowLevel } from './fileRows.ts';

export interface WindowTitle {
  text: string;
  /** What stands in its tooltip. */
  hint: string;
}

export function submissionTitle(row: Partial<IntakeRowRef>, isSentAgain: boolean): WindowTitle {
  const { order_name, order_tel4, client_label, submitted_at, reaccept_notice_id } = row;
  // Empty parts are dropped before joining, so a name with 1234 gives 'name-1234' and a name alone
  // has no trailing hyphen. Only when both are missing does the client label stand in, and after
  // that '-'.
  const who = [order_name, order_tel4].filter(Boolean).join('-') || client_label || '-';
  const text = t('intakeJobs.modal.submissionTitle', { who, at: localTime(submitted_at) });
  // Either sign is enough: the notice id in the row, or the caller's own knowledge that it was
  // sent again.
  if (!reaccept_notice_id && !isSentAgain) return { text, hint: '' };
  return { text: joined(text, t('intakeJobs.reaccept')), hint: t('intakeJobs.reacceptTitle') };
}

/** Of a batch that was put in by hand; its time is known with its files. */
export function directTitle(at: string | null): WindowTitle {
  // Without a time, Date.parse('') gives NaN; where the stamp comes back empty, '…' holds the
  // place.
  const time = localStamp(Date.parse(at ?? '')) || '…';
  return { text: t('intakeJobs.modal.directTitle', { at: time }), hint: t('intakeJobs.directTitle') };
}

/** A time that can't be read is shown as it came. */
function localTime(submittedAt = ''): string {
  const moment = submissionMoment(submittedAt);
  // An empty time becomes '-', so the title has no gap.
  return moment === null ? submittedAt || '-' : localStamp(moment);
}

/**
 * What both summaries are brought to before countsText() words them, so that a batch and a list of
 * rows read alike.
 */
interface Counts {
  done: number;
  total: number;
  isRunning: boolean;
  danger: number;
  caution: number;
  failed: number;
  fixed: number;
  spots: number;
}

export function batchSummaryText(snapshot: IntakeJobSnapshot | null): string {
  // A batch under way goes before the last one, and only its presence makes the line say that work
  // is in progress.
  const batch: IntakeBatchSummary | null | undefined = snapshot?.batch ?? snapshot?.lastBatch;
  if (!batch) return '';
  // The spread brings the plain counts of the batch; the three values after it are derived here
  // and would win over fields of the same name.
  return countsText({
    ...batch,
    isRunning: Boolean(snapshot?.batch),
    fixed: fixedCount(batch),
    spots: batch.spotFiles.length,
  });
}

export function rowsSummaryText(rows: readonly IntakeFileRow[], isFromReports: boolean): string {
  if (rows.length === 0) return '';
  // Outline copies are made later, and for themselves.
  const states = rows.map((row) => jobsOf(row).flatMap(({ kind, state }) => (kind === 'outline' ? [] : state)));
  const filesWith = (test: (row: IntakeFileRow) => boolean) => rows.filter(test).length;
  // A file is under way if any of its steps is, outlines aside. With 5 rows of which 2 have such a
  // step, done is 3. A row that has only an outline job counts as done.
  const running = states.filter((some) => some.some(isUnderWay)).length;
  // The counts may overlap: a file with level danger and a failed step is in both.
  const counts = countsText({
    done: rows.length - running,
    total: rows.length,
    isRunning: running > 0,
    danger: filesWith((row) => rowLevel(row) === 'danger'),
    caution: filesWith((row) => rowLevel(row) === 'caution'),
    failed: states.filter((some) => some.includes('failed')).length,
    fixed: rows.reduce((sum, row) => sum + fixedCopies(row), 0),
    spots: filesWith(({ jobs }) => jobs.spot2cmyk?.summary?.status === 'created'),
  });
  return joined(counts, isFromReports && t('intakeJobs.modal.fromIndex'));
}

/** One copy holds all fixes; earlier versions made one for each. */
function fixedCopies({ jobs: { inspect, fontfix, structfix } }: IntakeFileRow): number {
  // Once the inspection tells of a final copy, the separate fixes are not asked, so the row counts
  // 0 or 1. Without it, fonts and structure can add up to 2.
  if (inspect?.summary?.final) return madeFinalCopy(inspect.summary) ? 1 : 0;
  const fonts = fontfix?.summary?.status;
  const structure = structfix?.summary;
  // A partial font fix still made a copy and counts. The structure fix must also name the path of
  // its copy.
  return (
    Number(fonts === 'created' || fonts === 'partial') + Number(structure?.status === 'created' && !!structure.outPath)
  );
}

function countsText({ done, total, isRunning, ...counts }: Counts): string {
  // Counts of 0 are left out of the line; done and total are always told.
  const { danger, caution, failed, fixed, spots } = counts;
  return joined(
    t('intakeJobs.modal.summary', { done, total, count: total }),
    isRunning && t('intakeJobs.modal.inProgress'),
    danger > 0 && t('intakeJobs.chip.danger', { count: danger }),
    caution > 0 && t('intakeJobs.modal.caution', { count: caution }),
    failed > 0 && t('intakeJobs.chip.failed', { count: failed }),
    fixed > 0 && t('intakeJobs.chip.fixed', { count: fixed }),
    spots > 0 && t('intakeJobs.modal.spotFiles', { count: spots }),
  );
}
