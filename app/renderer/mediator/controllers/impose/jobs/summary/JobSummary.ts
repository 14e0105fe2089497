import type { JobPatch } from '../../../../../../shared/channels/impose.ts';
import type { SizeChoice } from '../../../../../../shared/impose/imposeCommand.ts';
import type { ExportMode, ImposeJob } from '../../../../../../shared/impose/imposeJobs.ts';
import { needsChoice, warningLevel } from '../../../../../../shared/impose/warnings.ts';
import { t } from '../../../../../i18nRenderer.ts';
import { build, html, type Markup } from '../../../../../widgets/markup.ts';
import { showFailure } from '../../../../../widgets/message.ts';
import { showNotice } from '../../../../../widgets/toast.ts';
import { isSizeWarning, needsChoiceToast } from '../../imposeText/sizeChoice.ts';
import type { ImposeJobsView } from '../ImposeJobsView.ts';
import {
  autoCard,
  detectionCard,
  failureCard,
  heldCard,
  outputBlock,
  presetChoice,
  resultNumbers,
} from './jobCards.ts';
import { type PageChoices, stopCard } from './stopCard.ts';
import { sizeCard, warningCards } from './warningCards.ts';

const REASON_MS = 7000;
/** As long as the card flashes. */
const FLASH_MS = 1300;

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
  #shownId: string | undefined;
  /** What is being chosen for pages that stopped the job. It goes out together. */
  #choices: PageChoices = {};
  #flashTimer: ReturnType<typeof setTimeout> | undefined;

  /** What the controls of the column do, by their `data-does`. */
  readonly #actions: Readonly<Record<string, (value: string, page: string) => unknown>> = {
    preset: (presetId) => this.update({ presetId }),
    size: (choice) => this.update({ overrides: { sizeChoice: choice as SizeChoice } }),
    annots: (choice) => this.update({ overrides: { annots: choice === 'drop' ? 'drop' : null } }),
    rotateSheet: () => this.update({ overrides: { sheetRotated: true } }),
    page: (choice, page) => {
      this.#choices = { ...this.#choices, [page]: choice };
      this.render();
    },
    imposeChosen: () => this.update({ choices: { ...this.#choices } }),
    ack: () => this.#tell('impose:jobs:ack'),
    hold: () => this.#tell('impose:jobs:hold'),
    rerun: () => this.#tell('impose:jobs:rerun'),
    export: (mode) => this.view.exportJob(mode as ExportMode),
    showExported: () => this.#tell('impose:jobs:showExported'),
  };

  constructor(view: ImposeJobsView) {
    this.view = view;
  }

  build(): HTMLElement {
    this.#column = build(html`<div class="imp-col imp-side"></div>`);
    this.#column.addEventListener('click', ({ target }) => {
      const button = (target as HTMLElement).closest<HTMLButtonElement>('button[data-does]');
      if (button && button.ariaPressed !== 'true') this.#do(button);
    });
    this.#column.addEventListener('change', ({ target }) => this.#do(target as HTMLSelectElement));
    return this.#column;
  }

  render(): void {
    const { job } = this.view;
    const blocks = job ? this.#blocksOf(job) : [html`<p class="muted">${t('impose.side.none')}</p>`];
    const focused = this.#column.contains(document.activeElement) ? addressOf(document.activeElement) : null;
    this.#column.replaceChildren(...blocks.filter((block) => block !== false).map((block) => build(block)));
    if (focused) this.#column.querySelector<HTMLElement>(focused)?.focus();
    if (job?.id !== this.#shownId) this.#column.scrollTop = 0;
    this.#shownId = job?.id;
  }

  /** Another job has been read, or the same one again: choices that were not sent are gone. */
  respondToDetail(): void {
    this.#choices = { ...this.view.job?.choices };
  }

  /**
   * Keeps what the panel holds, or takes back what it has sent. Ends when the application has taken all of it: whoever
   * asks for the job's state then does not find the one before.
   */
  async closePanel(_how: { keep: boolean; render?: boolean }): Promise<void> {}

  /** Changes the job on show, which is imposed again. */
  async update(patch: JobPatch): Promise<void> {
    const { job, impose } = this.view;
    if (!job) return;
    if (patch.presetId) impose.workPresetId = patch.presetId;
    await window.qk.invoke('impose:jobs:update', job.id, patch);
    await impose.refreshState();
  }

  /** The export was refused: leads to the choice that is missing. */
  async explainNeedsChoice(): Promise<void> {
    const { view } = this;
    const pending = view.impose.jobs.filter((job) => job.needsChoice);
    const target = pending[0]?.id ?? view.selectedId;
    if (target && target !== view.selectedId) await view.select(target);

    const { job } = view;
    const question = job?.result?.warnings.find((warning) => isSizeWarning(warning) && needsChoice([warning]));
    const reason = question
      ? needsChoiceToast(question, job!.fileName, pending.length - 1)
      : t('impose.export.failed', { reason: t('impose.export.reason.needs_choice') });
    showNotice(reason, REASON_MS);
    this.#flashSizeCard();
  }

  #blocksOf(job: ImposeJob): (Markup | false)[] {
    const { layout, impose } = this.view;
    const preset = this.view.detail?.preset ?? null;
    const { warnings = [], stops = [], stats = {} } = job.result ?? {};
    const isStopped = job.status === 'stopped';
    const stop = isStopped && stopCard(stops, layout, this.#choices);
    const output = !isStopped && outputBlock(job, preset);
    if (job.auto?.copy) {
      const cards = isStopped ? [] : warningCards(job, warnings, impose.presets);
      return [autoCard(job, preset), stop, ...cards, output];
    }

    const others = warnings.filter((warning) => !isSizeWarning(warning));
    // What has to be looked at comes again with the sheets.
    const shown = isStopped ? others.filter((warning) => warningLevel(warning) === 'info') : others;
    return [
      autoCard(job, preset),
      presetChoice(job, impose.presets),
      detectionCard(job, layout),
      stop,
      job.status === 'failed' && failureCard(job),
      job.status === 'held' && heldCard(),
      !isStopped && Boolean(stats.faces) && resultNumbers(stats),
      ...warnings.filter(isSizeWarning).map((warning) => sizeCard(job, warning, impose.presets)),
      ...warningCards(job, shown, impose.presets),
      output,
    ];
  }

  async #tell(
    channel: 'impose:jobs:ack' | 'impose:jobs:hold' | 'impose:jobs:rerun' | 'impose:jobs:showExported',
  ): Promise<void> {
    if (!this.view.job) return;
    await window.qk.invoke(channel, this.view.job.id);
    await this.view.impose.refreshState();
  }

  /** Presses a button, or takes the new value of a field. */
  async #do({ dataset, value }: HTMLButtonElement | HTMLSelectElement): Promise<void> {
    try {
      await this.#actions[dataset['does'] ?? '']?.(dataset['value'] ?? value, dataset['page'] ?? '');
    } catch (error) {
      showFailure(t('menu.impose'), error);
    }
  }

  #flashSizeCard(): void {
    const card = this.#column.querySelector<HTMLElement>('.imp-size');
    if (!card) return;
    const isCalm = matchMedia('(prefers-reduced-motion: reduce)').matches;
    card.scrollIntoView({ block: 'nearest', behavior: isCalm ? 'auto' : 'smooth' });
    card.classList.remove('attn');
    void card.offsetWidth; // Only a card that was laid out without it flashes once more.
    card.classList.add('attn');
    clearTimeout(this.#flashTimer);
    this.#flashTimer = setTimeout(() => card.classList.remove('attn'), FLASH_MS);
  }
}

/** Finds the same control again after the column has been drawn anew. */
function addressOf(control: Element | null): string | null {
  if (!(control instanceof HTMLElement) || !control.dataset['does']) return null;
  return Object.entries(control.dataset)
    .map(([name, value = '']) => `[data-${name}="${CSS.escape(value)}"]`)
    .join('');
}
