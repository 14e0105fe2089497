import type { IntakeJob, IntakeJobSnapshot } from '../../../../../shared/intake/intakeJobs.ts';
import type { IntakeRowRef } from '../../../../../shared/intake/orderRow.ts';
import type { OutlineStatus } from '../../../../../shared/intake/outlineCopies.ts';
import type { Notifications } from '../../../../../shared/mediator/events.ts';
import type { TextKey } from '../../../../i18nRenderer.ts';
import { element } from '../../../../widgets/element.ts';
import { showNews } from '../../../../widgets/toast.ts';
import { ScreenMediator } from '../../../ScreenMediator.ts';
import { ResultsWindow } from '../results/ResultsWindow.ts';
import { chipView, isOutlineBusy } from './chipView.ts';
import { drawChip } from './drawChip.ts';
import { keepJobs } from './keepJobs.ts';

const TICK_MS = 1000;
const NOTICE_MS = 8000;

/**
 * How customers' files are getting on: a chip in the header, and behind it the window with their results. On other screens
 * the header hides the chip, which would read like the result of their own work.
 */
export class IntakeJobsMediator extends ScreenMediator {
  #snapshot: IntakeJobSnapshot | null = null;
  #jobs = new Map<string, IntakeJob>();
  /** Id of the ended batch whose results the user has looked at. */
  #acknowledged: string | null = null;
  #outline: OutlineStatus | null = null;
  #tick: ReturnType<typeof setInterval> | undefined;
  #results!: ResultsWindow;

  override init(): void {
    element('intakeJobsChip').addEventListener('click', () => void this.#chipClicked());
    this.#results = new ResultsWindow(() => ({ jobs: [...this.#jobs.values()], snapshot: this.#snapshot }));
    // What cannot be had now is told at the next change.
    window.qk.invoke('intake:jobs:snapshot').then(
      (snapshot) => this.respondToIntakeJobStatus(snapshot),
      () => undefined,
    );
    window.qk.invoke('intake:outline:status').then(
      (status) => this.respondToIntakeOutlineStatus(status),
      () => undefined,
    );
  }

  _recreateModal(): void {
    this.#results.rebuild();
    this.#drawChip();
  }

  // ---- The results window ----------------------------------------------------------------------

  /** The running work, or what was done last: its user knows of it now. */
  openList(): void {
    const { lastBatch, active } = this.#snapshot ?? {};
    if (lastBatch && !active) this.#acknowledged = lastBatch.id;
    this.#drawChip();
    this.#results.openList();
  }

  openSubmission(row: IntakeRowRef): void {
    this.#results.openSubmission(row);
  }

  /** A batch that was put in by hand. */
  openDirect(id: string): void {
    this.#results.openDirect(id);
  }

  respondToIntakeJobsOpenList(): void {
    this.openList();
  }

  respondToIntakeJobsOpenSubmission({ row }: Notifications['IntakeJobsOpenSubmission']): void {
    if (row) this.openSubmission(row);
  }

  respondToIntakeJobsOpenDirect({ id }: Notifications['IntakeJobsOpenDirect']): void {
    this.openDirect(id);
  }

  respondToIntakeResultChanged({ submit_id }: Notifications['IntakeResultChanged']): void {
    this.#results.heardOf([{ submit_id }]);
  }

  respondToIntakeDirectChanged({ id }: Notifications['IntakeDirectChanged']): void {
    this.#results.heardOf([{ direct_id: id }]);
  }

  // ---- What the application tells --------------------------------------------------------------

  /** An answer can come after news that are newer. */
  respondToIntakeJobStatus(snapshot: IntakeJobSnapshot | null): void {
    if (!snapshot || snapshot.seq <= (this.#snapshot?.seq ?? 0)) return;
    this.#snapshot = snapshot;
    this.#jobs = keepJobs(this.#jobs, snapshot, this.#acknowledged);
    this.#changed();
    this.#results.heardOf(snapshot.jobs.map(({ intake }) => intake));
  }

  respondToIntakeOutlineStatus(status: OutlineStatus | null): void {
    if (!status || !(Number(status.seq) > (this.#outline?.seq ?? 0))) return;
    this.#outline = status;
    this.#changed();
  }

  respondToIntakeNotice({ code, count = 0, freedMb = 0 }: Notifications['IntakeNotice']): void {
    const text = NOTICES[code];
    if (text) showNews(text, { count, mb: freedMb }, NOTICE_MS);
  }

  // ---- The chip --------------------------------------------------------------------------------

  #changed(): void {
    this.#draw();
    const isBusy = this.#snapshot?.active || isOutlineBusy(this.#outline);
    if (!isBusy) {
      clearInterval(this.#tick);
      this.#tick = undefined;
    } else this.#tick ??= setInterval(() => this.#draw(), TICK_MS);
  }

  #draw(): void {
    this.#drawChip();
    this.#results.draw();
  }

  get #view() {
    return chipView({
      snapshot: this.#snapshot,
      jobs: [...this.#jobs.values()],
      acknowledged: this.#acknowledged,
      outline: this.#outline,
    });
  }

  #drawChip(): void {
    drawChip(element('intakeJobsChip'), this.#view);
  }

  async #chipClicked(): Promise<void> {
    const key = this.#view?.mode === 'outline' && this.#outline?.submitKey;
    const row = key ? await window.qk.invoke('intake:outline:row', key).catch(() => null) : null;
    if (row && 'direct_id' in row) this.openDirect(row.direct_id);
    else if (row?.submit_id) this.openSubmission(row);
    else this.openList();
  }
}

const NOTICES: Readonly<Record<string, TextKey>> = {
  discard_needs_save_path: 'intakeJobs.notice.discardNeedsSavePath',
  retention_disk: 'intakeJobs.notice.retentionDisk',
};
