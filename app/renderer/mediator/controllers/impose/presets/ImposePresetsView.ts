/*
 * Runs the editor for presets: a list, a form and a sample, all showing one draft. Input goes from
 * the form into `#draft` through `takePresetField` or `#change`, then `#noteChange` marks it as
 * unsaved and has the sample made again. Saving, duplicating and deleting go to the main process;
 * after that the mediator's state is refreshed before anything is drawn from it. `build` has to
 * run before `show`, which opens the default preset if there is no draft or its preset is gone.
 */
import { baseDefaults, type ImposePreset, PAPER_SIZES } from '../../../../../shared/impose/preset.ts';
import { type PresetError, validatePreset } from '../../../../../shared/impose/presetErrors.ts';
import { getCurrentLanguage, t } from '../../../../i18nRenderer.ts';
import { confirm } from '../../../../widgets/confirm.ts';
import { element } from '../../../../widgets/element.ts';
import { build, html } from '../../../../widgets/markup.ts';
import { redraw } from '../../../../widgets/redraw.ts';
import { showNotice } from '../../../../widgets/toast.ts';
import { letFolderBeChosen } from '../../common/folderButton.ts';
import { CreepLine } from '../CreepLine.ts';
import type { ImposeMediator } from '../ImposeMediator.ts';
import type { ImposeTab } from '../ImposeTab.ts';
import { errorsText } from '../imposeText/errors.ts';
import { PresetSample } from './PresetSample.ts';
import { fieldId, fillPresetFields, takePresetField } from './presetFields.ts';
import { presetForm, REDRAWING } from './presetForm.ts';
import { labelOf, presetList } from './presetList.ts';

const SAVE_FAILED: PresetError = { code: 'saveFailed' };

/** The presets tab. What is being edited stays until it is saved or given up, wherever the user goes meanwhile. */
export class ImposePresetsView implements ImposeTab {
  readonly impose: ImposeMediator;
  /** A copy of the preset as the fields hold it. Without an id it is new. */
  #draft: ImposePreset | null = null;
  /**
   * Set by every noted change and for a new preset, cleared by `#edit`. `#mayLeave` relies on it.
   */
  #isDirty = false;
  /** Of the last attempt to save it. */
  #errors: readonly PresetError[] = [];
  /**
   * The sample gets a function, not the draft itself, because `#edit` puts another object in its
   * place.
   */
  readonly #sample = new PresetSample(() => this.#draft);
  #list!: HTMLElement;
  #form!: HTMLElement;

  constructor(impose: ImposeMediator) {
    this.impose = impose;
  }

  build(): HTMLElement {
    const pane = build(html`<div class="imp-pane imp-presets"></div>`);
    this.#list = build(html`<div class="imp-col imp-listcol"></div>`);
    this.#form = build(html`<div class="imp-col imp-formcol"></div>`);
    pane.append(this.#list, this.#form, this.#sample.build());
    // The listeners sit on the columns, which stay while their content is drawn anew, so they are
    // attached once per build.
    this.#list.addEventListener('click', ({ target }) => {
      const id = (target as Element).closest<HTMLElement>('[data-preset]')?.dataset['preset'];
      // Compared with undefined because an empty id is a valid answer: it goes on to `#open`,
      // which begins a new preset if none is found.
      if (id !== undefined) void this.#choose(id);
    });
    this.#form.addEventListener('input', ({ target }) => this.#take(target as HTMLInputElement));
    this.#form.addEventListener('click', ({ target }) => this.#click(target as Element));
    return pane;
  }

  show(): void {
    if (this.impose.presets.length === 0) return; // They are being read: the tab is shown once more then.
    // A draft without an id was never saved, so its absence from the list is no reason to drop it.
    if (!this.#draft || (this.#draft.id && !this.impose.presetById(this.#draft.id))) {
      this.#open(this.impose.defaultId);
    } else {
      this.#render();
      this.#sample.start();
    }
  }

  hide(): void {
    this.#sample.stop();
  }

  respondToMissingCreep(): void {
    if (this.#draft) this.#renderForm();
  }

  async #choose(id: string): Promise<void> {
    // A click on the preset that is already open does nothing; otherwise it would ask about
    // unsaved changes and load the stored state again.
    const isOpen = id && id === this.#draft?.id;
    if (!isOpen && (await this.#mayLeave())) this.#open(id);
  }

  async #mayLeave(): Promise<boolean> {
    if (!this.#isDirty) return true;
    return confirm({
      id: 'presetUnsaved',
      facts: html`${t('impose.preset.dirtyTitle')}`,
      message: t('impose.preset.dirtyBody'),
      yes: t('impose.preset.discard'),
      no: t('impose.cancel'),
      danger: true,
    });
  }

  /** Without a preset of that id, a new one begins. */
  #open(id: string | null): void {
    const preset = this.impose.presetById(id);
    const language = getCurrentLanguage().slice(0, 2);
    this.#edit(preset ?? { ...baseDefaults(language), name: t('impose.preset.newName') });
    // Must follow `#edit`, which clears the mark. A new preset counts as unsaved from the start,
    // so leaving it asks first.
    this.#isDirty = !preset;
    this.#render();
    // Null returns to the sample book, while `start()` after saving or on coming back keeps the
    // user's file.
    this.#sample.start(null);
  }

  #edit(preset: ImposePreset): void {
    // The fields write straight into the draft. Without the copy, the mediator's preset would
    // change before it is saved.
    this.#draft = structuredClone(preset);
    this.#isDirty = false;
    this.#errors = [];
  }

  #render(): void {
    const { presets, defaultId } = this.impose;
    redraw(this.#list, presetList({ presets, defaultId, edited: this.#draft! }));
    this.#renderForm();
  }

  #renderForm(): void {
    const preset = this.#draft!;
    const errors = this.#errors;
    const isOnly = this.impose.presets.length <= 1;
    redraw(this.#form, presetForm({ preset, errors, isOnly, creepUnsupported: this.impose.creepUnsupported() }));
    // The order matters: the form comes out of `redraw` with empty fields, and the paper, the
    // folder button and the creep line all look for elements that this drawing has made.
    fillPresetFields(this.#form, preset, errors);
    this.#showPaper();
    letFolderBeChosen('presetBrowse', fieldId('output.folder'));
    if (preset.method === 'saddle') this.#addCreepLine(preset);
  }

  #addCreepLine({ saddle: { creep } }: ImposePreset): void {
    const line = new CreepLine(creep, { onChange: () => this.#noteChange() });
    line.setDisabled(!creep.enabled);
    line.setErrors(this.#errors.map(({ field }) => field));
    element('presetCreep').replaceChildren(line.element);
  }

  /** The size that the sheet has, whichever way it lies. */
  #showPaper(): void {
    const { w, h } = this.#draft!.sheet;
    // A sheet of 450 × 320 finds the paper 320 × 450 too. If none matches, the empty value selects
    // the custom entry.
    const paper = PAPER_SIZES.find((size) => (size.w === w && size.h === h) || (size.w === h && size.h === w));
    element<HTMLSelectElement>('presetPaper').value = paper?.key ?? '';
  }

  #take(field: HTMLInputElement): void {
    const preset = this.#draft!;
    if (field.id === 'presetPaper') {
      const paper = PAPER_SIZES.find(({ key }) => key === field.value);
      // The custom entry has no paper behind it, so choosing it leaves the sheet as it is.
      if (paper) this.#change({ sheet: { w: paper.w, h: paper.h } });
      return;
    }
    // The value is in the draft once this returns; what follows only brings the display into line.
    // Null means that the field is none of the preset's.
    const path = takePresetField(field, preset);
    if (!path) return;
    if (path === 'name') this.#showName(labelOf(preset.name));
    if (path.startsWith('sheet.')) this.#showPaper();
    if (REDRAWING.includes(path)) this.#renderForm();
    this.#noteChange();
  }

  /**
   * Alters just the selected entry of the list, so that it follows the typing without being drawn
   * anew.
   */
  #showName(name: string): void {
    const label = this.#list.querySelector<HTMLElement>('.sel .cut')!;
    label.textContent = name;
    label.title = name;
  }

  /** What is not typed shows in other fields, too. */
  #change(values: Partial<ImposePreset>): void {
    // Replaces whole top-level values: a new `sheet` needs both `w` and `h`, as nothing is merged
    // inside it.
    Object.assign(this.#draft!, values);
    this.#renderForm();
    this.#noteChange();
  }

  #noteChange(): void {
    this.#isDirty = true;
    this.#sample.refresh();
  }

  #click(target: Element): void {
    const { w, h } = this.#draft!.sheet;
    // A method tile has elements inside that may be what was hit, hence `closest`.
    const method = target.closest<HTMLElement>('[data-method]')?.dataset['method'];
    if (method) this.#change({ method: method as ImposePreset['method'] });
    else if (target.id === 'presetSwap') this.#change({ sheet: { w: h, h: w } });
    else if (target.id === 'presetSave') void this.#save();
    else if (target.id === 'presetDuplicate') void this.#duplicate();
    else if (target.id === 'presetDelete') void this.#remove();
  }

  async #save(): Promise<void> {
    this.#errors = validatePreset(this.#draft);
    if (this.#errors.length > 0) return this.#renderForm();
    this.#form.inert = true; // What is typed now would be gone when the saved preset is shown.
    // A call that fails altogether becomes null and is reported as a failed save below, with the
    // form usable again in either case.
    const answer = await window.qk.invoke('impose:presets:save', this.#draft).catch(() => null);
    this.#form.inert = false;
    if (!answer?.ok) {
      this.#errors = answer?.errors.length ? answer.errors : [SAVE_FAILED];
      return this.#renderForm();
    }
    // The answer becomes the new draft, which gives a new preset its id and clears the mark for
    // unsaved changes. The list is drawn only after the refresh, or it would show the old state.
    this.#edit(answer.preset);
    await this.impose.refreshState();
    this.#render();
    this.#sample.start();
    showNotice(t('impose.preset.saved'));
  }

  async #duplicate(): Promise<void> {
    if (!(await this.#mayLeave())) return;
    // Only the id is sent, so the copy cannot contain what is unsaved in the draft; that is why
    // `#mayLeave` is asked first.
    const answer = await window.qk.invoke('impose:presets:duplicate', this.#draft!.id);
    if (!answer?.ok) return;
    await this.impose.refreshState();
    this.#open(answer.preset.id);
  }

  async #remove(): Promise<void> {
    // Taken from the stored presets: the question names the preset as saved, not as it is being
    // typed, and a new one has nothing to delete.
    const preset = this.impose.presetById(this.#draft!.id);
    if (!preset) return;
    const isSure = await confirm({
      id: 'presetRemoval',
      facts: html`${t('impose.preset.deleteTitle')}`,
      message: t('impose.preset.deleteConfirm', { name: preset.name }),
      yes: t('impose.preset.deleteYes'),
      no: t('impose.cancel'),
      danger: true,
    });
    if (!isSure) return;
    const answer = await window.qk.invoke('impose:presets:delete', preset.id);
    if (!answer?.ok) return showNotice(errorsText(answer?.errors.length ? answer.errors : [SAVE_FAILED]));
    await this.impose.refreshState();
    // `defaultId` is read after the refresh, so it is the default that holds once the preset is
    // gone. Changes in the draft are dropped without a second question.
    this.#open(this.impose.defaultId);
  }
}
