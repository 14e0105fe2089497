import type { ImposeLayout } from '../../../../../shared/impose/imposeCommand.ts';
import type {
  ExportMode,
  ImposeJob,
  ImposeJobDetail,
  ImposeJobSummary,
} from '../../../../../shared/impose/imposeJobs.ts';
import { t } from '../../../../i18nRenderer.ts';
import { coverWhileDragging } from '../../../../widgets/fileDrop.ts';
import { build, html } from '../../../../widgets/markup.ts';
import { showFailure } from '../../../../widgets/message.ts';
import type { ImposeMediator } from '../ImposeMediator.ts';
import type { ImposeTab } from '../ImposeTab.ts';
import { addDropped } from './addFiles.ts';
import { exportJob } from './exportJob.ts';
import { JobList } from './JobList.ts';
import { OutputStage } from './stage/OutputStage.ts';
import { JobSummary } from './summary/JobSummary.ts';

const RESIZE_PAUSE_MS = 120;

/** The jobs tab: a list, the sheets of the chosen job, and what is known and to be decided of it. */
export class ImposeJobsView implements ImposeTab {
  readonly impose: ImposeMediator;
  selectedId: string | null = null;
  /** Of the selected job; null until it has been read, and when the job is gone. */
  detail: ImposeJobDetail | null = null;
  /** On the stage, from 1; null between a selection and its first sheets. */
  sheetNo: number | null = 1;

  readonly list = new JobList(this);
  readonly stage = new OutputStage(this);
  readonly summary = new JobSummary(this);
  /** Of the latest request for a detail: whichever answer comes last, that one counts. */
  #request = 0;
  #isExporting = false;
  #resizeTimer: ReturnType<typeof setTimeout> | undefined;
  readonly #resizes = new ResizeObserver(() => {
    clearTimeout(this.#resizeTimer);
    this.#resizeTimer = setTimeout(() => this.stage.draw(), RESIZE_PAUSE_MS);
  });

  constructor(impose: ImposeMediator) {
    this.impose = impose;
  }

  get job(): ImposeJob | null {
    return this.detail?.job ?? null;
  }

  get layout(): ImposeLayout | null {
    return this.detail?.layout ?? null;
  }

  /** There is only to be seen what stopped the job, also when it was put on hold then. */
  get isStopped(): boolean {
    const { status, result } = this.job ?? {};
    return status === 'stopped' || (status === 'held' && Boolean(result?.stops.length));
  }

  build(): HTMLElement {
    const pane = build(html`<div class="imp-pane imp-work"></div>`);
    const stage = this.stage.build();
    pane.append(this.list.build(), stage, this.summary.build());
    const message = () => t('impose.jobs.dropCover', { name: this.workPresetName });
    coverWhileDragging(pane, message, (files) => void addDropped(this, files));
    this.#resizes.disconnect();
    this.#resizes.observe(stage);
    return pane;
  }

  /** While another screen or tab was in front, the job may have been imposed, and its preset changed. */
  async show(): Promise<void> {
    this.render();
    if (this.selectedId) await this.#readJob(this.selectedId);
  }

  respondToMissingCreep(): void {
    this.summary.render();
  }

  render(): void {
    this.list.render();
    this.stage.render();
    this.summary.render();
  }

  /** The job that is selected already is read and drawn anew. */
  async select(id: string): Promise<void> {
    if (id !== this.selectedId) {
      void this.summary.closePanel({ keep: true, render: false });
      this.selectedId = id;
      this.detail = null; // What is still on the screen of the other job must not change this one.
      this.sheetNo = null;
      this.list.render();
    }
    await this.#readJob(id);
  }

  async #readJob(id: string): Promise<void> {
    this.#request += 1;
    const request = this.#request;
    const detail = await window.qk.invoke('impose:jobs:detail', id);
    if (request !== this.#request) return;
    const hasChanged = detail?.job.updatedAt !== this.job?.updatedAt;
    this.detail = detail;
    if (hasChanged) this.summary.respondToChange();
    const { job, layout } = this;
    // Of a book that still waits, it is open which sheet comes first.
    if (layout && (this.sheetNo ?? Infinity) > layout.stats.sheets) this.sheetNo = firstProblemSheet(layout) ?? 1;
    if (job?.presetId) this.impose.workPresetId = job.presetId;
    this.render();
  }

  /** The list has changed; `before` is what it was. */
  async onJobsChanged(before: readonly ImposeJobSummary[]): Promise<void> {
    this.list.render();
    if (!this.selectedId) return;
    const current = this.impose.jobs.find(({ id }) => id === this.selectedId);
    const previous = before.find(({ id }) => id === this.selectedId);
    if (!current) {
      this.#deselect();
    } else if (current.updatedAt !== previous?.updatedAt || current.status !== previous.status) {
      await this.#readJob(this.selectedId);
    }
  }

  #deselect(): void {
    this.#request += 1;
    this.selectedId = null;
    this.detail = null;
    this.render();
  }

  async remove(id: string): Promise<void> {
    await window.qk.invoke('impose:jobs:remove', id); // A job that runs stays.
    await this.impose.refreshState();
  }

  /** Of the preset that new files get. */
  get workPresetName(): string {
    return this.impose.presetById(this.impose.workPresetId)?.name ?? '';
  }

  /** One at a time: a double click must not print a book twice. */
  async exportJob(mode: ExportMode): Promise<void> {
    if (!this.selectedId || this.#isExporting) return;
    this.#isExporting = true;
    try {
      await exportJob(this, this.selectedId, mode);
    } catch (error) {
      showFailure(t('impose.side.savePdf'), error);
    } finally {
      this.#isExporting = false;
    }
  }
}

/** The first sheet that a stop names. */
function firstProblemSheet({ stops, sheets }: ImposeLayout): number | undefined {
  const faces = stops.flatMap(({ faces = [] }) => faces);
  return sheets[Math.min(...faces)]?.index;
}
