/*
 * Moves the settings of free-form nesting between two stored records, the hot folder and the
 * nesting options, and the fields of one dialog. `build` makes the dialog and its parts,
 * `_loadSettings` reads the records and `#show` puts them into the fields. `_save` goes the other
 * way: it reads the fields, lets `#isComplete` refuse them, and turns the rest into records.
 * Between the two the page itself holds what was typed; `#loaded` only keeps the options read
 * last, which the next save builds on.
 */
import type { HotFolderSetting, NestingOptionsRecord, Rgb } from '../../../../shared/settingsRecords.ts';
import { t } from '../../../i18nRenderer.ts';
import { Dialog } from '../../../widgets/Dialog.ts';
import { element } from '../../../widgets/element.ts';
import { fillFields, readFields } from '../../../widgets/formValues.ts';
import { html } from '../../../widgets/markup.ts';
import { showMessage } from '../../../widgets/message.ts';
import { letFolderBeChosen } from '../common/folderButton.ts';
import { NameListEditor } from '../common/NameListEditor.ts';
import { OutputProfileWidget } from '../common/OutputProfileWidget.ts';
import { cutlineNamesOf, layersOf } from '../common/outputLayers.ts';
import { NO_PROFILE } from '../common/profileChoice.ts';
import { SettingsWindowMediator } from '../common/SettingsWindowMediator.ts';
import { SizeChoice } from '../common/SizeChoice.ts';
import { loadIfReadable, loadRecord, notify } from '../common/settingsWindow.ts';
import { cutProblem, isSameColour, readCutOptions } from './cutOptions.ts';
import { showDependentFields } from './dependentFields.ts';
import { formOf, hotFolderRecordOf, type NestingForm, nestingRecordOf } from './nestingForm.ts';
import { FIELD_IDS, SHEET_SIZES, settingsPages } from './settingsPages.ts';

/**
 * The keys are values of the preset list. A value without an entry, such as 'custom', leaves the
 * colour fields as they are.
 */
const CUT_RGB_PRESETS: Readonly<Record<string, Rgb>> = {
  red: { r: 255, g: 0, b: 0 },
  blue: { r: 0, g: 0, b: 255 },
  green: { r: 0, g: 255, b: 0 },
};

/** What the window is made of besides its fields; a change of language builds all of it anew. */
interface WindowParts {
  readonly sizes: SizeChoice;
  readonly profile: OutputProfileWidget;
  readonly cutlineNames: NameListEditor;
  readonly outputLayers: NameListEditor;
}

/** The settings of free-form nesting: folders, sheet, marks, cut lines, layers, and quantities in file names. */
export class SettingsMediator extends SettingsWindowMediator {
  /**
   * Set at the end of `build`, so nothing that reads it may run before the dialog has been built.
   */
  #parts!: WindowParts;
  /** The options as they were read last: some of their fields are only carried on. */
  #loaded: NestingOptionsRecord | null = null;

  override init(): void {
    super.init();
    // Reads `#parts`, so it has to come after `super.init()`.
    void this.#parts.profile.refresh(false);
  }

  protected override whenOpened(): void {
    void this.#parts.profile.onOpen();
  }

  override async _loadSettings(): Promise<void> {
    // All reading comes before `#loaded` and the fields change: when a step throws, both stay as
    // they were and only a warning is logged.
    try {
      const hotFolder = await loadIfReadable('hotfolder');
      const options = await loadRecord('nesting_options');
      await this.#parts.sizes.addStoredSizes();
      this.#loaded = options;
      this.#show(hotFolder, options);
    } catch (error) {
      console.warn('[Nesting settings] The saved settings could not be read:', error);
    }
  }

  /** Stores both records; when something is missing or wrong, it says so and stores nothing. */
  async _save(): Promise<void> {
    const form = readFields(FIELD_IDS);
    if (!this.#isComplete(form)) return;
    const { profile, cutlineNames, outputLayers } = this.#parts;
    const options = nestingRecordOf(
      form,
      { cutlineNames: cutlineNames.rows.map(({ name }) => name), layers: outputLayers.rows },
      this.#loaded,
      profile.valuesForSave(this.#loaded),
      t('settings.layerCutline'),
    );
    // The two mark fields are filled again from the finished record, so that they show what goes
    // into it and not what was typed. This comes before the saving, so they change even when the
    // saving fails.
    const { registerMark, registerMark2 } = formOf(null, options);
    fillFields(FIELD_IDS, { registerMark, registerMark2 });
    // Only a successful save goes on: then the new settings are announced and the queued parts are
    // asked for again.
    if (!(await this.saveAll({ hotfolder: hotFolderRecordOf(form), nesting_options: options }, 'settings'))) return;
    this.parent.notification('HotfolderSettingsSaved', { key: 'hotfolder' });
    this.tellApplication('HOTFOLDER.GET_QUEUED_LIST', { receive: 'HOTFOLDER.RECEIVE_QUEUED_LIST' });
  }

  /**
   * The order counts. The profile widget goes into the markup of the pages, `bind` and the lookups
   * by id need the finished dialog, and `#show` comes last because it reads `#parts`.
   */
  protected override build(): Dialog {
    const profile = new OutputProfileWidget({
      product: 'keyring',
      idPrefix: 'stgIcc',
      hint: t('settings.iccHintKeyring'),
      statusMissing: 'settings.iccStatusMissingKeyring',
      statusChanged: 'settings.iccStatusChanged',
      onEmptyChange: showDependentFields,
    });
    const dialog = new Dialog({
      id: 'settingsModal',
      title: t('settings.title'),
      body: settingsPages(profile),
      buttons: html`
        <button type="button" class="btn" data-close>${t('settings.cancel')}</button>
        <button type="button" class="btn primary" id="stgSave">${t('settings.save')}</button>`,
    });
    profile.bind();
    const refresh = () => showDependentFields(profile.empty);
    // Choosing 'blue' writes 0, 0 and 255. The same event then bubbles up to the dialog, where
    // `refresh` finds the new colour already in the fields.
    element('stgCutRgbPreset').addEventListener('change', ({ target }) => {
      const colour = CUT_RGB_PRESETS[(target as HTMLSelectElement).value];
      if (colour) fillFields(FIELD_IDS, { cutR: `${colour.r}`, cutG: `${colour.g}`, cutB: `${colour.b}` });
    });
    // Heard on the dialog, so its fields need no listeners of their own. `refresh` asks for
    // `profile.empty` each time, because the list of profiles can change while the window lives.
    for (const type of ['input', 'change']) dialog.element.addEventListener(type, refresh);
    element('stgSave').addEventListener('click', () => void this._save());
    letFolderBeChosen('stgBrowseHotfolder', 'stgHotfolder');
    letFolderBeChosen('stgBrowseOutput', 'stgOutputPath');
    this.#parts = {
      profile,
      sizes: new SizeChoice(SHEET_SIZES),
      cutlineNames: new NameListEditor(element('stgCutlineList'), {
        placeholder: t('settings.cutlinePlaceholder'),
        keepsOne: true,
      }),
      outputLayers: new NameListEditor(element('stgOutputLayerList')),
    };
    // Without records, so that the form is filled before the stored settings have been read.
    this.#show(null, null);
    return dialog;
  }

  #show(hotFolder: HotFolderSetting | null, options: NestingOptionsRecord | null): void {
    const { sizes, profile, cutlineNames, outputLayers } = this.#parts;
    const form = formOf(hotFolder, options);
    fillFields(FIELD_IDS, form);
    sizes.select(form.width ?? '', form.height ?? '');
    // Worked out from the colour fields, so they must have been filled before.
    element<HTMLSelectElement>('stgCutRgbPreset').value = presetOf(readCutOptions(readFields(FIELD_IDS)).rgb);
    cutlineNames.show(cutlineNamesOf(options).map((name) => ({ name, fixed: false })));
    const others = [t('settings.layerFront'), t('settings.layerBack'), t('settings.layerWhite')];
    outputLayers.show(layersOf(options, { cutline: t('settings.layerCutline'), others }));
    // Values set by code raise no input event, so the dependent fields are brought up to date by
    // hand.
    showDependentFields(profile.empty);
  }

  /** Tells the user what keeps the form from being saved, at the field where it can be mended. */
  #isComplete(form: NestingForm): boolean {
    // Folders, laser options and profile are checked in this order, and the first failure ends the
    // check: the user gets one message at a time.
    const { profile } = this.#parts;
    // Blanks alone count as missing. When both paths are missing, the hot folder is named first.
    const missing = (['hotFolderPath', 'outputPath'] as const).find((name) => !form[name].trim());
    if (missing) {
      notify(t('settings.hotfolderAndOutputRequired'), 'error');
      // The tab comes forward before the focus is set, because a field that is not displayed
      // cannot take it.
      this.dialog.showTab('basic');
      element(FIELD_IDS[missing]).focus();
      return false;
    }
    // Null in any cut mode but 'qk', so a wrong colour in the locked group does not keep the other
    // settings from being saved.
    const problem = cutProblem(readCutOptions(form));
    if (problem) {
      this.dialog.showTab('cutline');
      element(FIELD_IDS[problem.field]).focus();
      showAlert(t(problem.text));
      return false;
    }
    // The mode can still be 'qk' without a profile: an empty list locks that choice but does not
    // take it back.
    if (form.cutMode === 'qk' && (profile.empty || profile.selectedValue() === NO_PROFILE)) {
      showAlert(t('settings.iccRequiredForQk'));
      return false;
    }
    return true;
  }
}

/**
 * 255, 0, 0 gives 'red'; 254, 0, 0 matches no preset and gives 'custom', and so does an invalid
 * colour, which arrives as null.
 */
function presetOf(colour: Rgb | null): string {
  const found = Object.entries(CUT_RGB_PRESETS).find(([, preset]) => colour && isSameColour(preset, colour));
  return found?.[0] ?? 'custom';
}

/** A message above the settings window. */
function showAlert(text: string): void {
  const [title, button] = [t('settings.title'), t('settings.confirm')];
  showMessage({ id: 'stgAlertPopup', title, text, button, layer: '--z-alert' });
}
