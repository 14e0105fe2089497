import { t } from '../../../i18nRenderer.ts';
import type { DialogTab } from '../../../widgets/Dialog.ts';
import {
  checkBox,
  divider,
  numberField,
  pathField,
  radio,
  row,
  selectField,
  stack,
  textField,
} from '../../../widgets/form.ts';
import type { FieldIds } from '../../../widgets/formValues.ts';
import { html, type Markup } from '../../../widgets/markup.ts';
import type { OutputProfileWidget } from '../common/OutputProfileWidget.ts';
import type { NestingForm } from './nestingForm.ts';
import { CUSTOM_SIZE } from './SizeChoice.ts';

/** Where each value of the form stands. */
export const FIELD_IDS: FieldIds<NestingForm> = {
  hotFolderPath: 'stgHotfolder',
  outputPath: 'stgOutputPath',
  width: 'stgWidth',
  height: 'stgHeight',
  gap: 'stgGap',
  nfpRotations: 'stgRotation',
  binPadding: 'stgBinPadding',
  autoDownloadPdf: 'stgAutoDownloadPdf',
  skipNestingConfirm: 'stgAutoOpenIllustrator',
  registerMarkEnabled: 'stgRegisterMarkEnabled',
  registerMark: 'stgRegisterMark',
  registerMark2: 'stgRegisterMark2',
  registerMarkMargin: 'stgRegisterMarkMargin',
  whiteUnderEnabled: 'stgWhiteUnderEnabled',
  whiteUnderSize: 'stgWhiteUnderSize',
  whiteUnderSpotName: 'stgWhiteUnderSpotName',
  whiteUnderOverprint: 'stgWhiteUnderOverprint',
  cutMode: 'stgCutMode',
  cutWidthMode: 'stgCutWidth',
  cutWidthMm: 'stgCutWidthMm',
  cutR: 'stgCutR',
  cutG: 'stgCutG',
  cutB: 'stgCutB',
  cutPdfMarkMode: 'stgCutPdfMark',
  cutMarkR: 'stgCutMarkR',
  cutMarkG: 'stgCutMarkG',
  cutMarkB: 'stgCutMarkB',
  qtyRule: 'stgQtyRule',
  qtyDelimiter: 'stgQtyDelimiter',
  qtyPosition: 'stgQtyPosition',
};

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
  const sizes = [
    { value: '600x400', label: '600 x 400' },
    { value: '420x297', label: '420 x 297 (A3)' },
    { value: '500x350', label: '500 x 350' },
    { value: CUSTOM_SIZE, label: t('settings.customSize') },
  ];
  const rotations = [
    { value: '0', label: t('settings.rotationNone') },
    { value: '0,180', label: t('settings.rotation180') },
    { value: '0,90,180,270', label: t('settings.rotation90') },
  ];
  const folder = (id: string, browseId: string, placeholder: string) =>
    pathField(id, { id: browseId, label: browse }, placeholder);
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
    row(
      t('settings.outputSize'),
      html`${selectField('stgSizePreset', sizes)}<input type="hidden" id="stgWidth"><input type="hidden" id="stgHeight">`,
      'stgSizePreset',
    ),
    row(t('settings.rotation'), selectField('stgRotation', rotations), 'stgRotation'),
    row(t('settings.gap'), numberField('stgGap', { unit: 'mm', step: '0.1' }), 'stgGap'),
    row(t('settings.binPadding'), numberField('stgBinPadding', { unit: 'mm', step: '0.5', min: '0' }), 'stgBinPadding'),
    divider,
    profile.html(),
    divider,
    row(
      '',
      stack(
        checkBox('stgAutoDownloadPdf', t('settings.autoDownloadPdf')),
        checkBox('stgAutoOpenIllustrator', t('settings.autoOpenIllustrator')),
      ),
    ),
  );
}

function registerMarkPage(): Markup {
  const length = (key: string, id: string) => row(t(key), numberField(id, { unit: 'mm', step: '0.5', min: '0' }), id);
  return form(
    row('', stack(checkBox('stgRegisterMarkEnabled', t('settings.registerMarkEnabled')))),
    group(
      'stgRegisterMarkGroup',
      length('settings.registerMark', 'stgRegisterMark'),
      length('settings.registerMark2', 'stgRegisterMark2'),
      length('settings.registerMarkMargin', 'stgRegisterMarkMargin'),
    ),
    group(
      'stgWhiteUnderSection',
      divider,
      row('', stack(checkBox('stgWhiteUnderEnabled', t('settings.whiteUnderEnabled')))),
      group(
        'whiteUnderGroup',
        length('settings.whiteUnderSize', 'stgWhiteUnderSize'),
        row(t('settings.whiteUnderSpotName'), textField('stgWhiteUnderSpotName'), 'stgWhiteUnderSpotName'),
        row('', stack(checkBox('stgWhiteUnderOverprint', t('settings.whiteUnderOverprint')))),
      ),
    ),
  );
}

function cutLinePage(): Markup {
  const presets = [
    { value: 'red', label: t('settings.cutRgbRed') },
    { value: 'blue', label: t('settings.cutRgbBlue') },
    { value: 'green', label: t('settings.cutRgbGreen') },
    { value: 'custom', label: t('settings.cutRgbCustom') },
  ];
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
  return form(row(t('settings.outputLayers'), html`<div class="stack" id="stgOutputLayerList"></div>`));
}

function quantityPage(): Markup {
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

function form(...rows: Markup[]): Markup {
  return html`<div class="form">${rows}</div>`;
}

/** Rows that are shown and hidden together. */
function group(id: string, ...rows: Markup[]): Markup {
  return html`<div class="form wide" id="${id}">${rows}</div>`;
}

function colourFields(idPrefix: string): Markup {
  const component = (name: string) => html`<span class="unit">
    <input class="field" type="number" min="0" max="255" step="1" id="${idPrefix}${name}" aria-label="${name}"><i>${name}</i></span>`;
  return html`<div class="trio">${['R', 'G', 'B'].map(component)}</div>`;
}

function warning(id: string, text: string): Markup {
  return html`<p class="warn-text" id="${id}" hidden>⚠ ${text}</p>`;
}

function error(id: string, text: string): Markup {
  return html`<p class="err-text" id="${id}" role="alert" hidden>${text}</p>`;
}
