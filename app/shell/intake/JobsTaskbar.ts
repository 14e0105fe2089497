import type { HostWindow } from '../../host/index.ts';
import type { EndedBatch, IntakeJobSnapshot } from '../../shared/intake/intakeJobs.ts';
import type { ShellContext } from '../context.ts';

const ERROR_MS = 3000;

/**
 * The progress of customer intake for a user who looks elsewhere: a bar on the window's taskbar button, and
 * one notice when a batch has ended.
 */
export class JobsTaskbar {
  #lastEnded = '';
  #errorBar: NodeJS.Timeout | null = null;

  constructor(private readonly shell: ShellContext) {}

  show({ batch, batchEnded }: Pick<IntakeJobSnapshot, 'batch' | 'batchEnded'>): void {
    const window = this.shell.stage.mainWindow;
    if (!window) return;
    if (batch) this.showProgress(window, batch.total, batch.done);
    else if (batchEnded && batchEnded.id !== this.#lastEnded) this.showEnd(window, batchEnded);
    else if (!this.#errorBar) window.setProgress(null);
  }

  private showProgress(window: HostWindow, total: number, done: number): void {
    this.endErrorBar();
    window.setProgress(total > 0 && done > 0 ? Math.min(1, done / total) : 'indeterminate');
  }

  private showEnd(window: HostWindow, batch: EndedBatch): void {
    this.#lastEnded = batch.id;
    this.endErrorBar();
    if (batch.failed > 0 || batch.danger > 0) {
      window.setProgress(1, 'error');
      this.#errorBar = setTimeout(() => {
        this.#errorBar = null;
        this.shell.stage.mainWindow?.setProgress(null);
      }, ERROR_MS);
    } else {
      window.setProgress(null);
    }
    void this.notifyUnlessSeen(window, batch);
  }

  private async notifyUnlessSeen(window: HostWindow, batch: EndedBatch): Promise<void> {
    const { desktop } = this.shell.host;
    if (!desktop.noticesSupported || (await window.isFocused())) return;
    const title = this.shell.translation.t('intakeJobs.os.title');
    desktop.notify({ title, body: this.describe(batch), onClick: () => this.openList() });
  }

  private endErrorBar(): void {
    if (this.#errorBar) clearTimeout(this.#errorBar);
    this.#errorBar = null;
  }

  private describe({ total, danger, failed, fixedFiles, structFiles }: EndedBatch): string {
    const { t } = this.shell.translation;
    const fixed = fixedFiles.length + structFiles.length;
    return [
      t('intakeJobs.os.files', { count: total }),
      danger > 0 && t('intakeJobs.os.danger', { count: danger }),
      failed > 0 && t('intakeJobs.os.failed', { count: failed }),
      fixed > 0 && t('intakeJobs.os.fixed', { count: fixed }),
    ]
      .filter(Boolean)
      .join(', ');
  }

  private openList(): void {
    const window = this.shell.stage.mainWindow;
    window?.bringToFront();
    window?.page.send('mediator:event', { event: 'IntakeJobsOpenList', data: {} });
  }
}
