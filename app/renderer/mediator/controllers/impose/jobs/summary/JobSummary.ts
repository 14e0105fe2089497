import type { JobPatch } from '../../../../../../shared/channels/impose.ts';
import { build, html } from '../../../../../widgets/markup.ts';
import type { ImposeJobsView } from '../ImposeJobsView.ts';

/** What the export has to know of an open panel. */
export interface OpenPanel {
  readonly jobId: string;
  /** What is set in it, as the user reads it. */
  readonly what: string;
  /** It holds something else than when it was opened. */
  readonly isDirty: boolean;
  readonly isValid: boolean;
  /** Says once more what is wrong. */
  showStatus(): void;
}

/** The right column of the jobs tab: results, warnings and decisions of the selected job. */
export class JobSummary {
  readonly view: ImposeJobsView;
  panel: OpenPanel | null = null;
  #column!: HTMLElement;

  constructor(view: ImposeJobsView) {
    this.view = view;
  }

  build(): HTMLElement {
    this.#column = build(html`<div class="imp-col imp-side"></div>`);
    return this.#column;
  }

  render(): void {
    this.#column.replaceChildren();
  }

  /** Another job has been read, or the same one again: choices that were not sent are gone. */
  respondToDetail(): void {}

  /**
   * Keeps what the panel holds, or takes back what it has sent. Ends when the application has taken all of it: whoever
   * asks for the job's state then does not find the one before.
   */
  async closePanel(_how: { keep: boolean; render?: boolean }): Promise<void> {}

  /** Changes the selected job, which is imposed again. */
  async update(_patch: JobPatch): Promise<void> {}

  /** The export was refused: leads to the choice that is missing. */
  async explainNeedsChoice(): Promise<void> {}
}
