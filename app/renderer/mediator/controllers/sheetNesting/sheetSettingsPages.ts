import { t } from '../../../i18nRenderer.ts';
import type { DialogTab } from '../../../widgets/Dialog.ts';
import { checkBox, divider, numberField, pathField, row, stack, textField } from '../../../widgets/form.ts';
import type { FieldIds } from '../../../widgets/formValues.ts';
import { html, type Markup } from '../../../widgets/markup.ts';
import { MARK_POSITIONS, type SheetForm } from './sheetForm.ts';

/** Where each value of the form stands. */
export const FIELD_IDS: FieldIds<SheetForm> = {
  hotFolderPath: 'sstgHotfolder',
  outputPath: 'sstgOutputPath',
  sheetWidth: 'sstgWidth',
  sheetHeight: 'sstgHeight',
  boxGap: 'sstgBoxGap',
  sheetMargin: 'sstgMargin',
  autoDownloadPdf: 'sstgAutoDownloadPdf',
  registerMarkEnabled: 'sstgRegisterMarkEnabled',
  registerMark: 'sstgRegisterMark',
  registerMarkMargin: 'sstgRegisterMarkMargin',
  whiteUnderEnabled: 'sstgWhiteUnderEnabled',
  whiteUnderSize: 'sstgWhiteUnderSize',
  whiteUnderSpotName: 'sstgWhiteUnderSpotName',
  whiteUnderOverprint: 'sstgWhiteUnderOverprint',
  tl: 'sstgMark-tl',
  tc: 'sstgMark-tc',
  tr: 'sstgMark-tr',
  lc: 'sstgMark-lc',
  rc: 'sstgMark-rc',
  bl: 'sstgMark-bl',
  bc: 'sstgMark-bc',
  br: 'sstgMark-br',
};

const POSITION_TEXTS: Readonly<Record<(typeof MARK_POSITIONS)[number], string>> = {
  tl: 'sheetSettings.posTopLeft',
  tc: 'sheetSettings.posTopCenter',
  tr: 'sheetSettings.posTopRight',
  lc: 'sheetSettings.posLeftCenter',
  rc: 'sheetSettings.posRightCenter',
  bl: 'sheetSettings.posBottomLeft',
  bc: 'sheetSettings.posBottomCenter',
  br: 'sheetSettings.posBottomRight',
};

export function sheetSettingsPages(): DialogTab[] {
  return [
    { id: 'basic', label: t('sheetSettings.tabBasic'), body: basicPage() },
    { id: 'regMark', label: t('sheetSettings.tabRegMark'), body: registerMarkPage() },
  ];
}

function basicPage(): Markup {
  const path = (field: 'hotFolderPath' | 'outputPath', label: string, button: string, placeholder: string) =>
    row(
      t(label),
      pathField(FIELD_IDS[field], { id: button, label: t('sheetSettings.browsePath') }, t(placeholder)),
      FIELD_IDS[field],
    );
  return html`<div class="form">
    ${path('hotFolderPath', 'sheetSettings.hotfolderPath', 'sstgBrowseHotfolder', 'sheetSettings.hotfolderPlaceholder')}
    ${path('outputPath', 'sheetSettings.outputPath', 'sstgBrowseOutput', 'sheetSettings.outputPlaceholder')}
    ${divider}
    ${length('sheetWidth', 'sheetSettings.sheetWidth', { value: '1250', min: '1', step: '1' })}
    ${length('sheetHeight', 'sheetSettings.sheetHeight', { value: '2400', min: '1', step: '1' })}
    ${length('boxGap', 'sheetSettings.boxGap', { value: '3' })}
    ${length('sheetMargin', 'sheetSettings.sheetMargin', { value: '0' })}
    ${divider}
    ${row('', stack(checkBox(FIELD_IDS.autoDownloadPdf, t('settings.autoDownloadPdf'))))}
  </div>`;
}

function registerMarkPage(): Markup {
  return html`<div class="form">
    ${row('', stack(checkBox(FIELD_IDS.registerMarkEnabled, t('sheetSettings.registerMarkEnabled'))))}
    <div class="form wide" id="sstgRegisterMarkGroup">
      ${row('', positionPicker())}
      ${length('registerMark', 'sheetSettings.registerMark', { value: '5' })}
      ${length('registerMarkMargin', 'sheetSettings.registerMarkMargin', { value: '2.5' })}
      ${divider}
      ${row('', stack(checkBox(FIELD_IDS.whiteUnderEnabled, t('sheetSettings.whiteUnderEnabled'))))}
      <div class="form wide" id="sstgWhiteUnderGroup">
        ${length('whiteUnderSize', 'sheetSettings.whiteUnderSize', { value: '7' })}
        ${row(t('sheetSettings.whiteUnderSpotName'), textField(FIELD_IDS.whiteUnderSpotName, { value: 'Spot1' }), FIELD_IDS.whiteUnderSpotName)}
        ${row('', stack(checkBox(FIELD_IDS.whiteUnderOverprint, t('sheetSettings.whiteUnderOverprint'))))}
      </div>
    </div>
  </div>`;
}

/** The sheet as a small drawing, with a round switch wherever a mark can stand. */
function positionPicker(): Markup {
  return html`<div class="mark-sheet">${MARK_POSITIONS.map((position) => {
    const text = t(POSITION_TEXTS[position]);
    return html`<input type="checkbox" id="${FIELD_IDS[position]}" title="${text}" aria-label="${text}" style="grid-area: ${position}">`;
  })}</div>`;
}

function length(field: keyof SheetForm, key: string, options: { value: string; min?: string; step?: string }): Markup {
  const id = FIELD_IDS[field];
  return row(t(key), numberField(id, { min: '0', step: '0.5', ...options }), id);
}
