import type { SheetNestingResult } from '../../../../shared/nest/sheetNesting.ts';
import { t } from '../../../i18nRenderer.ts';
import { Dialog } from '../../../widgets/Dialog.ts';
import { html } from '../../../widgets/markup.ts';
import { showMessage } from '../../../widgets/message.ts';
import { sheetFacts } from './SheetResultView.ts';

/** Asks whether a sheet shall be produced, and whether Illustrator shall open it; null: not now. */
export async function askToComplete(
  sheet: number,
  result: SheetNestingResult,
): Promise<{ openInIllustrator: boolean } | null> {
  const isConnected = await isIllustratorConnected();
  return new Promise((resolve) => {
    const dialog: Dialog = new Dialog({
      id: 'completeConfirmOverlay',
      title: t('sheetNest.confirmComplete'),
      body: html`<div class="ask">
        <p>${sheetFacts(sheet, result)}</p>
        <strong class="question">${t('sheetNest.confirmComplete')}</strong>
        <label class="check">
          <input type="checkbox" id="completeOpenIllustrator" ${isConnected ? 'checked' : 'disabled'}>
          ${t('sheetNest.openInIllustrator')} ${!isConnected && html`<span class="hint">${t('sheetNest.notConnected')}</span>`}
        </label>
      </div>`,
      buttons: html`
        <button type="button" class="btn" data-close>${t('sheetNest.cancel')}</button>
        <button type="button" class="btn primary" data-yes>${t('sheetNest.complete')}</button>`,
      small: true,
      plain: true,
      layer: '--z-dialog',
      closesOutside: true,
      onClose: () => {
        dialog.remove();
        resolve(null);
      },
    });
    dialog.element.querySelector('[data-yes]')!.addEventListener('click', () => {
      // The first answer counts, whatever closing says afterwards.
      resolve({ openInIllustrator: dialog.element.querySelector('input')!.checked });
      dialog.close();
    });
    dialog.open();
  });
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
