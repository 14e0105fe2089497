import type { DirectBatchDetail } from '../../../../../shared/intake/directIntake.ts';
import type { IntakeJob, IntakeJobSnapshot, IntakeRef } from '../../../../../shared/intake/intakeJobs.ts';
import type { IntakeResultDetail, IntakeResultJob } from '../../../../../shared/intake/intakeResults.ts';
import type { IntakeRowRef } from '../../../../../shared/intake/orderRow.ts';
import { t } from '../../../../i18nRenderer.ts';
import { Dialog } from '../../../../widgets/Dialog.ts';
import { makeWayForFiles } from '../../../../widgets/fileDrop.ts';
import { html } from '../../../../widgets/markup.ts';
import { fileRows } from './fileRows.ts';
import { ResultList } from './ResultList.ts';
import { batchSummaryText, directTitle, rowsSummaryText, submissionTitle, type WindowTitle } from './summaryTexts.ts';

const RELOAD_MS = 300;
/** A thousand files take a while to be looked through: the application gets so many times that long for its work. */
const RELOAD_PAUSE = 5;

/** What the window shows when it isn't the running work: one submission, or one batch that was put in by hand. */
interface SubmissionView {
  readonly row: Partial<IntakeRowRef>;
  readonly direct?: string;
  /** Null until it has come. Undefined: it could not be had. */
  detail: IntakeResultDetail | DirectBatchDetail | null | undefined;
}

/** The list in which one reads, file by file, what customer intake did. */
export class ResultsWindow {
  #dialog!: Dialog;
  #list!: ResultList;
  /** Null: the window shows the running work. */
  #view: SubmissionView | null = null;
  #lastLoad = 0;
  #loadMs = 0;
  #reload: ReturnType<typeof setTimeout> | undefined;

  constructor(
    /** The jobs of the running work, and what they come to. */
    private readonly work: () => { jobs: readonly IntakeJob[]; snapshot: IntakeJobSnapshot | null },
  ) {
    this.rebuild();
  }

  get isOpen(): boolean {
    return this.#dialog.isOpen;
  }

  /** In the language of the moment; a window that was open stays open. */
  rebuild(): void {
    const wasOpen = this.#dialog?.isOpen;
    this.#dialog?.remove();
    this.#dialog = new Dialog({
      id: 'intakeResultsWindow',
      title: t('intakeJobs.modal.title'),
      body: html`
        <p class="result-summary"></p>
        <div class="result-list"></div>
        <div class="empty" role="status"><i class="ic ic-intake l"></i><span></span></div>`,
      buttons: html`<button type="button" class="btn" data-close>${t('intakeJobs.modal.close')}</button>`,
      closesOutside: true,
      onClose: () => this.#endReload(),
    });
    makeWayForFiles(this.#dialog.element, () => this.#dialog.close());
    this.#list = new ResultList(this.#part('.result-list'));
    if (wasOpen) this.#show();
  }

  openList(): void {
    this.#open(null);
  }

  openSubmission(row: IntakeRowRef): void {
    this.#open({ row: { ...row }, detail: null });
  }

  openDirect(id: string): void {
    if (id) this.#open({ row: {}, direct: id, detail: null });
  }

  /** Draws what has changed; the time of running jobs always has. */
  draw(): void {
    if (!this.isOpen) return;
    const view = this.#view;
    const { jobs, snapshot } = this.work();
    const rows = fileRows(view ? jobsOfView(view) : jobs);
    const summary = view ? rowsSummaryText(rows, view.detail?.source === 'folder-index') : batchSummaryText(snapshot);
    write(this.#part('.result-summary'), summary);
    write(this.#part('.empty span'), rows.length > 0 ? '' : emptyText(view));
    this.#part('.empty').hidden = rows.length > 0;
    this.#list.draw(rows);
  }

  /** Something has happened to files of these submissions and batches. */
  heardOf(intakes: readonly (Partial<Pick<IntakeRef, 'submit_id' | 'direct_id'>> | null)[]): void {
    if (!this.isOpen || !this.#view || this.#reload) return;
    const { row, direct } = this.#view;
    const isShown = intakes.some((intake) =>
      direct ? intake?.direct_id === direct : row.submit_id && intake?.submit_id === row.submit_id,
    );
    if (!isShown) return;
    this.#reload = setTimeout(() => this.#load(), Math.max(RELOAD_MS, this.#loadMs * RELOAD_PAUSE));
  }

  #open(view: SubmissionView | null): void {
    this.#endReload();
    this.#view = view;
    this.#loadMs = 0;
    this.#show();
    if (view) void this.#load();
  }

  #show(): void {
    const { text, hint } = titleOf(this.#view);
    this.#dialog.setTitle(text, hint);
    this.#dialog.open();
    this.draw();
  }

  async #load(): Promise<void> {
    const view = this.#view;
    if (!view) return;
    const load = ++this.#lastLoad;
    const start = performance.now();
    const { direct, row } = view;
    const asked = direct
      ? window.qk.invoke('intake:direct:detail', direct)
      : window.qk.invoke('intake:results:detail', row as IntakeRowRef);
    const detail = await asked.catch(() => null);
    if (load !== this.#lastLoad || view !== this.#view) return;
    this.#endReload();
    this.#loadMs = performance.now() - start;
    view.detail = detail ?? undefined;
    if (this.isOpen) this.#show();
  }

  #endReload(): void {
    clearTimeout(this.#reload);
    this.#reload = undefined;
  }

  #part(selector: string): HTMLElement {
    return this.#dialog.element.querySelector<HTMLElement>(selector)!;
  }
}

function jobsOfView({ detail }: SubmissionView): readonly IntakeResultJob[] {
  return detail?.jobs ?? [];
}

function titleOf(view: SubmissionView | null): WindowTitle {
  if (!view) return { text: t('intakeJobs.modal.title'), hint: '' };
  const { row, direct, detail } = view;
  if (direct) return directTitle(detail && 'at' in detail ? detail.at : null);
  return submissionTitle(row, Boolean(detail && 'reaccept' in detail && detail.reaccept));
}

function emptyText(view: SubmissionView | null): string {
  if (!view) return t('intakeJobs.modal.empty');
  if (view.detail === null) return t('intakeJobs.modal.loading');
  return t(view.detail ? 'intakeJobs.modal.noRecord' : 'intakeJobs.modal.loadFailed');
}

/** Text that stays as it is can still be selected. */
function write(element: HTMLElement, text: string): void {
  if (element.textContent !== text) element.textContent = text;
}
