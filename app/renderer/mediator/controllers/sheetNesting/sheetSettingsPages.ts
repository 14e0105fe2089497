import { sheetFields } from '../../../../shared/settings/sheetNesting.ts';
import { type TextKey, t } from '../../../i18nRenderer.ts';
import type { DialogTab } from '../../../widgets/Dialog.ts';
import { checkBox, divider, pathField, row, stack } from '../../../widgets/form.ts';
import type { FieldIds } from '../../../widgets/formValues.ts';
import { html, type Markup } from '../../../widgets/markup.ts';
import { fieldIds, fieldsAt } from '../../../widgets/settingsFields.ts';
import { MARK_POSITIONS, type SheetForm } from './sheetForm.ts';

/** Where each value of the form stands. */
export const FIELD_IDS: FieldIds<SheetForm> = {
  ...fieldIds(sheetFields, 'sstg', { sheetWidth: 'sstgWidth', sheetHeight: 'sstgHeight', sheetMargin: 'sstgMargin' }),
  hotFolderPath: 'sstgHotfolder',
  outputPath: 'sstgOutputPath',
  tl: 'sstgMark-tl',
  tc: 'sstgMark-tc',
  tr: 'sstgMark-tr',
  lc: 'sstgMark-lc',
  rc: 'sstgMark-rc',
  bl: 'sstgMark-bl',
  bc: 'sstgMark-bc',
  br: 'sstgMark-br',
};

const fields = (place: string) => fieldsAt(place, sheetFields, FIELD_IDS);

const POSITION_TEXTS: Readonly<Record<(typeof MARK_POSITIONS)[number], TextKey>> = {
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
  const path = (field: 'hotFolderPath' | 'outputPath', label: TextKey, button: string, placeholder: TextKey) =>
    row(
      t(label),
      pathField(FIELD_IDS[field], { id: button, label: t('sheetSettings.browsePath') }, t(placeholder)),
      FIELD_IDS[field],
    );
  return html`<div class="form">
    ${path('hotFolderPath', 'sheetSettings.hotfolderPath', 'sstgBrowseHotfolder', 'sheetSettings.hotfolderPlaceholder')}
    ${path('outputPath', 'sheetSettings.outputPath', 'sstgBrowseOutput', 'sheetSettings.outputPlaceholder')}
    ${divider}
    ${fields('sheet')}
    ${divider}
    ${fields('general')}
  </div>`;
}

function registerMarkPage(): Markup {
  return html`<div class="form">
    ${row('', stack(checkBox(FIELD_IDS.registerMarkEnabled, t('sheetSettings.registerMarkEnabled'))))}
    <div class="form wide" id="sstgRegisterMarkGroup">
      ${row('', positionPicker())}
      ${fields('marks')}
      ${divider}
      ${row('', stack(checkBox(FIELD_IDS.whiteUnderEnabled, t('sheetSettings.whiteUnderEnabled'))))}
      <div class="form wide" id="sstgWhiteUnderGroup">
        ${fields('white')}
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
