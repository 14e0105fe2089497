import type { AutoFolder } from '../../../../../shared/impose/autoLink.ts';
import { type AutoSettings, normalizeAutoSettings } from '../../../../../shared/impose/autoRules.ts';
import type { ImposeAutoState } from '../../../../../shared/impose/imposeJobs.ts';
import { t } from '../../../../i18nRenderer.ts';
import { changeInPlace } from '../../../../widgets/changeInPlace.ts';
import { element, elementIfThere } from '../../../../widgets/element.ts';
import { readFields } from '../../../../widgets/formValues.ts';
import { build, html } from '../../../../widgets/markup.ts';
import { showNotice } from '../../../../widgets/toast.ts';
import { letFolderBeChosen } from '../../common/folderButton.ts';
import type { ImposeMediator } from '../ImposeMediator.ts';
import type { ImposeTab } from '../ImposeTab.ts';
import { AUTO_FIELDS, rulesSection, settingsSection, statusSection } from './autoSections.ts';
import { mayBeWatched } from './watchedFolder.ts';

const REFRESH_MS = 3000;
/** The watcher makes the folders of the kinds on its first rounds. */
const AFTER_SAVE_MS = 1500;

/**
 * The auto-link tab: which folder is watched, and what is done with the books that come there. As long as it is on the
 * screen its status follows the folders; the fields are the user's, from one opening of the tab to the next.
 */
export class ImposeAutoView implements ImposeTab {
  readonly impose: ImposeMediator;
  #column!: HTMLElement;
  #timer: ReturnType<typeof setInterval> | undefined;
  /** The question for the state that is out: the folder may be on a slow network. */
  #question: symbol | null = null;

  constructor(impose: ImposeMediator) {
    this.impose = impose;
  }

  build(): HTMLElement {
    const pane = build(html`<div class="imp-pane imp-autopane"><div class="imp-col"></div></div>`);
    this.#column = pane.querySelector('.imp-col')!;
    this.#column.addEventListener('click', ({ target }) => {
      const kind = (target as Element).closest<HTMLElement>('[data-open]')?.dataset['open'];
      if (kind) void window.qk.invoke('impose:auto:openFolder', kind as Exclude<AutoFolder, 'done'>);
    });
    return pane;
  }

  show(): void {
    this.hide();
    this.#timer = setInterval(() => void this.#refresh(), REFRESH_MS);
    void this.#refresh();
  }

  /** The fields go, too: those of the next opening would replace what is typed into them before. */
  hide(): void {
    clearInterval(this.#timer);
    this.#question = null;
    this.#column.replaceChildren();
  }

  async #refresh(): Promise<void> {
    if (this.#question) return;
    const question = Symbol();
    this.#question = question;
    const state = await window.qk.invoke('impose:auto:state').catch(() => null); // The next round asks again.
    if (this.#question !== question) return;
    this.#question = null;
    if (!state) return;
    const status = elementIfThere('imposeAutoStatus');
    if (status)
      changeInPlace(status, status.cloneNode(true) as Element, build(statusSection(state, this.impose.presets)));
    else this.#draw(state);
  }

  #draw(state: ImposeAutoState): void {
    const sections = html`${settingsSection(state)}${statusSection(state, this.impose.presets)}${rulesSection()}`;
    this.#column.innerHTML = html`<div class="imp-form">${sections}</div>`.text;
    letFolderBeChosen('imposeAutoBrowse', AUTO_FIELDS.folder);
    letFolderBeChosen('imposeAutoBrowseSingle', AUTO_FIELDS.singleFolder);
    element('imposeAutoSettings').addEventListener('input', () => {
      element('imposeAutoUnsaved').hidden = false;
    });
    element('imposeAutoSave').addEventListener('click', () => void this.#save(state.intakeFolder));
  }

  async #save(intakeFolder: string): Promise<void> {
    const settings = normalizeAutoSettings(readFields(AUTO_FIELDS));
    const folder = settings.folder || intakeFolder;
    if (settings.watch && !folder) return showNotice(t('impose.auto.needFolder'));

    const form = element('imposeAutoSettings');
    form.inert = true; // What is typed now would be gone when the saved settings are shown.
    try {
      if (settings.watch && !(await mayBeWatched(folder))) return;
      await this.#store(settings);
    } finally {
      form.inert = false;
    }
  }

  async #store(settings: AutoSettings): Promise<void> {
    const answer = await window.qk.invoke('impose:auto:save', settings).catch(() => null);
    if (!answer?.ok) return showNotice(t('impose.auto.saveFailed'));
    this.#question = null; // Its answer may be from before.
    this.#draw(answer);
    showNotice(t('impose.auto.saved'));
    setTimeout(() => {
      if (this.impose.tab === 'auto') void this.#refresh();
    }, AFTER_SAVE_MS);
  }
}
