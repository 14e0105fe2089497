/*
 * Shows the hot stamp settings in a dialog and saves them. IDS ties the steps together: build
 * draws the inputs under these ids, _loadSettings fills them from the record, and #save reads them
 * back.
 */
import { formContent, parsedForm } from '../../../../shared/settings/fields.ts';
import { t } from '../../../i18nRenderer.ts';
import { Dialog } from '../../../widgets/Dialog.ts';
import { element } from '../../../widgets/element.ts';
import { fillFields, readFields } from '../../../widgets/formValues.ts';
import { html } from '../../../widgets/markup.ts';
import { fieldIds, fieldsAt } from '../../../widgets/settingsFields.ts';
import { SettingsWindowMediator } from '../common/SettingsWindowMediator.ts';
import { loadRecord, saveRecord } from '../common/settingsWindow.ts';
import { hotStampFields } from './settings.ts';

const IDS = fieldIds(hotStampFields, 'hotStamp');

export class HotStampSettingsMediator extends SettingsWindowMediator {
  protected override build(): Dialog {
    const dialog = new Dialog({
      id: 'hotStampModal',
      title: t('settings.title'),
      body: html`<div class="form">${fieldsAt('all', hotStampFields, IDS)}</div>`,
      buttons: html`<button type="button" class="btn primary" id="hotStampSave">${t('settings.save')}</button>`,
    });
    element('hotStampSave').addEventListener('click', () => void this.#save());
    return dialog;
  }

  override async _loadSettings(): Promise<void> {
    fillFields(IDS, formContent(hotStampFields, await loadRecord('hot_stamp')));
  }

  async #save(): Promise<void> {
    // Awaited before anything else, so that a save that fails leaves the window open with what was
    // typed.
    await saveRecord('hot_stamp', { type: 'hot_stamp', ...parsedForm(hotStampFields, readFields(IDS)) });
    this.close();
    // The screen reads the stored record rather than taking values from here, so it can be drawn
    // only after the save.
    await this.screens.hotStampMediator.draw();
  }
}
