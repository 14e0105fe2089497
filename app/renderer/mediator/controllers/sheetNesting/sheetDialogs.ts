import type { SheetNestingResult } from '../../../../shared/nest/sheetNesting.ts';
import { t } from '../../../i18nRenderer.ts';
import { ask } from '../../../widgets/confirm.ts';
import { html } from '../../../widgets/markup.ts';
import { showMessage } from '../../../widgets/message.ts';
import { sheetFacts } from './SheetResultView.ts';

/** Asks whether a sheet shall be produced, and whether Illustrator shall open it; null: not now. */
export async function askToComplete(
  sheet: number,
  result: SheetNestingResult,
): Promise<{ openInIllustrator: boolean } | null> {
  const isConnected = await isIllustratorConnected();
  const answer = await ask({
    id: 'completeConfirmOverlay',
    message: t('sheetNest.confirmComplete'),
    yes: t('sheetNest.complete'),
    no: t('sheetNest.cancel'),
    facts: sheetFacts(sheet, result),
    choice: html`
      <label class="check">
        <input type="checkbox" id="completeOpenIllustrator" ${isConnected ? 'checked' : 'disabled'}>
        ${t('sheetNest.openInIllustrator')} ${!isConnected && html`<span class="hint">${t('sheetNest.notConnected')}</span>`}
      </label>`,
  });
  return answer && { openInIllustrator: answer.querySelector('input')!.checked };
}

export function showSavedPdf(path: string): void {
  showMessage({ id: 'pdfSavedOverlay', title: t('sheetNest.pdfSaved'), text: path, button: t('sheetNest.confirmOk') });
}

export function tell(text: string): void {
  showMessage({ id: 'sheetMessageOverlay', title: t('nestTab.sheet'), text, button: t('sheetNest.confirmOk') });
}

/** The light in the header knows it too, when the application does not answer. */
async function isIllustratorConnected(): Promise<boolean> {
  const status = await window.qk.invoke('illustrator:getStatus').catch(() => null);
  return status?.connected === true || document.querySelector('#illuStatus.connected') !== null;
}
