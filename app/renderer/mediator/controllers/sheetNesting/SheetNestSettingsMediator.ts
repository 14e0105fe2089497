/*
 * Runs the settings window of sheet nesting, whose one form is stored as two records: the hot
 * folder and the nesting options. Loading joins both records into form values, and saving splits
 * the form again. Nothing is stored until both folders are given. After each load and each change
 * in the dialog, the groups for register marks and white ink are shown or hidden to match their
 * switches.
 */
import { t } from '../../../i18nRenderer.ts';
import { Dialog } from '../../../widgets/Dialog.ts';
import { element } from '../../../widgets/element.ts';
import { fillFields, readFields } from '../../../widgets/formValues.ts';
import { html } from '../../../widgets/markup.ts';
import { showToast } from '../../../widgets/toast.ts';
import { letFolderBeChosen } from '../common/folderButton.ts';
import { SettingsWindowMediator } from '../common/SettingsWindowMediator.ts';
import { loadIfReadable, loadRecord, whyNotSaved } from '../common/settingsWindow.ts';
import { formOf, hotFolderRecordOf, sheetRecordOf } from './sheetForm.ts';
import { FIELD_IDS, sheetSettingsPages } from './sheetSettingsPages.ts';

/** The settings of sheet nesting: folders, sheet and distances, register marks with their white ink. */
export class SheetNestSettingsMediator extends SettingsWindowMediator {
  protected override build(): Dialog {
    const dialog = new Dialog({
      id: 'sheetSettingsModal',
      title: t('sheetSettings.title'),
      body: sheetSettingsPages(),
      buttons: html`
        <button type="button" class="btn" data-close>${t('sheetSettings.cancel')}</button>
        <button type="button" class="btn primary" id="sstgSave">${t('sheetSettings.save')}</button>`,
    });
    // Presets the overprint switch in the new dialog; _loadSettings fills the form afterwards.
    fillFields(FIELD_IDS, { whiteUnderOverprint: true });
    // Change events bubble, so one listener on the dialog covers all its fields.
    dialog.element.addEventListener('change', showDependentFields);
    element('sstgSave').addEventListener('click', () => void this._save());
    letFolderBeChosen('sstgBrowseHotfolder', FIELD_IDS.hotFolderPath);
    letFolderBeChosen('sstgBrowseOutput', FIELD_IDS.outputPath);
    return dialog;
  }

  override async _loadSettings(): Promise<void> {
    try {
      fillFields(FIELD_IDS, formOf(await loadIfReadable('hotfolder-sheet'), await loadRecord('sheet_nesting_options')));
    } catch (error) {
      console.warn('[Sheet settings] The saved settings could not be read:', error);
    }
    // Stands after the catch so that the groups match the switches even when loading has failed.
    showDependentFields();
  }

  /** Stores both records; without both folders it says so and stores nothing. */
  async _save(): Promise<void> {
    const form = readFields(FIELD_IDS);
    const hotFolder = hotFolderRecordOf(form);
    const options = sheetRecordOf(form);
    // Holds the id of the browse button to focus, or a falsy value when both folders are there. If
    // both are missing, the hot folder comes first.
    const missing = (!hotFolder.hotFolderPath && 'sstgBrowseHotfolder') || (!options.outputPath && 'sstgBrowseOutput');
    if (missing) {
      showToast(t('sheetSettings.hotfolderRequired'), 'error');
      // The tab has to be shown before the focus is set, because an element that is hidden can't
      // take it.
      this.dialog.showTab('basic');
      element(missing).focus();
      return;
    }
    try {
      await this.save({ 'hotfolder-sheet': hotFolder, sheet_nesting_options: options });
    } catch (error) {
      showToast(whyNotSaved(error, t('sheetSettings.saveFailed')), 'error');
      // The window stays open after a failed save, so the input is not lost.
      return;
    }
    this.close();
    showToast(t('sheetSettings.saved'));
    // One key stands for both records: SheetNestThumbMediator packs again when it hears
    // "hotfolder-sheet", also if only the sheet size has changed.
    this.parent.notification('HotfolderSettingsSaved', { key: 'hotfolder-sheet' });
  }
}

function showDependentFields(): void {
  const { registerMarkEnabled, whiteUnderEnabled } = readFields(FIELD_IDS);
  element('sstgRegisterMarkGroup').hidden = !registerMarkEnabled;
  element('sstgWhiteUnderGroup').hidden = !whiteUnderEnabled;
}
