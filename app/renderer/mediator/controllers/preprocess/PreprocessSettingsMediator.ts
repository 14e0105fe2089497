/*
 * Runs the settings window of Illustrator preprocessing: an output folder, two target layer names
 * and an editable list of output layers. The text fields pass through one table of element ids for
 * both filling and reading, while the layers live in a list editor of their own. That editor is
 * made while the dialog is built, so the dialog has to exist before settings are loaded or saved.
 * Loading mixes the stored record with a cut line name from the nesting options. Saving tidies the
 * input into one record and then announces it to the other mediators.
 */
import type { OutputLayer, PreprocessOptionsRecord } from '../../../../shared/settingsRecords.ts';
import { t } from '../../../i18nRenderer.ts';
import { Dialog } from '../../../widgets/Dialog.ts';
import { element } from '../../../widgets/element.ts';
import { divider, form, pathField, row, stack, textField } from '../../../widgets/form.ts';
import { type FieldIds, fillFields, readFields } from '../../../widgets/formValues.ts';
import { html } from '../../../widgets/markup.ts';
import { letFolderBeChosen } from '../common/folderButton.ts';
import { NameListEditor } from '../common/NameListEditor.ts';
import { layersOf } from '../common/outputLayers.ts';
import { SettingsWindowMediator } from '../common/SettingsWindowMediator.ts';
import { loadIfReadable, loadRecord } from '../common/settingsWindow.ts';

type PreprocessForm = Record<'outputPath' | 'layer1' | 'layer2', string>;

const FIELD_IDS: FieldIds<PreprocessForm> = {
  outputPath: 'preprocessOutputPath',
  layer1: 'preprocessLayer1',
  layer2: 'preprocessLayer2',
};

/** What Illustrator does with the files that it prepares: where they go, and which layers count. */
export class PreprocessSettingsMediator extends SettingsWindowMediator {
  /**
   * Assigned in build(), hence the "!": _loadSettings and _save both use it and would fail if the
   * dialog were not built yet.
   */
  #layers!: NameListEditor;

  override async _loadSettings(): Promise<void> {
    try {
      const stored = await loadRecord('preprocess_options');
      // The nesting options only supply the name of the cut line.
      const nesting = await loadIfReadable('nesting_options');
      // What the record leaves empty keeps what it shows.
      const given = Object.keys(FIELD_IDS).flatMap((name) => (stored?.[name] ? [[name, stored[name]]] : []));
      // Fields without a stored value are left out of the object altogether instead of being
      // passed as empty strings. A record with only layer1 set to "Cut" therefore fills that one
      // field.
      fillFields(FIELD_IDS, Object.fromEntries(given));
      const others = (['layerFront', 'layerBack', 'layerWhite'] as const).map((name) =>
        t(`preprocessSettings.${name}`),
      );
      // A first visit without any record gives an empty layer list and an empty cut line name, so
      // layersOf always gets both values.
      const options = { layers: stored?.layers ?? [], cutline1: nesting?.cutline1 ?? '' };
      this.#layers.show(layersOf(options, { cutline: t('preprocessSettings.layerCutline'), others }));
    } catch (error) {
      console.warn('[Preprocess settings] The saved settings could not be read:', error);
    }
  }

  async _save(): Promise<void> {
    const preprocess_options = preprocessRecordOf(readFields(FIELD_IDS), this.#layers.rows);
    // Without a successful save the announcement is skipped, so listeners don't react to settings
    // that were not stored.
    if (!(await this.saveAll({ preprocess_options }, 'preprocessSettings'))) return;
    this.parent.notification('HotfolderSettingsSaved', { key: 'preprocess_options' });
  }

  protected override build(): Dialog {
    const browse = { id: 'preprocessBrowse', label: t('preprocessSettings.browsePath') };
    // The label wraps its input, which ties the two together without a "for" attribute.
    const layerField = (name: 'layer1' | 'layer2') => html`
      <label class="line">
        <span class="layer-number">${t(`preprocessSettings.${name}`)}</span>
        ${textField(FIELD_IDS[name], { placeholder: t(`preprocessSettings.${name}Placeholder`) })}
      </label>`;
    const dialog = new Dialog({
      id: 'preprocessSettingsModal',
      title: t('preprocessSettings.title'),
      body: form(
        row(
          t('preprocessSettings.savePath'),
          pathField(FIELD_IDS.outputPath, browse, t('preprocessSettings.savePlaceholder')),
          FIELD_IDS.outputPath,
        ),
        divider,
        row(t('preprocessSettings.targetLayers'), stack(layerField('layer1'), layerField('layer2'))),
        divider,
        row(t('preprocessSettings.outputLayers'), html`<div class="stack" id="preprocessOutputLayers"></div>`),
      ),
      buttons: html`
        <button type="button" class="btn" data-close>${t('preprocessSettings.cancel')}</button>
        <button type="button" class="btn primary" id="preprocessSave">${t('preprocessSettings.save')}</button>`,
    });
    // The browse button, the save button and the layer container are looked up by id, so these
    // lines have to follow the creation of the dialog.
    letFolderBeChosen(browse.id, FIELD_IDS.outputPath);
    element('preprocessSave').addEventListener('click', () => void this._save());
    this.#layers = new NameListEditor(element('preprocessOutputLayers'), {
      add: 'preprocessSettings.addLayer',
      remove: 'preprocessSettings.delete',
    });
    return dialog;
  }
}

/**
 * Trims each text and drops layers that have no name, unless they are fixed. From the rows " Spot
 * ", "  " and a fixed "" come "Spot" and the fixed "": the blank row of the user goes, the fixed
 * one stays.
 */
function preprocessRecordOf(form: PreprocessForm, layers: readonly OutputLayer[]): PreprocessOptionsRecord {
  // Trimming comes before the filter below, so that a name of spaces only counts as empty.
  const named = layers.map(({ name, fixed }) => ({ name: name.trim(), fixed }));
  return {
    type: 'preprocess_options',
    outputPath: form.outputPath.trim(),
    layer1: form.layer1.trim(),
    layer2: form.layer2.trim(),
    layers: named.filter(({ name, fixed }) => fixed || name),
    fileNaming: 'group',
    savedAt: new Date().toISOString(),
  };
}
