/** What the header says of customers' files: how far the running batch is, how the last one went, and outline copies. */
import type {
  EndedBatch,
  IntakeBatchSummary,
  IntakeJob,
  IntakeJobKind,
  IntakeJobSnapshot,
  OpenBatch,
} from '../../../../../shared/intake/intakeJobs.ts';
import { isUnderWay } from '../../../../../shared/intake/outcomes.ts';
import type { OutlineStatus } from '../../../../../shared/intake/outlineCopies.ts';
import { t } from '../../../../i18nRenderer.ts';
import { elapsed, isAgain, jobLabel, joined, outlinePhaseText } from './jobTexts.ts';

export interface ChipState {
  snapshot: IntakeJobSnapshot | null;
  /** The jobs that the results window lists. */
  jobs: readonly IntakeJob[];
  /** Id of the ended batch whose results the user has looked at. */
  acknowledged: string | null;
  outline: OutlineStatus | null;
}

export interface ChipView {
  cls: 'running' | 'done' | 'alert';
  label: string;
  /** What a copy with outlined text lacks; empty when it lacks nothing. */
  partial: string;
  /** How outline copies are getting on, where the label speaks of something else. */
  outline: string;
  /** Whose results a click opens: the batch's, or those of the file that is being outlined. */
  mode: 'batch' | 'outline';
}

/** Which of several running jobs is named: the one that takes longest. */
const KIND_WEIGHT: Readonly<Record<IntakeJobKind, number>> = {
  download: 1,
  unzip: 2.5,
  doubira: 2,
  inspect: 3,
  structfix: 4,
  fontfix: 5,
  spot2cmyk: 6,
  printcopy: 1.5,
  outline: 0.5,
};

/** Null: there is nothing to say. */
export function chipView({ snapshot, jobs, acknowledged, outline }: ChipState): ChipView | null {
  const busyOutline = isOutlineBusy(outline) ? outline : null;
  if (snapshot?.active && snapshot.batch) {
    return {
      cls: 'running',
      label: runningText(snapshot.batch, jobs, busyOutline),
      partial: '',
      outline: '',
      mode: 'batch',
    };
  }
  const ended = snapshot?.lastBatch;
  if (ended && ended.id !== acknowledged) {
    return {
      cls: isBad(ended) ? 'alert' : 'done',
      label: endedText(ended),
      partial: partialText(outline, ended.id),
      outline: busyOutline ? outlineText(busyOutline, 'after') : '',
      mode: 'batch',
    };
  }
  if (!busyOutline) return null;
  return { cls: 'running', label: outlineText(busyOutline, 'alone'), partial: '', outline: '', mode: 'outline' };
}

export function isOutlineBusy(outline: OutlineStatus | null): boolean {
  return outline !== null && (outline.active === true || outline.queued > 0);
}

export function fixedCount({ fixedFiles, structFiles }: IntakeBatchSummary): number {
  return fixedFiles.length + structFiles.length;
}

function runningText({ id, done, total, danger }: OpenBatch, all: readonly IntakeJob[], outline: OutlineStatus | null) {
  const jobs = all.filter(({ batchId }) => batchId === id);
  const current = currentJob(jobs);
  return joined(
    t('intakeJobs.chip.running', { done, total }),
    copyingText(jobs),
    current ? `${jobLabel(current)} ${elapsed(current)}` : t('intakeJobs.chip.waiting'),
    danger > 0 && t('intakeJobs.chip.danger', { count: danger }),
    outline && shortOutlineText(outline),
  );
}

function currentJob(jobs: readonly IntakeJob[]): IntakeJob | undefined {
  const startOf = ({ startedAt }: IntakeJob) => startedAt ?? 0;
  return jobs
    .filter(({ state }) => state === 'running')
    .sort((a, b) => KIND_WEIGHT[b.kind] - KIND_WEIGHT[a.kind] || startOf(a) - startOf(b))[0];
}

/** No file is done while a large batch is still being copied from this computer: its copies are counted by themselves. */
function copyingText(jobs: readonly IntakeJob[]): string | false {
  const copies = jobs.filter(({ kind, intake }) => kind === 'download' && intake?.source === 'direct');
  const done = copies.filter(({ state }) => !isUnderWay(state)).length;
  return done < copies.length && t('intakeJobs.chip.copying', { done, total: copies.length });
}

const isBad = ({ danger, failed }: EndedBatch) => danger > 0 || failed > 0;

function endedText(batch: EndedBatch): string {
  const { total, danger, failed } = batch;
  const fixed = isBad(batch) ? 0 : fixedCount(batch);
  const result = joined(
    isBad(batch) ? t('intakeJobs.chip.doneAlert') : t('intakeJobs.chip.done', { count: total }),
    danger > 0 && t('intakeJobs.chip.danger', { count: danger }),
    failed > 0 && t('intakeJobs.chip.failed', { count: failed }),
    fixed > 0 && t('intakeJobs.chip.fixed', { count: fixed }),
  );
  return `${result} — ${t('intakeJobs.chip.view')}`;
}

function shortOutlineText({ active, queued, progress }: OutlineStatus): string {
  if (!active) return t('intakeJobs.chip.outlineQueued', { n: queued });
  const { done = 0, total = 0 } = progress ?? {};
  if (!(total > 0)) return t('intakeJobs.chip.outlineBusy');
  return t(isAgain(progress) ? 'intakeJobs.chip.outlinePagesAgain' : 'intakeJobs.chip.outlinePages', { done, total });
}

const OUTLINE_TEXTS = {
  after: { first: 'intakeJobs.chip.outlineAfter', again: 'intakeJobs.chip.outlineAfterAgain' },
  alone: { first: 'intakeJobs.chip.outlineProcessing', again: 'intakeJobs.chip.outlineProcessingAgain' },
} as const;

function outlineText(outline: OutlineStatus, place: keyof typeof OUTLINE_TEXTS): string {
  const { active, queued, phase, progress } = outline;
  if (!active) return t('intakeJobs.chip.outlineQueued', { n: queued });
  const text = OUTLINE_TEXTS[place][isAgain(progress) ? 'again' : 'first'];
  const work = phase ? t(text, { phase: outlinePhaseText(outline) }) : t('intakeJobs.chip.outlineProcessingNoPhase');
  return joined(work, elapsed(outline));
}

function partialText(outline: OutlineStatus | null, batchId: string): string {
  const partial = outline?.batchPartial;
  if (!partial || partial.batchId !== batchId || !(partial.files > 0)) return '';
  const n = Math.floor(partial.pages);
  return n > 0 ? t('intakeJobs.chip.outlinePartial', { n, count: n }) : t('intakeJobs.chip.outlinePartialNoPages');
}
