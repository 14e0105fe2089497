import type { ExportMode, ImposeJob } from '../../../../../shared/impose/imposeJobs.ts';
import { needsChoice, warningLevel } from '../../../../../shared/impose/warnings.ts';
import { t } from '../../../../i18nRenderer.ts';
import { choose } from '../../../../widgets/choose.ts';
import { html } from '../../../../widgets/markup.ts';
import { showNotice } from '../../../../widgets/toast.ts';
import { exportReasonText } from '../imposeText/jobs.ts';
import { warningLines } from '../imposeText/warnings.ts';
import type { ImposeJobsView } from './ImposeJobsView.ts';

const SETTLE_CHECK_MS = 300;
const SETTLE_LIMIT_MS = 10 * 60_000;

/** Writes the book of a job as the user sees it, once he has seen what speaks against it. */
export async function exportJob(view: ImposeJobsView, id: string, mode: ExportMode): Promise<void> {
  if (!(await settlePanel(view, id))) return;
  // Not the selected one: while its sheets were made again, the user may have gone on to another.
  const job = (await window.qk.invoke('impose:jobs:detail', id))?.job;
  if (!job || isUnderWay(job)) return;
  const isInReview = job.status === 'review';
  if (isInReview && needsChoice(job.result?.warnings)) return view.summary.explainNeedsChoice();
  if (isInReview && !(await confirmWarnings(job))) return;

  const answer = await window.qk.invoke('impose:jobs:export', id, { mode, ack: isInReview });
  if (answer?.ok) {
    const name = answer.path.split(/[\\/]/).at(-1);
    showNotice(t(mode === 'folder' ? 'impose.export.sent' : 'impose.export.saved', { name }));
  } else if (answer && answer.reason !== 'canceled') {
    showNotice(t('impose.export.failed', { reason: exportReasonText(answer.reason) }));
  }
  await view.impose.refreshState();
}

const isUnderWay = ({ status }: Pick<ImposeJob, 'status'>) => status === 'queued' || status === 'running';

/**
 * Closes the panel in which the job is being changed, and waits for the sheets that show what it holds then. Answers
 * whether to go on.
 */
async function settlePanel(view: ImposeJobsView, id: string): Promise<boolean> {
  const { panel } = view.summary;
  if (panel?.jobId !== id) return true;
  const answer = panel.isDirty ? await askAboutChanges(panel.what) : 'apply';
  if (!answer) return false;
  if (answer === 'apply' && !panel.isValid) {
    panel.showStatus();
    return false;
  }
  await view.summary.closePanel({ keep: answer === 'apply' });
  // Also after a change that was taken back in time: the sheets may still be those of the change.
  await waitUntilImposed(view, id);
  return true;
}

function askAboutChanges(what: string) {
  return choose({
    id: 'imposeUnapplied',
    title: t('impose.panel.unapplied', { what }),
    body: html`<p>${t('impose.panel.unappliedBody')}</p>`,
    answers: { discard: t('impose.panel.discardExport'), apply: t('impose.panel.applyExport') },
    cancel: t('impose.cancel'),
  });
}

async function waitUntilImposed({ impose }: ImposeJobsView, id: string): Promise<void> {
  const end = performance.now() + SETTLE_LIMIT_MS;
  for (;;) {
    await impose.refreshState();
    const job = impose.jobs.find((each) => each.id === id);
    if (!job || !isUnderWay(job) || performance.now() > end) return;
    await new Promise((resolve) => setTimeout(resolve, SETTLE_CHECK_MS));
  }
}

async function confirmWarnings({ result }: ImposeJob): Promise<boolean> {
  const warnings = (result?.warnings ?? []).filter((warning) => warningLevel(warning) === 'review');
  const lines = warningLines(warnings, result?.stats.pages);
  const answer = await choose({
    id: 'imposeConfirmExport',
    title: t('impose.export.confirmTitle', { count: lines.length }),
    body: html`<p>${t('impose.export.confirmBody')}</p><ul>${lines.map((line) => html`<li>${line}</li>`)}</ul>`,
    answers: { export: t('impose.export.confirmYes') },
    cancel: t('impose.cancel'),
    warns: true,
  });
  return answer === 'export';
}
