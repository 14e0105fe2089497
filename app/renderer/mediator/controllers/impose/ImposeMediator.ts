/*
 * Runs the imposition screen: it holds the presets, the jobs and the open tab that its views
 * share, and decides when a view shows or hides. The state arrives in two ways: refreshState asks
 * for all of it, and ImposeJobsChanged announces new job lists in between. The jobs view is told
 * of a new list together with the former one, except that an announcement to a closed screen is
 * only stored. init has to come before enter, as it builds the tabs and panes.
 */
import type { ImposeJobSummary } from '../../../../shared/impose/imposeJobs.ts';
import type { ImposePreset } from '../../../../shared/impose/preset.ts';
import type { Notifications } from '../../../../shared/mediator/events.ts';
import { t } from '../../../i18nRenderer.ts';
import { element } from '../../../widgets/element.ts';
import { closeManagerView } from '../../../widgets/managerView.ts';
import { build, html } from '../../../widgets/markup.ts';
import { ScreenMediator } from '../../ScreenMediator.ts';
import { logFeatureUsage } from '../../usage.ts';
import { ImposeAutoView } from './auto/ImposeAutoView.ts';
import type { ImposeTab } from './ImposeTab.ts';
import { ImposeJobsView } from './jobs/ImposeJobsView.ts';
import { ImposePresetsView } from './presets/ImposePresetsView.ts';

/**
 * Under this key the choice outlasts a restart; another key would lose what users have now.
 */
const WORK_PRESET_KEY = 'qk.impose.workPresetId';

export type ImposeTabId = 'jobs' | 'presets' | 'auto';

/** Booklet imposition: what its three tabs share, and the way from one to the other. */
export class ImposeMediator extends ScreenMediator {
  /** The screen is open. */
  active = false;
  tab: ImposeTabId = 'jobs';
  presets: ImposePreset[] = [];
  defaultId: string | null = null;
  /** Newest first. */
  jobs: ImposeJobSummary[] = [];

  /**
   * Has to stand before #tabs, whose initializer uses it. The views get this mediator before init
   * has run, so their constructors can't count on its elements.
   */
  readonly jobsView = new ImposeJobsView(this);
  readonly #tabs: Readonly<Record<ImposeTabId, ImposeTab>> = {
    jobs: this.jobsView,
    presets: new ImposePresetsView(this),
    auto: new ImposeAutoView(this),
  };
  /**
   * Counts the announced job lists, so that refreshState can tell whether one came while it
   * waited.
   */
  #announcedLists = 0;
  #workPresetId: string | null = null;
  /** Null as long as the engine has not answered. */
  #engineDoesCreep: boolean | null = null;

  override init(): void {
    this.#workPresetId = localStorage.getItem(WORK_PRESET_KEY);
    this.#build();
  }

  async enter(): Promise<void> {
    this.active = true;
    logFeatureUsage('impose_enter');
    this.notification('MenuChangedToImpose');
    closeManagerView();
    window.qk.send('qk:admin:close');
    element('imposeView').classList.add('show');
    // Not awaited, so that a slow engine doesn't hold up the jobs.
    void this.#askEngine();
    // Without an answer the tab shows what is known from before.
    await this.refreshState().catch((error: unknown) => console.warn('[Impose] The jobs could not be read:', error));
    // The user may have left during the wait, and then nothing may be shown. The tab is read only
    // now, so one chosen meanwhile counts.
    if (this.active) this.#tabs[this.tab].show();
  }

  leave(): void {
    this.active = false;
    this.#tabs[this.tab].hide?.();
    element('imposeView').classList.remove('show');
  }

  setTab(tab: ImposeTabId): void {
    if (tab === this.tab) return;
    // The old view is hidden while this.tab still names it; the new one is shown only after its
    // pane is marked as open.
    this.#tabs[this.tab].hide?.();
    this.tab = tab;
    this.#markTab();
    this.#tabs[tab].show();
  }

  presetById(id: string | null | undefined): ImposePreset | null {
    return this.presets.find((preset) => preset.id === id) ?? null;
  }

  /** The preset that new files get: that of the job last looked at. */
  get workPresetId(): string | null {
    // A remembered preset that has since been deleted falls through to the default, then to the
    // first in the list; null is left when there is none of these.
    return this.presetById(this.#workPresetId)?.id ?? this.defaultId ?? this.presets[0]?.id ?? null;
  }

  set workPresetId(id: string) {
    this.#workPresetId = id;
    localStorage.setItem(WORK_PRESET_KEY, id);
  }

  /** An engine that has not answered yet keeps nobody from anything. */
  creepUnsupported(): boolean {
    return this.#engineDoesCreep === false;
  }

  /** To be called after each action that changes jobs or presets. */
  async refreshState(): Promise<void> {
    // If this is 4 before the question and 5 after it, a list was announced meanwhile, and
    // this.jobs is kept over the answer's. Presets and default come from the answer either way.
    const lists = this.#announcedLists;
    const state = await window.qk.invoke('impose:state');
    if (!state) return;
    this.presets = state.presets;
    this.defaultId = state.defaultId;
    // A list that was announced meanwhile may be newer than the answer.
    await this.#takeJobs(lists === this.#announcedLists ? state.jobs : this.jobs);
  }

  async respondToImposeJobsChanged({ jobs }: Notifications['ImposeJobsChanged']): Promise<void> {
    // Counted even while the screen is closed, since a refresh may still be waiting.
    this.#announcedLists += 1;
    if (this.active) await this.#takeJobs(jobs);
    else this.jobs = jobs;
  }

  respondToLanguageChanged(): void {
    // The texts are part of the markup, so all of it is built again. Each view's build must
    // therefore bear being called repeatedly; tab, presets and jobs live in fields and survive.
    this.#build();
    if (this.active) this.#tabs[this.tab].show();
  }

  async #takeJobs(jobs: ImposeJobSummary[]): Promise<void> {
    // Kept so that the view can compare the two lists; this.jobs is already the new one when it is
    // called.
    const before = this.jobs;
    this.jobs = jobs;
    await this.jobsView.onJobsChanged(before);
  }

  async #askEngine(): Promise<void> {
    // Once the engine has answered yes or no, it isn't asked again.
    if (this.#engineDoesCreep !== null) return;
    const answer = await window.qk.invoke('impose:engine').catch(() => null); // The next time the screen opens, it is asked again.
    this.#engineDoesCreep = answer?.creep ?? null;
    // The tab may have been shown before the answer came, so the open one is told afterwards.
    if (this.active && this.creepUnsupported()) this.#tabs[this.tab].respondToMissingCreep?.();
  }

  #build(): void {
    const bar = build(html`
      <div class="imp-tabs" role="tablist">
        <button type="button" role="tab" class="imp-tab" data-tab="jobs">${t('impose.tab.jobs')}</button>
        <button type="button" role="tab" class="imp-tab" data-tab="presets">${t('impose.tab.presets')}</button>
        <button type="button" role="tab" class="imp-tab" data-tab="auto">${t('impose.tab.auto')}</button>
      </div>`);
    bar.addEventListener('click', ({ target }) => {
      // closest also finds the tab when the click hits something inside its button; a click beside
      // the buttons gives undefined and does nothing.
      const tab = (target as HTMLElement).closest<HTMLElement>('[data-tab]')?.dataset['tab'];
      if (tab) this.setTab(tab as ImposeTabId);
    });
    const panes = Object.entries(this.#tabs).map(([tab, view]) => {
      const pane = view.build();
      pane.role = 'tabpanel';
      // #markTab compares this name with this.tab to find the open pane.
      pane.dataset['pane'] = tab;
      return pane;
    });
    element('imposeView').replaceChildren(bar, ...panes);
    // The new elements don't carry the mark of the open tab yet.
    this.#markTab();
  }

  #markTab(): void {
    const view = element('imposeView');
    for (const button of view.querySelectorAll<HTMLElement>('.imp-tab')) {
      const isOpen = button.dataset['tab'] === this.tab;
      button.classList.toggle('on', isOpen);
      button.ariaSelected = String(isOpen);
    }
    for (const pane of view.querySelectorAll<HTMLElement>('[data-pane]'))
      pane.classList.toggle('on', pane.dataset['pane'] === this.tab);
  }
}
