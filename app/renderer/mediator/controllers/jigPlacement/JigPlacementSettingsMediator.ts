/*
 * Lets the user set the hot folder and the output folder in one dialog, though they are kept in
 * two separate records. Loading merges both records into the form, and saving splits the form into
 * both again. The same field ids tie together the inputs, the browse buttons, the filling and the
 * reading.
 */
import { type TextKey, t } from '../../../i18nRenderer.ts';
import { Dialog } from '../../../widgets/Dialog.ts';
import { pathField, row } from '../../../widgets/form.ts';
import { type FieldIds, fillFields, readFields } from '../../../widgets/formValues.ts';
import { html } from '../../../widgets/markup.ts';
import { showToast } from '../../../widgets/toast.ts';
import { letFolderBeChosen } from '../common/folderButton.ts';
import { SettingsWindowMediator } from '../common/SettingsWindowMediator.ts';
import { loadIfReadable, loadRecord } from '../common/settingsWindow.ts';

const FIELD_IDS: FieldIds<{ hotFolderPath: string; outputPath: string }> = {
  hotFolderPath: 'jstgHotfolder',
  outputPath: 'jstgOutputPath',
};

/** The folders of jig placement. */
export class JigPlacementSettingsMediator extends SettingsWindowMediator {
  protected override build(): Dialog {
    const browse = t('jigSettings.browsePath');
    const path = (id: string, button: string, label: TextKey, placeholder: TextKey) =>
      row(t(label), pathField(id, { id: button, label: browse }, t(placeholder)), id);
    const dialog = new Dialog({
      id: 'jigSettingsModal',
      title: t('jigSettings.title'),
      body: html`<div class="form">
        ${path(FIELD_IDS.hotFolderPath, 'jstgBrowseHotfolder', 'jigSettings.hotfolderPath', 'jigSettings.hotfolderPlaceholder')}
        ${path(FIELD_IDS.outputPath, 'jstgBrowseOutput', 'jigSettings.outputPath', 'jigSettings.outputPlaceholder')}
      </div>`,
      buttons: html`
        <button type="button" class="btn" data-close>${t('jigSettings.cancel')}</button>
        <button type="button" class="btn primary" id="jstgSave">${t('jigSettings.save')}</button>`,
    });
    // The lookup by id needs the button in the document, so it comes after the dialog is
    // constructed.
    document.getElementById('jstgSave')!.addEventListener('click', () => void this._save());
    letFolderBeChosen('jstgBrowseHotfolder', FIELD_IDS.hotFolderPath);
    letFolderBeChosen('jstgBrowseOutput', FIELD_IDS.outputPath);
    return dialog;
  }

  override async _loadSettings(): Promise<void> {
    try {
      // Both records are read before any field is filled: if either read throws, neither path is
      // shown.
      const hotFolderPath = (await loadIfReadable('hotfolder-jig'))?.hotFolderPath;
      const outputPath = (await loadRecord('jig_placement_options'))?.['outputPath'] as string | undefined;
      // A path that is missing or empty leaves its key out: with only an output path saved, the
      // object is `{ outputPath }`.
      fillFields(FIELD_IDS, { ...(hotFolderPath && { hotFolderPath }), ...(outputPath && { outputPath }) });
    } catch (error) {
      console.warn('[Jig settings] The saved settings could not be read:', error);
    }
  }

  async _save(): Promise<void> {
    const form = readFields(FIELD_IDS);
    const [hotFolderPath, outputPath] = [form.hotFolderPath.trim(), form.outputPath.trim()];
    // Checked after trimming, so a path of spaces counts as empty; one missing path is enough to
    // keep both records from being saved.
    if (!hotFolderPath || !outputPath) {
      showToast(t('jigSettings.hotfolderRequired'), 'error');
      return;
    }
    const savedAt = new Date().toISOString();
    try {
      // Both records go into one call and share one time. It is awaited because a failure must
      // leave the dialog open, with the typed paths still in it.
      await this.save({
        'hotfolder-jig': { type: 'hotfolder-jig', hotFolderPath, enabled: true, autoStart: true, savedAt },
        jig_placement_options: { type: 'jig_placement_options', outputPath, savedAt },
      });
    } catch (error) {
      console.error('[Jig settings] The settings were not saved:', error);
      showToast(t('jigSettings.saveFailed'), 'error');
      return;
    }
    this.close();
    showToast(t('jigSettings.saved'));
  }
}
