/*
 * Builds the tabs of the nesting settings window as markup and records under which element id each
 * form value stands. Simple fields are drawn from their descriptions in `freeformFields`, while
 * the cut line and quantity pages are written by hand. The hand-written ids must agree with
 * `FIELD_IDS`, or a value would be neither filled in nor read back. Groups, warnings and lists get
 * ids here, but their state and content are set elsewhere.
 */
import { freeformFields } from '../../../../shared/settings/freeformNesting.ts';
import { t } from '../../../i18nRenderer.ts';
import type { DialogTab } from '../../../widgets/Dialog.ts';
import {
  checkBox,
  divider,
  form,
  group,
  numberField,
  pathField,
  radio,
  row,
  selectField,
  stack,
} from '../../../widgets/form.ts';
import type { FieldIds } from '../../../widgets/formValues.ts';
import { html, type Markup } from '../../../widgets/markup.ts';
import { fieldIds, fieldsAt } from '../../../widgets/settingsFields.ts';
import type { OutputProfileWidget } from '../common/OutputProfileWidget.ts';
import { type SizeChoiceOptions, sizeField } from '../common/SizeChoice.ts';
import type { NestingForm } from './nestingForm.ts';

/** Where each value of the form stands. */
export const FIELD_IDS: FieldIds<NestingForm> = {
  ...fieldIds(freeformFields, 'stg', {
    nfpRotations: 'stgRotation',
    skipNestingConfirm: 'stgAutoOpenIllustrator',
    cutWidthMode: 'stgCutWidth',
    cutPdfMarkMode: 'stgCutPdfMark',
  }),
  hotFolderPath: 'stgHotfolder',
  outputPath: 'stgOutputPath',
  cutR: 'stgCutR',
  cutG: 'stgCutG',
  cutB: 'stgCutB',
  cutMarkR: 'stgCutMarkR',
  cutMarkG: 'stgCutMarkG',
  cutMarkB: 'stgCutMarkB',
};

/**
 * The prefix goes with the `stgSizePreset` id that the output size row names, so the two must
 * change together.
 */
export const SHEET_SIZES: SizeChoiceOptions = { prefix: 'stg', texts: 'settings', record: 'custom_sizes' };

/**
 * Gives the described fields that belong to one place, such as 'marks' or 'white', under the ids
 * of `FIELD_IDS`. The callers spread the result into a form or group.
 */
const fields = (place: string) => fieldsAt(place, freeformFields, FIELD_IDS);

/**
 * The texts are looked up during the call, so pages built earlier keep the language they were
 * built in. The profile widget is passed in because it draws its own part of the basic page.
 */
export function settingsPages(profile: OutputProfileWidget): DialogTab[] {
  return [
    { id: 'basic', label: t('settings.tabBasic'), body: basicPage(profile) },
    { id: 'regMark', label: t('settings.tabRegMark'), body: registerMarkPage() },
    { id: 'cutline', label: t('settings.tabCutline'), body: cutLinePage() },
    { id: 'output', label: t('settings.tabOutput'), body: outputPage() },
    { id: 'qty', label: t('settings.tabQty'), body: quantityPage() },
  ];
}

function basicPage(profile: OutputProfileWidget): Markup {
  const browse = t('settings.browsePath');
  // The path field and its browse button need separate ids; both buttons share one label.
  const folder = (id: string, browseId: string, placeholder: string) =>
    pathField(id, { id: browseId, label: browse }, placeholder);
  // The last argument of each `row` repeats the id of the field inside it. For the size, which has
  // several controls, it names the preset.
  return form(
    row(
      t('settings.hotfolderPath'),
      folder('stgHotfolder', 'stgBrowseHotfolder', t('settings.hotfolderPlaceholder')),
      'stgHotfolder',
    ),
    row(
      t('settings.outputPath'),
      folder('stgOutputPath', 'stgBrowseOutput', t('settings.outputPlaceholder')),
      'stgOutputPath',
    ),
    divider,
    row(t('settings.outputSize'), sizeField(SHEET_SIZES), 'stgSizePreset'),
    ...fields('sheet'),
    divider,
    profile.html(),
    divider,
    ...fields('general'),
  );
}

function registerMarkPage(): Markup {
  // The checkbox for the marks stands outside the group it governs, so it stays within reach when
  // that group is hidden or disabled. The white options are nested twice: `stgWhiteUnderSection`
  // includes their checkbox, `whiteUnderGroup` only the details. This fits the records, where
  // white is stored as off whenever the marks are off. Note that `whiteUnderGroup` has no `stg`
  // prefix.
  return form(
    row('', stack(checkBox('stgRegisterMarkEnabled', t('settings.registerMarkEnabled')))),
    group('stgRegisterMarkGroup', ...fields('marks')),
    group(
      'stgWhiteUnderSection',
      divider,
      row('', stack(checkBox('stgWhiteUnderEnabled', t('settings.whiteUnderEnabled')))),
      group('whiteUnderGroup', ...fields('white')),
    ),
  );
}

function cutLinePage(): Markup {
  // The preset is only a shortcut. The colour that gets stored is read from `stgCutR`, `stgCutG`
  // and `stgCutB`, which are also the fields shown for 'custom'.
  const presets = [
    { value: 'red', label: t('settings.cutRgbRed') },
    { value: 'blue', label: t('settings.cutRgbBlue') },
    { value: 'green', label: t('settings.cutRgbGreen') },
    { value: 'custom', label: t('settings.cutRgbCustom') },
  ];
  // The radio names are the ids in `FIELD_IDS`, and their values are the ones that go into the
  // record, so renaming a value would orphan stored settings. The choice of the process stays
  // outside the `stgCutQkGroup` fieldset: disabling a fieldset disables every control in it, and
  // the way back must remain usable. `stgCutMarkError` starts without text because its cause
  // varies, such as a missing colour or marks that share the colour of the cuts.
  return form(
    row(
      t('settings.cutlineName'),
      html`<div class="stack"><div class="stack" id="stgCutlineList"></div><p class="hint">${t('settings.cutlineNameHint')}</p></div>`,
    ),
    divider,
    row(
      t('settings.cutlineProcess'),
      stack(
        radio('stgCutMode', 'original', t('settings.cutlineProcessOriginal')),
        radio('stgCutMode', 'qk', t('settings.cutlineProcessApply')),
        warning('stgCutQkIccNotice', t('settings.iccEmpty')),
      ),
    ),
    html`<fieldset class="form wide" id="stgCutQkGroup">
      ${row(
        t('settings.cutWidth'),
        stack(
          radio('stgCutWidth', 'hairline', t('settings.cutWidthHairline')),
          html`<div class="line">${radio('stgCutWidth', 'custom', t('settings.cutWidthCustom'))}${numberField('stgCutWidthMm', { unit: 'mm', step: '0.001', min: '0.001' })}</div>`,
          radio('stgCutWidth', 'original', t('settings.cutWidthOriginal')),
          warning('stgCutWidthWarn', t('settings.cutWidthWarn')),
        ),
      )}
      ${row(
        t('settings.cutRgb'),
        stack(
          html`<div class="line">${selectField('stgCutRgbPreset', presets)}<span class="swatch" id="stgCutRgbPreview"></span></div>`,
          html`<div class="stack" id="stgCutRgbCustomRow">${colourFields('stgCut')}<p class="warn-text">⚠ ${t('settings.cutRgbCustomWarn')}</p></div>`,
          error('stgCutRgbError', t('settings.cutRgbInvalid')),
          html`<p class="hint">${t('settings.cutRgbHint')}</p>`,
        ),
        'stgCutRgbPreset',
      )}
      ${row(
        t('settings.cutPdfMark'),
        stack(
          radio('stgCutPdfMark', 'none', t('settings.cutPdfMarkNone')),
          radio('stgCutPdfMark', 'outline', t('settings.cutPdfMarkOutline')),
          radio('stgCutPdfMark', 'trotec', t('settings.cutPdfMarkTrotec')),
          html`<div class="stack" id="stgCutMarkRgbRow"><span>${t('settings.cutPdfMarkRgb')}</span><div class="line">${colourFields('stgCutMark')}<span class="swatch" id="stgCutMarkRgbPreview"></span></div></div>`,
          error('stgCutMarkError', ''),
          warning('stgCutMarkWidthWarn', t('settings.cutPdfMarkWidthWarn')),
          warning('stgCutMarkNotice', t('settings.cutPdfMarkNotice')),
          html`<p class="hint">${t('settings.cutPdfMarkHint')}</p>`,
        ),
      )}
    </fieldset>`,
  );
}

function outputPage(): Markup {
  // Only an empty container, since the layers depend on the record that is loaded and on the cut
  // line names.
  return form(row(t('settings.outputLayers'), html`<div class="stack" id="stgOutputLayerList"></div>`));
}

function quantityPage(): Markup {
  // The position counts from 1, as the quantity rule expects: with '_' and 4, `a_b_c_3.pdf` gives
  // 3. The delimiter is limited to one character; if it is stored empty, '_' is used. The example
  // line starts empty because it depends on what the other two fields hold.
  return form(
    row(
      t('settings.qtyRule'),
      stack(radio('stgQtyRule', 'none', t('settings.qtyNone')), radio('stgQtyRule', 'auto', t('settings.qtyAuto'))),
    ),
    group(
      'stgQtyRuleOptions',
      row(
        t('settings.qtyDelimiter'),
        html`<span class="short"><input class="field" type="text" id="stgQtyDelimiter" maxlength="1"></span>`,
        'stgQtyDelimiter',
      ),
      row(
        t('settings.qtyPosition'),
        html`<div class="line">${numberField('stgQtyPosition', { step: '1', min: '1', max: '20' })}${t('settings.qtyPositionSuffix')}</div>`,
        'stgQtyPosition',
      ),
      row(t('settings.qtyExampleLabel'), html`<p class="hint" id="stgQtyExample"></p>`),
    ),
  );
}

// ---- Pieces -------------------------------------------------------------------------------------

function colourFields(idPrefix: string): Markup {
  // The component letter completes the id, so 'stgCut' gives `stgCutR` and 'stgCutMark' gives
  // `stgCutMarkR`. The limits steer the arrows of the field but do not stop a typed 256, which is
  // why the values are checked again when the options are read.
  const component = (name: string) => html`<span class="unit">
    <input class="field" type="number" min="0" max="255" step="1" id="${idPrefix}${name}" aria-label="${name}"><i>${name}</i></span>`;
  return html`<div class="trio">${['R', 'G', 'B'].map(component)}</div>`;
}

/**
 * Starts hidden with its final text, so showing it takes no more than clearing `hidden`. It
 * informs and does not stand for a refusal.
 */
function warning(id: string, text: string): Markup {
  return html`<p class="warn-text" id="${id}" hidden>⚠ ${text}</p>`;
}

/**
 * Starts hidden like a warning, but with the alert role, so that screen readers announce it when
 * it appears.
 */
function error(id: string, text: string): Markup {
  return html`<p class="err-text" id="${id}" role="alert" hidden>${text}</p>`;
}
