import type { ImposeJobSummary, ImposeStatus } from '../../../../../shared/impose/imposeJobs.ts';
import { t } from '../../../../i18nRenderer.ts';
import { build, html, Markup } from '../../../../widgets/markup.ts';
import { putInOrder } from '../../../../widgets/putInOrder.ts';
import { autoKindName, sourceName, statusBadge } from '../imposeText/jobs.ts';
import { chooseFiles } from './addFiles.ts';
import type { ImposeJobsView } from './ImposeJobsView.ts';

type Filter = 'all' | Extract<ImposeStatus, 'review' | 'stopped'>;

const JOB = '.imp-job';

/**
 * The left column of the jobs tab. It is drawn after every change of any job: rows that look the same stay where they
 * are, with the focus and the pointer on them.
 */
export class JobList {
  readonly view: ImposeJobsView;
  #filter: Filter = 'all';
  #column!: HTMLElement;
  /** As it was drawn last, */
  #dropBox = '';
  /** and the rows by the markup they were made of. */
  #rows = new Map<string, HTMLElement>();

  constructor(view: ImposeJobsView) {
    this.view = view;
  }

  build(): HTMLElement {
    this.#column = build(html`
      <div class="imp-col imp-listcol">
        <div class="imp-listhead">
          ${t('impose.jobs.title')} <span></span>
          <button type="button" class="imp-btn sm push" data-does="add">${t('impose.jobs.add')}</button>
        </div>
        <div class="imp-filters">
          <button type="button" class="imp-chip" data-filter="all"></button>
          <button type="button" class="imp-chip warn" data-filter="review"></button>
          <button type="button" class="imp-chip stop" data-filter="stopped"></button>
        </div>
        <div class="imp-dropbox"></div>
        <div class="imp-joblist"></div>
      </div>`);
    this.#rows.clear();
    this.#dropBox = '';
    this.#column.addEventListener('click', ({ target }) => this.#clicked(target as Element));
    this.#part('joblist').addEventListener('keydown', (event) => this.#keyPressed(event));
    return this.#column;
  }

  render(): void {
    const { jobs } = this.view.impose;
    const shown = jobs.filter(({ status }) => this.#filter === 'all' || status === this.#filter);
    this.#part('listhead').querySelector('span')!.textContent = String(jobs.length);
    this.#writeFilters(jobs);
    this.#drawDropBox(jobs.length === 0);
    this.#drawRows(shown);
    if (jobs.length > 0 && shown.length === 0)
      this.#part('joblist').innerHTML = html`<p class="hint">${t('impose.jobs.empty')}</p>`.text;
  }

  #writeFilters(jobs: readonly ImposeJobSummary[]): void {
    const countOf = (filter: Filter) => jobs.filter(({ status }) => status === filter).length;
    const texts: Readonly<Record<Filter, string>> = {
      all: t('impose.jobs.filterAll', { count: jobs.length }),
      review: t('impose.jobs.filterReview', { count: countOf('review') }),
      stopped: t('impose.jobs.filterStopped', { count: countOf('stopped') }),
    };
    for (const chip of this.#column.querySelectorAll<HTMLElement>('.imp-chip')) {
      const filter = chip.dataset['filter'] as Filter;
      chip.textContent = texts[filter];
      chip.classList.toggle('on', filter === this.#filter);
      chip.ariaPressed = String(filter === this.#filter);
    }
  }

  #drawDropBox(isFirst: boolean): void {
    const box = dropBox(this.view.workPresetName, isFirst).text;
    if (box !== this.#dropBox) this.#part('dropbox').innerHTML = box;
    this.#dropBox = box;
  }

  #drawRows(jobs: readonly ImposeJobSummary[]): void {
    const list = this.#part('joblist');
    const focused = idOf(document.activeElement);
    const place = [...list.children].findIndex((row) => idOf(row) === focused);
    const texts = jobs.map((job) => jobRow(job).text);
    this.#rows = new Map(texts.map((text) => [text, this.#rows.get(text) ?? build(new Markup(text))]));
    putInOrder(list, [...this.#rows.values()]);

    const rows = [...this.#rows.values()];
    const entrance = rows.find((row) => idOf(row) === this.view.selectedId) ?? rows[0];
    for (const row of rows) {
      const isSelected = idOf(row) === this.view.selectedId;
      row.classList.toggle('sel', isSelected);
      row.ariaCurrent = String(isSelected);
      row.tabIndex = row === entrance ? 0 : -1;
    }
    // A row that was drawn anew under the user's hands, or the one that has taken its place.
    const heir = rows.find((row) => idOf(row) === focused) ?? rows[Math.min(place, rows.length - 1)];
    if (focused && !heir?.contains(document.activeElement)) heir?.focus({ preventScroll: true });
  }

  #clicked(target: Element): void {
    const filter = target.closest<HTMLElement>('[data-filter]')?.dataset['filter'];
    const row = target.closest<HTMLElement>(JOB);
    if (filter) {
      this.#filter = filter as Filter;
      this.render();
    } else if (target.closest('[data-does=add]')) {
      void chooseFiles(this.view);
    } else if (row) {
      void (target.closest('button') ? this.view.remove(idOf(row)) : this.view.select(idOf(row)));
    }
  }

  /** The list is one stop on the way of Tab; the arrows lead from job to job. */
  #keyPressed(event: KeyboardEvent): void {
    const { target, key } = event;
    if (!(target instanceof HTMLElement) || !target.matches(JOB)) return;
    const goals: Partial<Record<string, Element | null>> = {
      ArrowUp: target.previousElementSibling,
      ArrowDown: target.nextElementSibling,
    };
    if (key in goals) (goals[key] as HTMLElement | null)?.focus();
    else if (key === 'Enter' || key === ' ') void this.view.select(idOf(target));
    else if (key === 'Delete' && target.querySelector('button')) void this.view.remove(idOf(target));
    else return;
    event.preventDefault();
  }

  #part(name: string): HTMLElement {
    return this.#column.querySelector<HTMLElement>(`.imp-${name}`)!;
  }
}

const idOf = (element: Element | null) => element?.closest<HTMLElement>(JOB)?.dataset['id'] ?? '';

function dropBox(preset: string, isFirst: boolean): Markup {
  const name = t('impose.jobs.dropPreset', { name: preset });
  if (!isFirst)
    return html`<button type="button" class="imp-drop line" title="${name}" data-does="add">${t('impose.jobs.dropLine')}</button>`;
  return html`
    <div class="imp-drop big empty" data-does="add">
      <i class="ic ic-filein l"></i>
      <strong>${t('impose.jobs.drop')}</strong>
      <span>${name}</span>
      <button type="button" class="btn primary">${t('impose.jobs.dropPick')}</button>
    </div>`;
}

function jobRow(job: ImposeJobSummary): Markup {
  const { id, fileName, presetName, source, status, auto } = job;
  const kind = auto && autoKindName(auto.kind);
  const origin = `${auto?.copy ? t('impose.auto.copyShort', { kind }) : presetName} · ${sourceName(source)}`;
  const badge = statusBadge(job);
  const remove = t('impose.remove');
  return html`
    <div class="imp-job" data-id="${id}">
      <span class="line">
        ${auto && html`<span class="imp-tag auto" title="${kind}">${t('impose.auto.badge')}</span>`}
        <span class="cut" title="${fileName}">${fileName}</span>
      </span>
      <span class="cut sub" title="${origin}">${origin}</span>
      <span class="imp-badge ${badge.cls}">${badge.text}</span>
      ${
        status !== 'running' &&
        html`<button type="button" tabindex="-1" class="icon-btn sm sign ic-close imp-job-x" title="${remove}" aria-label="${remove}">×</button>`
      }
    </div>`;
}
