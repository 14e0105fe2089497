import type { JobPatch } from '../../../../../../shared/channels/impose.ts';
import type { SizeChoice } from '../../../../../../shared/impose/imposeCommand.ts';
import type { ExportMode } from '../../../../../../shared/impose/imposeJobs.ts';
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
import type { JobFacts, OwnKind } from './own/OwnForm.ts';
import { OwnPanel } from './own/OwnPanel.ts';
import { withOtherRotation, withoutCreep, withoutNumbers } from './own/ownChanges.ts';
import { ownRows } from './own/ownRows.ts';
import { type PageChoices, stopCard } from './stopCard.ts';
import { sizeCard, warningCards } from './warningCards.ts';

const REASON_MS = 7000;
/** As long as the card flashes. */
const FLASH_MS = 1300;

/** The right column of the jobs tab: results, warnings and decisions of the selected job. */
export class JobSummary {
  readonly view: ImposeJobsView;
  /** The settings of one file, while they are open. */
  panel: OwnPanel | null = null;
  /** The panel that was closed last has told the application everything. */
  #closing = Promise.resolve();
  #column!: HTMLElement;
  #shownId: string | undefined;
  /** What is being chosen for pages that stopped the job. It goes out together. */
  #choices: PageChoices = {};
  #flashTimer: ReturnType<typeof setTimeout> | undefined;

  /** What the buttons of the column do, by their `data-does`, */
  readonly #actions: Readonly<Record<string, (value: string, page: string) => unknown>> = {
    preset: (presetId) => this.update({ presetId }),
    size: (choice) => this.update({ overrides: { sizeChoice: choice as SizeChoice } }),
    annots: (choice) => this.update({ overrides: { annots: choice === 'drop' ? 'drop' : null } }),
    rotateSheet: () =>
      this.update({ overrides: { sheetRotated: this.view.job?.overrides.sheetRotated ? null : true } }),
    rotate1: () => this.#changeOwn(withOtherRotation),
    panel: (kind) => this.#openPanel(kind as OwnKind),
    keepPanel: () => (this.panel?.isValid ? this.closePanel({ keep: true }) : this.panel?.showStatus()),
    revertPanel: () => this.closePanel({ keep: false }),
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
  /** and its fields, by their id. */
  readonly #fields: Readonly<Record<string, (field: HTMLInputElement) => unknown>> = {
    imposeJobPreset: ({ value }) => this.update({ presetId: value }),
    imposeNumbersSwitch: ({ checked }) =>
      checked ? this.#openPanel('numbers', true) : this.#changeOwn(withoutNumbers),
    imposeCreepSwitch: ({ checked }) => (checked ? this.#openPanel('creep', true) : this.#changeOwn(withoutCreep)),
  };

  constructor(view: ImposeJobsView) {
    this.view = view;
    document.addEventListener('keydown', (event) => this.#pressed(event));
  }

  build(): HTMLElement {
    this.#column = build(html`<div class="imp-col imp-side"></div>`);
    this.#column.addEventListener('click', ({ target }) => {
      const button = (target as HTMLElement).closest<HTMLButtonElement>('button[data-does]');
      if (!button || button.ariaPressed === 'true') return;
      const { does = '', value = '', page = '' } = button.dataset;
      this.#do(() => this.#actions[does]?.(value, page));
    });
    this.#column.addEventListener('change', ({ target }) => {
      const field = target as HTMLInputElement;
      this.#do(() => this.#fields[field.id]?.(field));
    });
    this.panel?.build();
    return this.#column;
  }

  render(): void {
    const { job } = this.view;
    const facts = this.#facts;
    if (this.panel && this.panel.jobId !== job?.id) this.#dropPanel();
    const { panel } = this;
    const blocks = facts ? this.#blocksOf(facts) : [html`<p class="muted">${t('impose.side.none')}</p>`];
    const focused = this.#column.contains(document.activeElement) ? addressOf(document.activeElement) : null;
    // Fields that leave the page for a moment lose the caret.
    for (const block of [...this.#column.children]) if (block !== panel?.element) block.remove();
    if (panel && !panel.element.isConnected) this.#column.append(panel.element);
    this.#column.append(...blocks.filter((block) => block !== false).map((block) => build(block)));
    this.#column.classList.toggle('with-panel', panel !== null);
    if (facts) panel?.refresh(facts);

    if (focused) this.#column.querySelector<HTMLElement>(focused)?.focus({ preventScroll: true });
    if (job?.id !== this.#shownId) this.#column.scrollTop = 0;
    this.#shownId = job?.id;
  }

  /** Another job has been read, or a new state of the same one: choices that were not sent are gone. */
  respondToChange(): void {
    this.#choices = { ...this.view.job?.choices };
  }

  /**
   * Keeps what the panel holds, or takes back what it has sent. Ends when the application has taken all of it: whoever
   * asks for the job's state then does not find the one before.
   */
  async closePanel({ keep, render = true }: { keep: boolean; render?: boolean }): Promise<void> {
    const { panel } = this;
    if (!panel) return;
    const hasFocus = panel.element.contains(document.activeElement);
    this.panel = null;
    this.#closing = panel.close(keep);
    if (render) this.render();
    if (hasFocus) this.#column.querySelector<HTMLElement>(`[data-does=panel][data-value=${panel.kind}]`)?.focus();
    await this.#closing;
  }

  /** Changes the job on show, which is imposed again. */
  async update(patch: JobPatch, id = this.view.job?.id): Promise<void> {
    const { impose } = this.view;
    if (!id) return;
    if (patch.presetId) impose.workPresetId = patch.presetId;
    await window.qk.invoke('impose:jobs:update', id, patch);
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

  /** The job on show; a preset that has been deleted gives way to the first one, as it does when it is imposed. */
  get #facts(): JobFacts | null {
    const { job, layout, detail, impose } = this.view;
    const preset = detail?.preset ?? impose.presets[0];
    if (!job || !preset) return null;
    const saddleSheets = layout?.method === 'saddle' ? (job.result?.stats.sheets ?? null) : null;
    return { job, preset, saddleSheets, creepUnsupported: impose.creepUnsupported() };
  }

  #blocksOf(facts: JobFacts): (Markup | false)[] {
    const { job } = facts;
    const { layout, impose } = this.view;
    const preset = this.view.detail?.preset ?? null;
    const { warnings = [], stops = [], stats = {} } = job.result ?? {};
    const isStopped = job.status === 'stopped';
    const stop = isStopped && stopCard(stops, layout, this.#choices);
    const output = !isStopped && outputBlock(job, preset);
    if (this.panel) return [output];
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
      !stops.length && Boolean(stats.faces) && resultNumbers(stats),
      ...warnings.filter(isSizeWarning).map((warning) => sizeCard(job, warning, impose.presets)),
      ...warningCards(job, shown, impose.presets),
      !['running', 'failed'].includes(job.status) && ownRows(facts),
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

  async #openPanel(kind: OwnKind, switchOn = false): Promise<void> {
    await this.#closing; // Else the new panel would take what the last one had for what the job has.
    const facts = this.#facts;
    if (!facts || this.panel) return;
    const { id } = facts.job;
    const send = (overrides: JobPatch['overrides'] & object) => this.#do(() => this.update({ overrides }, id));
    this.panel = new OwnPanel(kind, facts, { switchOn, send });
    this.render();
    this.panel.element.querySelector<HTMLElement>('input')?.focus({ preventScroll: true });
  }

  #dropPanel(): void {
    this.panel?.drop();
    this.panel = null;
  }

  async #changeOwn(change: (facts: JobFacts) => JobPatch['overrides'] & object): Promise<void> {
    const facts = this.#facts;
    if (facts) await this.update({ overrides: change(facts) });
  }

  /** A window above the page takes Escape first. */
  #pressed(event: KeyboardEvent): void {
    const isMine = event.key === 'Escape' && !event.defaultPrevented && !event.isComposing;
    if (!isMine || !this.panel?.element.checkVisibility()) return;
    event.preventDefault();
    void this.closePanel({ keep: false });
  }

  async #do(action: () => unknown): Promise<void> {
    try {
      await action();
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
  if (control?.id) return `#${control.id}`;
  if (!(control instanceof HTMLElement) || !control.dataset['does']) return null;
  return Object.entries(control.dataset)
    .map(([name, value = '']) => `[data-${name}="${CSS.escape(value)}"]`)
    .join('');
}
