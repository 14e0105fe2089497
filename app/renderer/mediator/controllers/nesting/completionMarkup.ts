import { type TextKey, t } from '../../../i18nRenderer.ts';
import { html, type Markup } from '../../../widgets/markup.ts';

/** What stands in the middle of the completion window until the picture of the sheet is there. */
export function resultCard(): Markup {
  return html`
    <div class="result-card">
      <h2><i class="ic ic-ok">☑</i>${text('nest.complete')}</h2>
      <dl class="result-figures">
        ${figure('nest.totalParts', 'nestStatParts')}
        ${figure('nest.workTime', 'nestStatTime')}
        ${figure('nest.sheetArea', 'nestStatSheets')}
      </dl>
      <dl class="result-line">
        <dt data-i18n="nest.fileSize">${t('nest.fileSize')}</dt>
        <dd><b id="nestStatFileSize">0</b> <span id="nestStatFileSizeUnit">MB</span></dd>
      </dl>
      <div class="result-line tall" id="nestingInfoPreview">
        <span class="muted" id="nestPreviewLabel"><i class="ic ic-clock s">⏳</i> ${text('nest.previewLoading')}</span>
        <div class="bar"><i id="nestPreviewBarFill" style="width: 0%"></i></div>
      </div>
      <p class="hint in-illustrator" data-i18n="nest.illuHint">${t('nest.illuHint')}</p>
    </div>`;
}

export function completionFooter(): Markup {
  return html`
    <footer>
      <div class="outputs" id="nestWarnings" hidden><span class="warn-text lines" id="nestWarningTexts"></span></div>
      <div class="outputs" id="nestOutputFiles" hidden>
        <b id="nestOutputFilesNames"></b>
        ${text('nest.outputFilesNote')}
        <span class="warn-text lines" id="nestOutputFilesWarn" hidden></span>
      </div>
      <div class="figures">
        <span>${text('nest.total')} <b id="nestStatPartsFooter">0</b> ${text('nest.parts')}</span>
        <span><b id="nestStatTimeFooter">0</b> ${text('nest.seconds')}</span>
        <span><span id="nestStatFileSizeFooter"></span> <span id="nestStatFileSizeUnitFooter">MB</span></span>
        <span><b id="nestStatSheetsFooter"></b> mm</span>
        <span>${text('nest.fillRate')} <b id="nestStatYieldFooter">0.0</b> %</span>
      </div>
      <div class="acts">
        <button type="button" class="btn big" id="nestingCompleteCancel" data-i18n="nest.cancel">${t('nest.cancel')}</button>
        <button type="button" class="btn big primary" id="nestingCompleteConfirm" data-i18n="nest.confirm">${t('nest.confirm')}</button>
      </div>
      <div class="under">
        <span class="in-illustrator" data-i18n="nest.illuHintFooter">${t('nest.illuHintFooter')}</span>
        <label class="check"><input type="checkbox" id="nestingSkipConfirm">${text('nest.skipConfirm')}</label>
      </div>
    </footer>`;
}

function figure(key: TextKey, id: string): Markup {
  return html`<div><dt data-i18n="${key}">${t(key)}</dt><dd id="${id}">0</dd></div>`;
}

/** A text that follows a change of language. */
function text(key: TextKey): Markup {
  return html`<span data-i18n="${key}">${t(key)}</span>`;
}
