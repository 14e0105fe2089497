/** What the screens say of a job while it runs. */
import type { IntakeJob } from '../../../../../shared/intake/intakeJobs.ts';
import type { IntakeResultJob, ResultProgress } from '../../../../../shared/intake/intakeResults.ts';
import { t, textOfCode } from '../../../../i18nRenderer.ts';

type AnyJob = IntakeJob | IntakeResultJob;

export function kindLabel({ kind, summary, intake }: Pick<AnyJob, 'kind' | 'summary' | 'intake'>): string {
  if (kind === 'download' && summary?.['fromArchive']) return t('intakeJobs.kind.extracted');
  if (kind === 'download' && intake?.source === 'direct') return t('intakeJobs.kind.copied');
  return t(`intakeJobs.kind.${kind}`);
}

/** "Font fix(reading used characters 120/184)" */
export function jobLabel(job: Pick<AnyJob, 'kind' | 'summary' | 'intake' | 'phase' | 'progress'>): string {
  const { phase, progress } = job;
  const kind = kindLabel(job);
  if (!phase) return kind;
  if (job.kind === 'outline') {
    const key = isAgain(progress) ? 'intakeJobs.outlineRunningAgain' : 'intakeJobs.outlineRunning';
    return t(key, { kind, phase: outlinePhaseText(job) });
  }
  const count = progress ? ` ${progress.done}/${progress.total}` : '';
  return `${kind}(${textOfCode(`intakeJobs.phase.${phase}`, phase)}${count})`;
}

/** "comparing 120/313 pages (detailed compare 40 pages)" */
export function outlinePhaseText({
  phase,
  progress,
}: {
  phase: string | null;
  progress: ResultProgress | null;
}): string {
  const { done = 0, total = 0, hires = 0 } = progress ?? {};
  const name = textOfCode(`intakeJobs.outlinePhase.${phase ?? ''}`, t('intakeJobs.state.running'));
  const pages = total > 0 ? ` ${t('intakeJobs.outlinePages', { done, total })}` : '';
  return name + pages + (hires > 0 ? t('intakeJobs.outlineHires', { n: hires }) : '');
}

/** An outline copy is looked at once more after pages of it were mended. */
export function isAgain(progress: ResultProgress | null): boolean {
  return (progress?.round ?? 0) > 0;
}

/** "1:42"; empty for what has not begun. Minutes go on above 59. */
export function elapsed({ startedAt, endedAt = null }: { startedAt: number | null; endedAt?: number | null }): string {
  if (!startedAt) return '';
  const seconds = Math.max(0, Math.floor(((endedAt ?? Date.now()) - startedAt) / 1000));
  return `${Math.floor(seconds / 60)}:${String(seconds % 60).padStart(2, '0')}`;
}

/** "3 critical · 1 failed"; what there is nothing to say of is left out. */
export function joined(...parts: readonly (string | false | null)[]): string {
  return parts.filter(Boolean).join(' · ');
}
